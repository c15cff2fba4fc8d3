import { spawn, type ChildProcess } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

// Drives a small browser with the engine of iPhones, a Debian package, over WebDriver. It runs full screen on a virtual
// display of a phone's size.

/** Simulates the microphone, and allows it without a question. As on iPhones, only touches allow sound. */
const ARGUMENTS = [
  '--automation', '-f', '--media-playback-requires-user-gesture=1',
  '--enable-media-stream=1', '--enable-mock-capture-devices=1', '-F', '-MockCaptureDevicesPrompt',
];
const ANSWER_MS = 30_000;

/** The key under which WebDriver names an element. */
const ELEMENT = 'element-6066-11e4-a52e-4f735466cecf';

export class Phone {
  private constructor(private readonly session: string, private readonly end: () => void) {}

  static async start(): Promise<Phone> {
    const home = mkdtempSync(join(tmpdir(), 'webkit-'));
    const programs: ChildProcess[] = [];
    const end = () => {
      // Ends whole process groups, because the browser is a child of its driver.
      for (const { pid } of programs.reverse()) if (pid) process.kill(-pid, 'SIGKILL');
      rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    };
    const env: NodeJS.ProcessEnv = { ...process.env, HOME: home, XDG_RUNTIME_DIR: home, LANG: 'C.UTF-8', NO_AT_BRIDGE: '1' };
    const run = (name: string, ...words: string[]) => {
      const program = spawn(name, words, { env, stdio: ['ignore', 'ignore', 'ignore', 'pipe'], detached: true });
      programs.push(program);
      return program;
    };
    try {
      // It takes a free display, and writes its number to the fourth stream.
      const screen = run('Xvfb', '-displayfd', '3', '-screen', '0', '390x844x24', '-nolisten', 'tcp');
      env.DISPLAY = `:${await new Promise((resolve, reject) => {
        screen.stdio[3]!.once('data', (text: Buffer) => resolve(String(text).trim()));
        screen.once('exit', reject);
      })}`;
      run('openbox');
      const port = await freePort();
      run('WebKitWebDriver', `--port=${port}`);
      const driver = `http://127.0.0.1:${port}/session`;
      const options = { 'webkitgtk:browserOptions': { args: ARGUMENTS } };
      const { sessionId } = await patiently(() => ask<{ sessionId: string }>('POST', driver, { capabilities: { alwaysMatch: options } }));
      return new Phone(`${driver}/${sessionId}`, end);
    } catch (error) {
      end();
      throw error;
    }
  }

  open = (address: string) => ask<null>('POST', `${this.session}/url`, { url: address });

  reload = () => ask<null>('POST', `${this.session}/refresh`, {});

  /** Runs a function in the page, where it has no access to variables of the test. */
  run = <Result, Args extends unknown[]>(work: (...args: Args) => Result, ...args: Args): Promise<Awaited<Result>> =>
    ask('POST', `${this.session}/execute/sync`, { script: `return (${String(work)})(...arguments)`, args });

  /** A click by the browser itself: unlike one by a script, it counts as the user's. */
  tap = (selector: string) => this.use(selector, 'click', {});

  type = (selector: string, text: string) => this.use(selector, 'value', { text });

  /** Waits until the element is there and can be used. */
  private async use(selector: string, action: string, body: object): Promise<void> {
    await patiently(async () => {
      const element = await ask<{ [ELEMENT]: string }>('POST', `${this.session}/element`, { using: 'css selector', value: selector });
      await ask('POST', `${this.session}/element/${element[ELEMENT]}/${action}`, body);
    });
  }

  async close(): Promise<void> {
    await ask('DELETE', this.session).catch(() => undefined);
    this.end();
  }
}

async function ask<Value>(method: string, address: string, body?: object): Promise<Value> {
  const response = await fetch(address, { method, body: body && JSON.stringify(body), signal: AbortSignal.timeout(ANSWER_MS) });
  const { value } = (await response.json()) as { value: Value };
  if (!response.ok) throw new Error(`${address} ${JSON.stringify(body)}: ${JSON.stringify(value)}`);
  return value;
}

const PATIENCE_MS = 15_000;

async function patiently<Value>(step: () => Promise<Value>): Promise<Value> {
  const until = Date.now() + PATIENCE_MS;
  for (;;) {
    try {
      return await step();
    } catch (error) {
      if (Date.now() > until) throw error;
      await wait(100);
    }
  }
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return port;
}
