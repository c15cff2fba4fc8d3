// Features that the first screen works without. They are fetched as soon as it has been painted; what happened
// meanwhile they read from `App`.
import { installAssistant } from './assistant';
import { installLaterCore } from './core/later';
import { addOlder } from './core/older';
import { installCard } from './card';
import { installDetail } from './detail';
import { startImports } from './imports/start';
// The list is searched and tidied without a network too.
import './library/record-actions';
import './library/search';
import './library/task-actions';
import { installMemory } from './memory';
import { watchUnread } from './messages/unread';
import { installMe } from './me';
import { publishOlderNames } from './older-names';
import { prefetchScreens } from './prefetch';
import { installBackground } from './recording/background';
import { installGuard } from './recording/guard';
import { installRecovery } from './recording/recovery';
import { installStaleCheck } from './recording/stale-recording';
import './recording/waveform';
import { installTranslation } from './translation';

const FEATURES: (() => unknown)[] = [
  installDetail,
  startImports,
  installBackground,
  installGuard,
  installStaleCheck,
  installRecovery,
  installAssistant,
  installCard,
  installTranslation,
  watchUnread,
  installMe,
  installMemory,
  // Last: it completes what the others have defined.
  installLaterCore,
  prefetchScreens,
  publishOlderNames,
  () => addOlder({ id: 'older', place: '.phone-screen-content', part: () => import('./older') }),
];

for (const install of FEATURES) {
  // A fault in one feature stops that one alone; the page's error hook reports it.
  void (async () => install())().catch(reportError);
}
