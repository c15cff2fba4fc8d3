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

/** Calls the shell, which may lack the operation: then there is no answer. */
export async function call<Name extends CardOperation>(name: Name, ...args: Arguments<Name>): Promise<Result<Name> | undefined> {
  const shell = injected() as { [operation: string]: ((...given: unknown[]) => unknown) | undefined } | undefined;
  return (await shell?.[name]?.(...args)) as Result<Name> | undefined;
}

const ANSWER_MS = 20_000;

/** The same for an answer that somebody waits for; `label` names the call in the error that the user reads. */
export function ask<Name extends CardOperation>(label: string, name: Name, ...args: Arguments<Name>): Promise<Result<Name> | undefined> {
  return within(ANSWER_MS, call(name, ...args), `${label}超时`);
}

/** The same for what may fail without anybody knowing. */
export function tell<Name extends CardOperation>(name: Name, ...args: Arguments<Name>): void {
  void call(name, ...args).catch(() => undefined);
}

let running = 0;
let done = 0;

/** The same for what changes the link. */
export async function order<Name extends CardOperation>(label: string, name: Name, ...args: Arguments<Name>): Promise<Result<Name> | undefined> {
  running += 1;
  try {
    return await ask(label, name, ...args);
  } finally {
    running -= 1;
    done += 1;
  }
}

/** How the card is doing; nothing when the answer tells of a time before the last order was carried out. */
export async function askStatus(): Promise<PenStatus | undefined> {
  const before = done;
  const reply = await ask('读取状态', 'penStatus').catch(() => undefined);
  return running === 0 && done === before ? reply : undefined;
}

const RENEW_AGAIN_MS = 30_000;
let refusedAt = -Infinity;

/** The shell can't renew the token. While the sign-in is down or out of reach, the stored one has to do. */
export async function currentToken(): Promise<string> {
  if (performance.now() - refusedAt > RENEW_AGAIN_MS) {
    try {
      return await KestroAuth.freshAccess();
    } catch {
      refusedAt = performance.now();
    }
  }
  return loadTokens().access ?? '';
}

/** What the shell needs to import a recording by itself: address, token, language, and that minutes are wanted. */
export const importOrder = (token: string): [apiBase: string, token: string, language: string, generateSummary: boolean] => [apiBase(), token, 'auto', true];
