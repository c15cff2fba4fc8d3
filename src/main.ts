// Starts everything that the first screen needs, in the order of dependency. `after-first-screen.ts` starts the rest after
// the first paint.
import './core/styles/index.css';
import { afterPaint, App, fetchAhead, installCore } from './core';
import { installNetwork } from './net';
import { installAccount } from './account';
import { installImports } from './imports';
import { installLibrary } from './library';
import { installMessages } from './messages';
import { installPipeline } from './pipeline';
import { installRecording } from './recording';
import { defineScreens } from './screens';
import { installSearch } from './search';

installNetwork();
defineScreens();
installCore();
installSearch(() => import('./results').then(({ searchAll }) => searchAll));
installMessages();
installImports();
installPipeline();
installLibrary();
installRecording();
installAccount();

void App.boot();

// A second import after a failure; only then is the user asked to reload.
const later = () => import('./after-first-screen');
void afterPaint().then(async () => (await fetchAhead(later)) ?? setTimeout(later, 3000));
