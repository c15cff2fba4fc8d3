import { fetchAhead } from './core';
import { ownIsBack } from './net/own-copy';
import { within } from './net/within';

// Features that the first screen works without. They are fetched as soon as it has been painted; what happened meanwhile
// they read from `App`. A fault in one, even one that comes while its file is loaded, stops that one and what is built on it.

const AGAIN_MS = 3000;

/** Begins to fetch a feature. What it gives starts it, and settles once the next one may follow. */
function feature<Module>(fetchIt: () => Promise<Module>, start: (module: Module) => unknown = () => undefined): () => Promise<void> {
  const fetched = fetchAhead(fetchIt);
  return async () => {
    const module = await fetched;
    if (module) void (async () => start(module))().catch(reportError);
    // On a bad line it is fetched once more before anybody is asked to open the page anew.
    else setTimeout(() => void fetchIt().then(start).catch(reportError), AGAIN_MS);
  };
}

const FEATURES = [
  feature(() => import('./library/row-gestures'), ({ followFingers }) => followFingers()),
  feature(() => import('./legal'), ({ installLegal }) => installLegal()),
  feature(() => import('./detail'), ({ installDetail }) => installDetail()),
  feature(() => import('./imports/start'), ({ startImports }) => startImports()),
  feature(() => import('./pipeline/uploads/start-sending'), ({ startSending }) => startSending()),
  feature(() => import('./recording/background'), ({ installBackground }) => installBackground()),
  feature(() => import('./recording/guard'), ({ installGuard }) => installGuard()),
  feature(() => import('./recording/in-shell/stray-check'), ({ installStrayCheck }) => installStrayCheck()),
  feature(() => import('./recording/recovery'), ({ installRecovery }) => installRecovery()),
  feature(() => import('./recording/waveform')),
  // The list is searched and tidied without a network too.
  feature(() => import('./library/record-row-actions')),
  feature(() => import('./library/search')),
  feature(() => import('./library/task-row-actions')),
  feature(() => import('./library/look-again'), ({ watchOldRows }) => watchOldRows()),
  feature(() => import('./assistant'), ({ installAssistant }) => installAssistant()),
  feature(() => import('./card'), ({ installCard }) => installCard()),
  feature(() => import('./translation'), ({ installTranslation }) => installTranslation()),
  feature(() => import('./messages/unread'), ({ watchUnread }) => watchUnread()),
  feature(() => import('./me'), ({ installMe }) => installMe()),
  feature(() => import('./memory'), ({ installMemory }) => installMemory()),
  // Last: it completes what the others have defined.
  feature(() => import('./core/start/after-first-screen'), ({ installLaterCore }) => installLaterCore()),
  feature(() => import('./prefetch'), ({ prefetchScreens }) => prefetchScreens()),
  feature(() => import('./pipeline/uploads/published-limits'), ({ publishUploadLimits }) => publishUploadLimits()),
  feature(() => import('./legacy-names'), ({ publishLegacyNames }) => publishLegacyNames()),
  feature(() => import('./core/legacy'), ({ addLegacy }) => addLegacy({ id: 'legacy', place: '.phone-screen-content', part: () => import('./legacy') })),
];

const PATIENCE_MS = 2000;

/** One whose file hangs is started once it has come, and holds up no other. */
async function startInOrder(): Promise<void> {
  await ownIsBack();
  for (const start of FEATURES) await within(PATIENCE_MS, start()).catch(() => undefined);
}

void startInOrder();
