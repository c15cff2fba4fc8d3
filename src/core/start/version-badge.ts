import { injected } from '../../shell';
import { buildLines } from '../telemetry/sending';

// The version of the shell and of the page, for scripts to read: the styles keep it from view, so that its box is the
// screen's top left corner. Five quick taps there tell a supporter what this install can do.

const PAGE_BUILD = '2026-06-12-v0.7.0-cards-graph';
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
  // Only then does the shell know its version.
  addEventListener('kestrix:bridge-ready', paint);

  let taps = 0;
  let timer = 0;
  // On the window: it counts taps that answer nothing, too.
  addEventListener('click', ({ clientX, clientY, detail }) => {
    // Keys and scripts click without a place.
    if (detail === 0) return;
    const { left, right, top, bottom } = badge.getBoundingClientRect();
    clearTimeout(timer);
    if (clientX < left - REACH_PX || clientX > right + REACH_PX || clientY < top - REACH_PX || clientY > bottom + REACH_PX) {
      // The way back is there too: whoever opens one recording after another asks for nothing.
      taps = 0;
      return;
    }
    timer = window.setTimeout(() => (taps = 0), PAUSE_MS);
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
    'KestroNative methods': operationsOf(injected()),
    'getCurrentLevel raw': android?.getCurrentLevel?.() ?? '(missing)',
    'Embed mode': document.documentElement.classList.contains('is-embed-android'),
    Online: navigator.onLine,
  };
  return ['=== Odalen 诊断 ===', '', ...Object.entries(rows).map(([name, value]) => `${name}: ${value}`)].join('\n');
}

/** The shell's objects are not made by scripts: their operations are found by going through all that they have. */
function operationsOf(bridge: object = {}): string {
  const names: string[] = [];
  for (const name in bridge) if (typeof bridge[name as keyof typeof bridge] === 'function') names.push(name);
  return names.join(', ');
}
