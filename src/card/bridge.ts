import { apiBase, KestroAuth, loadTokens, within } from '../net';
import { injected, type InjectedBridge, type PenStatus } from '../shell';

type CardOperation = Extract<keyof InjectedBridge, `pen${string}`>;
type Arguments<Name extends CardOperation> = Parameters<NonNullable<InjectedBridge[Name]>>;
type Result<Name extends CardOperation> = Awaited<ReturnType<NonNullable<InjectedBridge[Name]>>>;

/** The shell, when it can work with a recording card. */
export function cardBridge(): InjectedBridge | undefined {
  const shell = injected();
  return shell?.penScan && shell.penList && shell.penSync && shell.penStatus ? shell : undefined;
}

export const canDo = (name: CardOperation) => Boolean(injected()?.[name]);

/** Calls the shell. Resolves to undefined when the shell lacks the operation. */
export async function call<Name extends CardOperation>(name: Name, ...args: Arguments<Name>): Promise<Result<Name> | undefined> {
  const shell = injected() as { [operation: string]: ((...given: unknown[]) => unknown) | undefined } | undefined;
  return (await shell?.[name]?.(...args)) as Result<Name> | undefined;
}

const ANSWER_MS = 20_000;

/** The same with a time limit. `label` names the call in the error message for the user. */
export function callWithTimeout<Name extends CardOperation>(
  label: string,
  name: Name,
  ...args: Arguments<Name>
): Promise<Result<Name> | undefined> {
  return within(ANSWER_MS, call(name, ...args), `${label}超时`);
}

/** The same, ignoring failures. */
export function callQuietly<Name extends CardOperation>(name: Name, ...args: Arguments<Name>): void {
  void call(name, ...args).catch(() => undefined);
}

let running = 0;
let done = 0;

/** The same for a command that changes the card's state: `askStatus` drops answers from before its end. */
export async function command<Name extends CardOperation>(
  label: string,
  name: Name,
  ...args: Arguments<Name>
): Promise<Result<Name> | undefined> {
  running += 1;
  try {
    return await callWithTimeout(label, name, ...args);
  } finally {
    running -= 1;
    done += 1;
  }
}

/** The card's status; undefined when a command was carried out during the call, for the answer may be outdated. */
export async function askStatus(): Promise<PenStatus | undefined> {
  const before = done;
  const reply = await callWithTimeout('读取状态', 'penStatus').catch(() => undefined);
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
