import { apiBase, KestroAuth, loadTokens, within } from '../net';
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
let done = 0;

/** The same for a command that changes the card's state: `askStatus` drops answers from before its end. */
export async function command<Name extends CardOperation>(label: string, name: Name, ...args: Arguments<Name>): Promise<void> {
  running += 1;
  try {
    await ask(label, name, ...args);
  } finally {
    running -= 1;
    done += 1;
  }
}

/** The card's status; undefined when a command was carried out during the call, for the answer may be outdated. */
export async function askStatus(): Promise<PenStatus | undefined> {
  const before = done;
  const reply = await ask('读取状态', 'penStatus').catch(() => undefined);
  return running === 0 && done === before ? reply : undefined;
}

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
