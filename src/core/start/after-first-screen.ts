// The parts of the frame that the first screen doesn't need.
import { loadTokens, loadItem, mayReload } from '../../net';
import { fetchAhead } from '../../net/fetch-ahead';
import { loadFeatures } from '../../net/features';
import { fetchJson, fetchTimed } from '../../net/fetch-json';
import { readWithIdleTimeout } from '../../net/idle-read';
import { installMediaTokens } from '../../net/session/media-token';
import { restoreRawCapture } from '../../net/raw-capture';
import { isEmbedded } from '../../shell';
import { App, publish } from '../app';
import { isLoading } from '../feedback/loader-bar';
import { installBadges } from '../ui/badges';
import { firstAnswers } from './boot';
import { fmtDayLabel, fmtDur, fmtWhen } from '../text/format';
import { kxMaskPhone } from '../text/phone';
import { makeRoomForKeyboard } from '../device/room-for-keyboard';
import { installMarkdown } from '../markdown';
import { installDurationRepair } from '../media';
import { mountOverlay } from '../ui/mount-overlay';
import { activeView } from '../places/navigation';
import { watchDays } from '../moments/new-day';
import { timeOperations } from '../telemetry/operation-times';
import { installTabSwipe } from '../places/tab-swipe';
import { reportStart } from '../telemetry/sending';
import { installAiMark } from '../ui/ai-mark';
import { installRadioKeys } from '../ui/arrow-keys';
import { installChoiceSheet } from '../ui/choice-sheet';
import { installHelpKey } from '../ui/help-key';
import { hasOverlay } from '../ui/overlay';
import { shareToken } from '../ui/share-token';
import { installSheet } from '../ui/sheet';
import { checkForUpdate } from './update-check';
import '../styles/high-contrast.css';
import '../styles/hover.css';
import '../styles/narrow.css';

/**
 * Types for names that installLaterCore hands to `publish`.
 */
declare global {
  interface Window {
    __kestroReadWithTimeout: typeof readWithIdleTimeout;
    __kxFetchJson: typeof fetchJson;
    __kxFetchTimed: typeof fetchTimed;
    fmtDayLabel: typeof fmtDayLabel;
    fmtDur: typeof fmtDur;
    fmtWhen: typeof fmtWhen;
    kxMaskPhone: typeof kxMaskPhone;
  }
}

const UPDATE_CHECK_MS = 2000;
const WELCOME_MS = 600;

/** Runs after all features, which have added their views and operations by then. */
export function installLaterCore(): void {
  installMediaTokens();
  void restoreRawCapture();
  installDurationRepair();
  installMarkdown();
  installSheet();
  // The notice is loaded only when the address has a share token, so other starts don't pay for
  // it.
  if (shareToken(location)) void import('../ui/share-notice').then(({ showShareNotice }) => showShareNotice());
  installChoiceSheet();
  publish({
    fmtDayLabel,
    fmtDur,
    fmtWhen,
    kxMaskPhone,
    __kestroReadWithTimeout: readWithIdleTimeout,
    __kxFetchJson: fetchJson,
    __kxFetchTimed: fetchTimed,
    __kxMountOverlay: mountOverlay,
  });
  installAiMark();
  installHelpKey();
  installRadioKeys();
  installTabSwipe();
  makeRoomForKeyboard();
  installBadges();
  watchDays();
  timeOperations();
  reportStart();
  // `badge` may be missing when its code couldn't be fetched; the start then goes on without it.
  if (isEmbedded()) void fetchAhead(() => import('./version-badge')).then((badge) => badge?.showVersionBadge());
  setTimeout(() => void checkForUpdate(), UPDATE_CHECK_MS);
  // Features and badges are requested only once `firstAnswers` has resolved, so they don't compete
  // with the requests of the first screen.
  void firstAnswers.then(askForTheRest);
  // Without a token at this moment, no welcome is scheduled; one that appears later doesn't start
  // it.
  if (loadTokens().access) setTimeout(() => void welcome(), WELCOME_MS);
}

/**
 * Features are loaded with or without a token, but badges only with one. The token is read again
 * here, because time has passed since installLaterCore ran.
 */
function askForTheRest(): void {
  loadFeatures();
  if (loadTokens().access) void App._prefetchBadges();
}

/** Welcomes a new user, unless they are busy. `kx_onboarded` is read late, because the shell's backup may just have restored it. */
async function welcome(): Promise<void> {
  // A function, not a value, because the answer is needed twice: before the code is fetched and
  // after it. All conditions must hold: no `kx_onboarded` entry, the "rec" view active, a reload
  // permitted, no overlay open and nothing loading.
  const isWanted = () => !loadItem('kx_onboarded') && activeView() === 'rec' && mayReload() && !hasOverlay() && !isLoading();
  // If the welcome isn't wanted, `code` is false and nothing is fetched. If the fetch yields
  // nothing, the check below ends the matter quietly, and since `kx_onboarded` isn't set here, a
  // later start can try again.
  const code = isWanted() && (await fetchAhead(() => import('../ui/welcome')));
  // The user may have gone on meanwhile.
  if (code && isWanted()) code.showWelcome();
}
