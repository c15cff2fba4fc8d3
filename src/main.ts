// The load order: one line a feature, from the ground up. Only what the first screen needs stands here; the rest
// follows in after-first-screen.ts once that screen has been painted.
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
installSearch(() => import('./results').then(({ RESULTS }) => RESULTS));
installMessages();
installImports();
installPipeline();
installLibrary();
installRecording();
installAccount();

void App.boot();

// On a bad line it is fetched once more before anybody is asked to open the page anew.
const later = () => import('./after-first-screen');
void afterPaint().then(async () => (await fetchAhead(later)) ?? setTimeout(later, 3000));
