import { buildLines } from '../telemetry/sending';
import { PAGE_BUILD } from '../version';

// A hidden element with the versions of shell and page, for scripts. It lies in the top left corner; five quick taps there
// show diagnostics for support.

const REACH_PX = 30;
const TAPS = 5;
const PAUSE_MS = 2000;

export function showVersionBadge(): void {
  const badge = document.createElement('div');
  badge.id = 'kestro-version-badge';
  document.body.append(badge);
  const paint = () => {
    const [shell, page] = buildLines();
    badge.replaceChildren(shell, document.createElement('br'), page);
  };
  paint();
  // The shell knows its version only after this event.
  addEventListener('kestrix:bridge-ready', paint);

  let taps = 0;
  let timer = 0;
  // On the window, because the corner has no control of its own.
  addEventListener('click', ({ clientX, clientY, detail, target }) => {
    // Clicks by keyboard or script have no position.
    if (detail === 0) return;
    const { left, right, top, bottom } = badge.getBoundingClientRect();
    clearTimeout(timer);
    if (clientX < left - REACH_PX || clientX > right + REACH_PX || clientY < top - REACH_PX || clientY > bottom + REACH_PX) {
      taps = 0;
      return;
    }
    timer = window.setTimeout(() => (taps = 0), PAUSE_MS);
    // The back button is in the same corner. Who taps it may go on tapping when it is gone: nothing counts until a pause.
    if ((target as Element).closest('button')) taps = -Infinity;
    if (++taps < TAPS) return;
    taps = 0;
    alert(diagnostics());
  }, { capture: true });
}

function diagnostics(): string {
  const android = window.AndroidNative;
  const rows = {
    'APK version': android?.versionSync?.() || '(no bridge)',
    'APK versionCode': android?.versionCodeSync?.() ?? '?',
    'H5 build': PAGE_BUILD,
    UA: navigator.userAgent,
    URL: location.href,
    'Bridge methods': operationsOf(android),
    'KestroNative methods': operationsOf(window.KestroNative),
    'getCurrentLevel raw': android?.getCurrentLevel?.() ?? '(missing)',
    'Embed mode': document.documentElement.classList.contains('is-embed-android'),
    Online: navigator.onLine,
  };
  return ['=== Odalen 诊断 ===', '', ...Object.entries(rows).map(([name, value]) => `${name}: ${value}`)].join('\n');
}

/** Names of the shell's operations. `Object.keys` doesn't list those of native objects. */
function operationsOf(bridge: object = {}): string {
  const names: string[] = [];
  for (const name in bridge) if (typeof bridge[name as keyof typeof bridge] === 'function') names.push(name);
  return names.join(', ');
}
