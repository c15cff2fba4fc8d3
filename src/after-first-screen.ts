import { fetchAhead } from './core';
import { ownIsBack } from './net/own-copy';
import { within } from './net/within';

// Features that the first screen doesn't need, fetched after its first paint. An error in one of them, also while it is
// loaded, doesn't stop the others.

const AGAIN_MS = 3000;

/** Begins to import a feature. The returned function starts it, and resolves when the next one may start. */
function feature<Module>(fetchIt: () => Promise<Module>, start: (module: Module) => unknown = () => undefined): () => Promise<void> {
  const fetched = fetchAhead(fetchIt);
  return async () => {
    const module = await fetched;
    if (module) void (async () => start(module))().catch(reportError);
    // A second import after a failure; only then is the user asked to reload.
    else setTimeout(() => void fetchIt().then(start).catch(reportError), AGAIN_MS);
  };
}

const FEATURES = [
  feature(() => import('./core/answers/ask-controls'), ({ installAskControls }) => installAskControls()),
  feature(() => import('./library/row-gestures'), ({ followFingers }) => followFingers()),
  feature(() => import('./legal'), ({ installLegal }) => installLegal()),
  feature(() => import('./detail'), ({ installDetail }) => installDetail()),
  feature(() => import('./imports/start'), ({ startImports }) => startImports()),
  feature(() => import('./pipeline/uploads/start-sending'), ({ startSending }) => startSending()),
  feature(() => import('./pipeline/minutes/watch-others'), ({ watchOthers }) => watchOthers()),
  feature(() => import('./pipeline/minutes/follow-expired'), ({ followExpired }) => followExpired()),
  feature(() => import('./recording/background'), ({ installBackground }) => installBackground()),
  feature(() => import('./recording/guard'), ({ installGuard }) => installGuard()),
  feature(() => import('./recording/in-shell/late-start')),
  feature(() => import('./recording/in-shell/stray-check'), ({ installStrayCheck }) => installStrayCheck()),
  feature(() => import('./recording/recovery'), ({ installRecovery }) => installRecovery()),
  feature(() => import('./recording/waveform')),
  // Loaded early, because the list is searched and edited without a network too.
  feature(() => import('./library/record-row-actions')),
  feature(() => import('./library/search')),
  feature(() => import('./library/task-row-actions')),
  feature(() => import('./library/refresh-old-rows'), ({ watchOldRows }) => watchOldRows()),
  feature(() => import('./assistant'), ({ installAssistant }) => installAssistant()),
  feature(() => import('./card'), ({ installCard }) => installCard()),
  feature(() => import('./translation'), ({ installTranslation }) => installTranslation()),
  feature(() => import('./messages/unread'), ({ watchUnread }) => watchUnread()),
  feature(() => import('./me'), ({ installMe }) => installMe()),
  feature(() => import('./memory'), ({ installMemory }) => installMemory()),
  // After the features, because it wraps their operations.
  feature(() => import('./core/start/after-first-screen'), ({ installLaterCore }) => installLaterCore()),
  feature(() => import('./prefetch'), ({ prefetchScreens }) => prefetchScreens()),
  feature(() => import('./pipeline/uploads/published-limits'), ({ publishUploadLimits }) => publishUploadLimits()),
  feature(() => import('./legacy-names'), ({ publishLegacyNames }) => publishLegacyNames()),
  feature(() => import('./core/legacy'), ({ addLegacy }) =>
    addLegacy({ id: 'legacy', place: '.phone-screen-content', part: () => import('./legacy') })),
];

const PATIENCE_MS = 2000;

/** Starts the features in order. One whose import hangs is started later and doesn't delay the others. */
async function startInOrder(): Promise<void> {
  await ownIsBack();
  for (const start of FEATURES) await within(PATIENCE_MS, start()).catch(() => undefined);
}

void startInOrder();
