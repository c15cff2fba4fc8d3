// Shared by the scripts in this folder: installs what is missing on a new machine, and runs steps.
import { spawn, spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

// For older versions, npm leaves out a part of Vite, which then dies. This feature came with those that work.
if (!process.features.require_module) {
  console.error(`This needs Node.js 20.19, 22.12 or later, not ${process.version}.`);
  process.exit(1);
}

/** Loader for Vite's configuration, which imports TypeScript modules. The second line hides Vite's hint about another one. */
export const CONFIG_LOADER = ['--configLoader', 'bundle'];
process.env.VITE_CONFIG_NATIVE_IGNORE_WARNING = 'true';

export const root = fileURLToPath(new URL('..', import.meta.url));

/** Installs the packages when they are missing or older than the lock file. */
export function ensurePackages() {
  const installed = join(root, 'node_modules/.package-lock.json');
  const wanted = join(root, 'package-lock.json');
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync(wanted).mtimeMs) return;
  mustRun('npm', ['ci', '--include=dev']);
}

// The headless shell comes first: it runs the tests with a third less work.
const BROWSERS = ['chromium-headless-shell', 'chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

function findProgram(...names) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  const isThere = (path) => {
    try {
      accessSync(path, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  };
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find(isThere);
}

export const findBrowser = () => process.env.CHROMIUM_PATH || findProgram(...BROWSERS);

/** WebKit, the engine of iPhones, with a virtual display. `.ci/run` installs them. */
export const hasWebKit = () => ['WebKitWebDriver', 'Xvfb', 'openbox'].every((name) => findProgram(name));

/** nginx, and OpenSSL for its certificate: needed to test `docs/nginx.conf`. */
export const hasNginx = () => ['nginx', 'openssl'].every((name) => findProgram(name));

/** The browser for tests: Debian's package where it can be had, else the one on PATH, else Playwright's own download. */
export function ensureBrowser() {
  const mayInstall = !process.env.CHROMIUM_PATH && process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0;
  const hasFonts = () => spawnSync('sh', ['-c', 'fc-list :lang=zh | grep -q .']).status === 0;
  if (mayInstall && (!findBrowser()?.endsWith(BROWSERS[0]) || !hasFonts())) {
    const install = (...words) =>
      spawnSync('apt-get', words, { stdio: 'inherit', env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } });
    install('update', '-qq');
    install('install', '-y', '-qq', BROWSERS[0], 'fonts-noto-cjk', 'fontconfig');
  }
  const path = findBrowser();
  if (path) process.env.CHROMIUM_PATH = path;
  else mustRun('npx', ['playwright', 'install', 'chromium']);
}

export function mustRun(command, args, env = {}) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', env: { ...process.env, ...env } });
  if (status !== 0) {
    console.error(`${command} ${args.join(' ')} failed`);
    process.exit(status ?? 1);
  }
}

/** Runs a step. One that runs alone prints at once, others when they have ended, so that parallel steps don't mix. */
export function runStep(name, command, args, isAlone) {
  const started = Date.now();
  if (isAlone) console.log(`\n== ${name}`);
  return new Promise((resolve) => {
    const child = spawn(command, args, { cwd: root, env: { ...process.env, FORCE_COLOR: '0' }, stdio: isAlone ? 'inherit' : 'pipe' });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) stream?.on('data', (chunk) => (output += chunk));
    child.on('close', (code) => {
      const seconds = ((Date.now() - started) / 1000).toFixed(1);
      console.log(`\n== ${name}: ${code === 0 ? 'ok' : 'FAILED'} (${seconds} s)\n${output.trimEnd()}`);
      resolve(code === 0);
    });
  });
}
