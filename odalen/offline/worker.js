// Caches the app's files, so that it opens without a network. The build adds two constants above: FILES maps addresses to
// digests, BUILD identifies the build.

const PAGE = '/odalen/app/';
const FAMILY = 'odalen-app-';
const OWN = FAMILY + BUILD;

/**
 * Caches all files of this build, or none: replies with another digest are refused. If only the worker has changed, the running one
 * uses the same cache, which a failure must not delete.
 */
async function hold() {
  const files = Object.entries(FILES).map(([address, integrity]) => new Request(address, { integrity, cache: 'no-cache' }));
  const isNew = !(await caches.has(OWN));
  try {
    await (await caches.open(OWN)).addAll(files);
  } catch (error) {
    if (isNew) await caches.delete(OWN);
    throw error;
  }
}

/**
 * Replaces a worker that isn't of this family at once. It may have stored errors in place of this build's files, and then no page can
 * start that would let the new one take over.
 */
async function install() {
  // An installation that was broken off has left an empty cache of this build.
  const isUpdate = (await caches.keys()).some((name) => name.startsWith(FAMILY) && name !== OWN);
  await hold();
  if (!isUpdate) skipWaiting();
}

/** Removes old caches, except that of the previous build, which open tabs may still use. */
async function takeOver() {
  const others = (await caches.keys()).filter((name) => name.startsWith(FAMILY) && name !== OWN);
  await Promise.all(others.slice(0, -1).map((name) => caches.delete(name)));
  await clients.claim();
}

/** Fills the cache again after the user has cleared it; tried once per run of the worker. */
let again;

/**
 * Serves this build's files from its own cache only: another worker may have stored errors in their place. Open tabs get files of
 * earlier builds from any cache. Caches can't be read on some full or damaged disks: without the network's reply, the app would never
 * open again.
 */
async function answer(address, request) {
  const held = await caches.match(address, { ignoreVary: true, ...(address in FILES && { cacheName: OWN }) }).catch(() => undefined);
  if (held?.ok) return held;
  if (address in FILES) again ??= hold().then(() => (again = undefined), () => undefined);
  return fetch(request);
}

addEventListener('install', (event) => event.waitUntil(install()));
addEventListener('activate', (event) => event.waitUntil(takeOver()));
addEventListener('message', ({ data }) => {
  if (data?.type === 'SKIP_WAITING') skipWaiting();
});

addEventListener('fetch', (event) => {
  const { request } = event;
  const { origin, pathname } = new URL(request.url);
  if (request.method !== 'GET' || origin !== location.origin) return;
  if (request.mode === 'navigate' ? pathname !== PAGE : !pathname.startsWith('/odalen/assets/')) return;
  const answered = answer(pathname, request);
  event.respondWith(answered);
  event.waitUntil(answered.then(() => again, () => undefined));
});
