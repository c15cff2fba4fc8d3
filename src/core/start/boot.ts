import { loadTokens, loadItem } from '../../net';
import { fetchAhead } from '../../net/fetch-ahead';
import { isEmbedded, plugin } from '../../shell';
import { afterPaint } from '../moments/after-paint';
import { App, define, publish } from '../app';
import { resume } from '../places/back-stack';
import { recordingHere } from '../places/place';
import { showCachedList } from '../records/list';
import { lastOpened, showCachedRecord } from '../records/open-record';
import { telemetry } from '../telemetry/telemetry';
import { track } from '../telemetry/track';

declare module '../app' {
  interface AppOperations {
    /** Shows cached data, then reads it from the service. */
    boot(): Promise<void>;
  }
}

declare global {
  interface Window {
    /** The browser's install prompt, held back for outside scripts. */
    __kx_deferred_install?: Event;
  }
}

/** Settles when the first screen's requests have ended. Requests that it doesn't need wait for this. */
export let firstAnswers: Promise<void> = Promise.resolve();

async function boot(): Promise<void> {
  const { access, refresh } = loadTokens();
  if (!access && !refresh) return;
  const warm = showCachedList();
  showCachedRecord();
  resume();
  const openAtStart = App.activeId;
  if (warm) await afterPaint();
  else {
    const onboarded = loadItem('kx_onboarded') === '1';
    telemetry('list_cache_miss', 'warn', `onboarded=${onboarded} restored_reload=${restoredReload()}`);
    track('boot', 'list_cache_miss', { onboarded });
  }

  void fetchAhead(() => import('../records/remove')).then((code) => code?.finishDeletions());
  await App.loadList({ silent: true }).catch(() => undefined);
  resume();
  // The screen reads its own recording, or the user has opened another one since.
  if (recordingHere() || App.activeId !== openAtStart) return;
  // The cached recording is still listed; it is read again when it is shown.
  if (App.activeRecord && App.records.includes(App.activeRecord)) return;
  const last = openAtStart ?? lastOpened();
  if (last) await App.setActive(last, { silent: true });
  const [newest] = App.records;
  if (!App.activeId && newest) await App.setActive(newest.id, { silent: true });
}

/** "1" after a reload that restored the session from the shell's backup. */
function restoredReload(): string {
  try {
    return sessionStorage.getItem('kx_kv_restored_reload') ?? '0';
  } catch {
    return '?';
  }
}

/** Puts the shell's status bar above the page, not over it. Android 16 ignores that: there, the page paints its ground. */
function fixStatusBar(): void {
  const bar = plugin('StatusBar');
  document.documentElement.classList.toggle('has-status-bar', bar.has('setStyle'));
  bar.tell('setOverlaysWebView', { overlay: false });
  bar.tell('setBackgroundColor', { color: '#1a1a2e' });
  bar.tell('setStyle', { style: 'DARK' });
}

export function installBoot(): void {
  define({ boot: () => (firstAnswers = boot()) });
  document.documentElement.classList.toggle('is-embed-android', isEmbedded());
  fixStatusBar();
  addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault();
    publish({ __kx_deferred_install: event });
  });
}
