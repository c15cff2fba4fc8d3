// Holds the app's own files, so that it opens without a network. The build puts two constants before this text: FILES
// maps the address of each file to the digest of its content, BUILD names them all. A new build is thus a new worker.

const PAGE = '/odalen/app/';
const FAMILY = 'odalen-app-';
const OWN = FAMILY + BUILD;

/** All files of this build or none: whatever the server answers with other content is refused. */
async function hold() {
  const files = Object.entries(FILES).map(([address, integrity]) => new Request(address, { integrity, cache: 'no-cache' }));
  try {
    await (await caches.open(OWN)).addAll(files);
  } catch (error) {
    await caches.delete(OWN);
    throw error;
  }
}

/** Tabs that were opened with the build before go on with its files; what is older goes. */
async function takeOver() {
  const others = (await caches.keys()).filter((name) => name.startsWith(FAMILY) && name !== OWN);
  await Promise.all(others.slice(0, -1).map((name) => caches.delete(name)));
  await clients.claim();
}

/** Holds the files again after the user has cleared the caches. What fails isn't tried again for as long as this worker runs. */
let again;

/** The page comes from this build alone. Its files have names of their own in every build, so any copy is the right one. */
async function answer(address, request) {
  const held = await caches.match(address, { ignoreVary: true, ...(address === PAGE && { cacheName: OWN }) });
  if (held) return held;
  if (address in FILES) again ??= hold().then(() => (again = undefined), () => undefined);
  return fetch(request);
}

addEventListener('install', (event) => event.waitUntil(hold()));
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
