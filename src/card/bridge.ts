import { apiBase, inForm, KestroAuth, listOf, loadTokens, within } from '../net';
import { injected, type InjectedBridge, type PenStatus } from '../shell';

type CardOperation = Extract<keyof InjectedBridge, `pen${string}`>;
type Arguments<Name extends CardOperation> = Parameters<NonNullable<InjectedBridge[Name]>>;

/** True when the shell can work with a recording card. */
export const knowsCards = (): boolean =>
  (['penScan', 'penList', 'penSync', 'penStatus'] as const).every((name) => injected.has(name));

const ANSWER_MS = 20_000;

/** Asks the shell with a time limit. `label` names the call in the error message for the user. */
export const ask = <Name extends CardOperation>(label: string, name: Name, ...args: Arguments<Name>) =>
  within(ANSWER_MS, injected.ask(name, ...args), `${label}超时`);

let running = 0;
let changes = 0;

/** Makes `askStatus` drop an answer that was requested before this moment. */
export const outdateStatus = (): void => void (changes += 1);

/** Waits for a command that changes the card's state. `askStatus` drops all answers until its end. */
export async function command(asked: Promise<unknown>): Promise<void> {
  running += 1;
  try {
    await asked;
  } finally {
    running -= 1;
    outdateStatus();
  }
}

const DISCONNECT_MS = 3000;

/** Disconnects the card, or ends an attempt to connect it. Limited, for a shell without a connection may never answer. */
export const dropLink = (): Promise<void> => command(within(DISCONNECT_MS, injected.ask('penDisconnect'))).catch(() => undefined);

/** The card's status; undefined when it may be outdated. */
export async function askStatus(): Promise<PenStatus | undefined> {
  const before = changes;
  const reply = await ask('读取状态', 'penStatus').catch(() => undefined);
  return reply && running === 0 && changes === before ? corrected(reply) : undefined;
}

const corrected = (reply: PenStatus): PenStatus => ({
  ...inForm(reply, {
    texts: ['error', 'syncingName', 'realtimeName', 'interruptedName', 'firmware', 'serialNumber'],
    numbers: [
      'syncReceived', 'syncTotal', 'syncDone', 'syncTotalCount', 'realtimeReceived', 'interruptedBytes', 'skippedRecording',
      'battery', 'storageFree', 'storageTotal',
    ],
  }),
  devices: listOf(reply.devices, { texts: ['address', 'name'], numbers: ['rssi'] }),
  paired: reply.paired && inForm(reply.paired, { texts: ['address', 'name'], numbers: ['lastConnectedAt'] }),
});

const RENEWAL_PAUSE_MS = 30_000;
let refusedAt = -Infinity;

/** A fresh token for the shell, which can't renew it; the stored one when the renewal fails. */
export async function currentToken(): Promise<string> {
  if (performance.now() - refusedAt > RENEWAL_PAUSE_MS) {
    try {
      return await KestroAuth.freshAccess();
    } catch {
      refusedAt = performance.now();
    }
  }
  return loadTokens().access ?? '';
}

/** The arguments with which the shell imports the card's recordings. */
export const importArguments = (token: string): [apiBase: string, token: string, language: string, generateSummary: boolean] =>
  [apiBase(), token, 'auto', true];
