/*
 * Puts a real nginx, configured from docs/nginx.conf, in front of the site's service and checks
 * what passes through it: sockets, streamed answers, uploads, cache headers, uploaded web pages
 * and window access. The fixture `log` starts the server, so a test has nginx behind `baseURL`
 * when it asks for `log`. It takes the address from `baseURL` and the service from `site`,
 * replaces the example's values with those, and stops nginx when the test ends. What a test
 * receives is a function that reads the access log afresh, so it can be polled while nginx is
 * still writing.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { resolve } from 'node:path';
import { hasNginx } from '../scripts/tools.mjs';
import { expect, test as base } from './site';

// The example configuration for operators, docs/nginx.conf, runs in a real nginx between the page and the service.

async function freePort(): Promise<number> {
  // Port 0 lets the system choose a free port. Its number is known once the server listens, so
  // that event is awaited before `address()` is read.
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

const test = base.extend<{ log: () => string }>({
  ignoreHTTPSErrors: true,
  // The fixture `log` takes host and port for nginx's `listen` from this address, so the page and
  // the server agree on the port.
  baseURL: async ({}, use) => use(`https://127.0.0.1:${await freePort()}`),
  log: async ({ baseURL, site }, use, info) => {
    const outputPath = (name: string) => info.outputPath(name);
    const [key, certificate, log] = [outputPath('key.pem'), outputPath('certificate.pem'), outputPath('access.log')];
    // The log exists before nginx starts, so `log()` gives an empty text instead of failing while
    // nothing has been written.
    writeFileSync(log, '');
    const subject = ['-subj', '/CN=127.0.0.1', '-keyout', key, '-out', certificate];
    // With `-nodes` the key has no passphrase, so nginx can start without asking for one. The
    // certificate is signed by itself, which the browser accepts because of `ignoreHTTPSErrors`.
    execFileSync('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', ...subject], { stdio: 'ignore' });
    // The values that each operator replaces.
    const own: [string, string][] = [
      ['127.0.0.1:8080', new URL(site.origin).host],
      ['listen 443', `listen ${new URL(baseURL!).host}`],
      ['/etc/ssl/notes.pem', certificate],
      ['/etc/ssl/notes.key', key],
      ['/srv/notes', resolve('dist')],
      ['/var/log/nginx/notes.log', log],
    ];
    const configuration = own.reduce((text, [from, to]) => {
      expect(text).toContain(from);
      return text.replace(from, to);
    }, readFileSync('docs/nginx.conf', 'utf8'));
    const file = outputPath('nginx.conf');
    // Bodies that nginx buffers on disk go to the test's output folder, instead of its built-in
    // folders, which the test's user may not be allowed to write.
    const folders = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map((name) => `${name}_temp_path ${outputPath(name)};`).join('\n');
    // The `events` and `http` blocks are put around the example's text, because nginx doesn't
    // start from a file without them.
    writeFileSync(file, `pid ${outputPath('pid')};\nevents {}\nhttp {\ninclude /etc/nginx/mime.types;\n${folders}\n${configuration}\n}`);
    // A single process: it ends with the test, and may read the site's files like the test's user.
    const flags = ['-c', file, '-e', 'stderr', '-g', 'daemon off; master_process off;'];
    const server = spawn('nginx', flags, { stdio: ['ignore', 'ignore', 'inherit'] });
    // Node's `fetch` refuses the certificate, and that refusal is the sign that nginx is up: its
    // cause speaks of a self-signed certificate. Before nginx listens, the cause is a refused
    // connection, and the poll goes on.
    await expect.poll(() => fetch(baseURL!).catch((error: Error) => String(error.cause))).toContain('self-signed');
    await use(() => readFileSync(log, 'utf8'));
    // `kill` merely sends the signal. The exit event follows in a later turn, so the listener that
    // is added next doesn't miss it.
    server.kill();
    await once(server, 'exit');
  },
});

test.skip(!hasNginx(), 'nginx is not installed');

test('behind nginx, live captions have their socket, and an answer of the assistant arrives in pieces', async ({
  page, person, site, log,
}) => {
  await person.open();
  await page.locator('.phone-recbtn').tap();
  await expect(page.locator('.phone-rectimer')).toHaveText(/:0[2-9]$/);
  await page.locator('[data-proto-state="transcript"] [data-kx-rec-act="done"]').tap();
  await expect.poll(() => site.service.shownRecords(person.phone)[0]?.enrichment_status).toBe('done');
  // Status 101 is the answer that turns a request into a WebSocket. The service gives it if nginx
  // has passed on the headers that ask for the upgrade.
  expect(site.service.log.some(({ method, status }) => method === 'SOCKET' && status === 101)).toBe(true);

  const times = await page.evaluate(async () => {
    const answer = await fetch('/api/v1/kestrix/agent/chat/stream', {
      method: 'POST', headers: { 'Content-Type': 'application/json', Accept: 'text/event-stream' }, body: JSON.stringify({ message: '你好' }),
    });
    const came: number[] = [];
    // Notes a time for each piece. The last `read` has `done` set and no piece, so it ends the
    // loop without a time.
    for (const reader = answer.body!.getReader(); !(await reader.read()).done;) came.push(performance.now());
    return came;
  });
  // If nginx gathered the whole answer first, its pieces would come almost together. Times of 100,
  // 140 and 190 give 90 ms between the first and the last, which passes.
  expect(times.at(-1)! - times[0]!).toBeGreaterThan(60);
  expect(log()).toContain('/api/v1/kestrix/records');
  // The address of the socket has a token. Nginx logs it when the socket has closed.
  await expect.poll(log).toContain('" 101 ');
  expect(log()).not.toMatch(/token=|access=/);
});

test('behind nginx, large uploads pass, missing files return 404, and only files with a hash in their name are cached', async ({
  request, baseURL, log,
}) => {
  const answer = (path: string) => request.get(path).then((response) => [response.status(), response.headers()['cache-control']]);
  const files = JSON.parse(readFileSync('dist/odalen/files.json', 'utf8')) as string[];
  const asset = files.find((path) => path.includes('/assets/'));
  expect(await answer(asset!)).toEqual([200, 'max-age=31536000, immutable']);
  expect(await answer('/odalen/app/')).toEqual([200, 'no-cache']);
  expect(await answer('/odalen/sw.js')).toEqual([200, 'no-cache']);
  // A missing file has no cache header, so a browser isn't told to keep the failure for a year
  // like a real asset.
  expect(await answer('/odalen/assets/gone.js')).toEqual([404, undefined]);
  // Refused by the service, because nobody is signed in, and not by nginx.
  const sent = await request.post(`${baseURL}/api/v1/kestrix/records`, { data: Buffer.alloc(3_000_000) });
  // The body has 3,000,000 bytes, more than the 1 MB that nginx accepts by default. A limit in
  // nginx would show as status 413.
  expect(sent.status()).toBe(401);
  await expect.poll(log).toContain('POST /api/v1/kestrix/records');
});

test('behind nginx, a web page that was uploaded as a recording can’t read the session of whoever opens its address', async ({
  page, person, site, log,
}) => {
  const { store } = site.service;
  store.saveAudio('web-page', 'text/html', Buffer.from('<script>document.title = localStorage.kestro_refresh</script>'));
  const sender = store.startSession(store.account('13900000000'));
  await person.open();
  await page.goto(`/api/v1/kestrix/agent/audio/web-page?access=${sender.access}`);
  // Had the script read the storage, the title would be the session's value, or 'undefined'
  // without one. It stays empty if the script doesn't run or is refused the storage.
  expect(await page.title()).toBe('');
  // Status 200 shows that the page itself was served, so the empty title doesn't come from an
  // error. The quotation mark right after the path shows that the query isn't logged.
  await expect.poll(log).toContain('/agent/audio/web-page" 200 ');
});

test('behind nginx, a site that has opened the app has no access to its window', async ({ page, site, baseURL, log }) => {
  await page.goto(`${site.origin}/odalen/manifest.json`);
  const opening = page.waitForEvent('popup');
  const opened = await page.evaluateHandle((address) => open(address)!, `${baseURL}/odalen/app/`);
  const app = await opening;
  // The opener is told that the window is closed, while the app's page is in fact still open. That
  // is how a browser presents a window that it has cut off from its opener.
  await expect.poll(() => opened.evaluate((its) => its.closed)).toBe(true);
  expect(app.isClosed()).toBe(false);
  await expect.poll(log).toContain('GET /odalen/app/');
  await app.close();
});
