import { $, toast } from '../../core';
import { mayReload, within } from '../../net';
import { isQuiet, watchTyping, when } from './quiet';

// The built site has a service worker that caches the app's files. A new build brings a new worker. It is installed beside
// the old one and takes over when the user has nothing in progress; then the page is reloaded.

const SCOPE = '/odalen/';
const HOUR_MS = 3_600_000;
const TAKE_OVER_MS = 1500;
const INSTALL_MS = 30_000;
const NOTICE_MS = 700;

const container = (): ServiceWorkerContainer | undefined => navigator.serviceWorker;

/** The user has postponed the new version until the next start. */
let postponed = false;

/** A worker that has been waiting since an earlier visit. It was postponed then, so the user is asked again. */
let leftOver: ServiceWorker | null | undefined;

export const hasLeftOver = () => leftOver?.state === 'installed';

export function postponeRenewal(): void {
  postponed = true;
}

export async function findRegistration(): Promise<ServiceWorkerRegistration | undefined> {
  return (await container()?.getRegistration(SCOPE)) ?? (await container()?.getRegistration());
}

const activate = (worker: ServiceWorker) => worker.postMessage({ type: 'SKIP_WAITING' });

export async function installWorker(): Promise<void> {
  const workers = container();
  // In development, files change all the time.
  if (!workers || import.meta.env.DEV) return;
  watchTyping();
  // The first worker of a page needs no reload.
  let hadWorker = workers.controller !== null;
  workers.addEventListener('controllerchange', () => {
    if (hadWorker && !postponed) renewPage();
    hadWorker = true;
  });
  try {
    // Read before the page has loaded: after that, the browser looks for a new worker, which isn't left over.
    leftOver = (await findRegistration())?.waiting;
    // Registration waits, so as not to delay the first screen's requests.
    if (document.readyState !== 'complete') await new Promise((resolve) => addEventListener('load', resolve, { once: true }));
    const registration = await workers.register(scriptAddress(), { scope: SCOPE, updateViaCache: 'none' });
    registration.addEventListener('updatefound', () => void takeOverQuietly(registration.installing));
    // The browser may have found a new worker while the page was loading.
    const found = registration.installing ?? registration.waiting;
    if (found !== leftOver) void takeOverQuietly(found);
    const look = () => void registration.update().catch(() => undefined);
    // The first worker is up to date anyway.
    if (workers.controller) look();
    setInterval(look, HOUR_MS);
    addEventListener('online', look);
  } catch (error) {
    console.warn('[kestro-sw] register failed', error);
  }
}

/** The worker's address as a trusted script URL, which the page's security policy requires. */
function scriptAddress(): string {
  const address = `${SCOPE}sw.js`;
  const { trustedTypes } = globalThis as {
    trustedTypes?: { createPolicy(name: string, rules: object): { createScriptURL(of: string): string } };
  };
  return trustedTypes?.createPolicy('kx-worker', { createScriptURL: (of: string) => of }).createScriptURL(address) ?? address;
}

async function takeOverQuietly(worker: ServiceWorker | null): Promise<void> {
  if (!worker || !container()?.controller) return;
  if (await isInstalled(worker)) when(isQuiet, () => postponed || activate(worker));
}

function isInstalled(worker: ServiceWorker): Promise<boolean> {
  return new Promise((resolve) => {
    const look = () => {
      if (worker.state !== 'installing') resolve(worker.state !== 'redundant');
    };
    worker.addEventListener('statechange', look);
    look();
  });
}

export function showUpdateToast(message: string): HTMLElement {
  toast(message, 10_000);
  return $('#kx-toast')!;
}

/** Reloads the page after a new worker has taken over, perhaps from another tab. Work in progress delays the reload. */
function renewPage(): void {
  // A reload would remove a message before it was read.
  when(() => isQuiet() && !$('#kx-toast.show'), () => {
    showUpdateToast('检测到新版本，正在更新…');
    setTimeout(() => when(isQuiet, () => location.reload()), NOTICE_MS);
  });
}

/** Installs the new version on the user's request. Only a recording that would be lost delays the installation. */
export async function renewNow(): Promise<void> {
  try {
    const registration = await findRegistration();
    const worker = registration?.waiting ?? registration?.installing;
    if (worker && (await within(INSTALL_MS, isInstalled(worker)))) {
      const changed = new Promise((resolve) => container()!.addEventListener('controllerchange', resolve, { once: true }));
      activate(worker);
      await within(TAKE_OVER_MS, changed);
    }
  } catch {
    // A reload is the only thing left to try.
  }
  if (mayReload()) location.reload();
  else when(isQuiet, () => location.reload());
}
