import { withoutNulls } from './without-nulls';

type Operation = (...args: never[]) => unknown;

/** The names of the shell's operations; the other members are flags. */
type Names<Shell> = { [Name in keyof Shell]-?: NonNullable<Shell[Name]> extends Operation ? Name : never }[keyof Shell];
type Arguments<Shell, Name extends keyof Shell> = Parameters<Extract<Shell[Name], Operation>>;
type Answer<Shell, Name extends keyof Shell> = Exclude<Awaited<ReturnType<Extract<Shell[Name], Operation>>>, null | void> | undefined;

/** Access to one object of the shell. It is looked up with each use, because the shell may inject it late. */
export interface Door<Shell> {
  /** True when the shell offers the operation, or has set the flag. */
  has(name: keyof Shell): boolean;
  /**
   * Calls an operation. Resolves to undefined when the shell lacks it or answers nothing, and rejects when the shell throws
   * or rejects. The shell may never answer: use `within` where somebody waits.
   */
  ask<Name extends Names<Shell>>(name: Name, ...args: Arguments<Shell, Name>): Promise<Answer<Shell, Name>>;
  /** Calls an operation whose result doesn't matter. No failure of the shell can stop the caller. */
  tell<Name extends Names<Shell>>(name: Name, ...args: Arguments<Shell, Name>): void;
  /** The result of an operation that answers without a promise; undefined when it fails. */
  now<Name extends Names<Shell>>(name: Name, ...args: Arguments<Shell, Name>): Answer<Shell, Name>;
}

export function door<Shell extends object>(find: () => Shell | null | undefined): Door<Shell> {
  type Methods = { [name in keyof Shell]?: (...args: unknown[]) => never };
  // Called as a method: native objects refuse anything else.
  const call = (name: keyof Shell, args: unknown[]) => (find() as Methods | undefined)?.[name]?.(...args);
  const ask = async (name: keyof Shell, ...args: unknown[]) => withoutNulls(await call(name, args)) ?? undefined;
  return {
    has: (name) => Boolean(find()?.[name]),
    ask,
    tell: (name, ...args) => void ask(name, ...args).catch(() => undefined),
    now(name, ...args) {
      try {
        return withoutNulls(call(name, args)) ?? undefined;
      } catch {
        return undefined;
      }
    },
  };
}
