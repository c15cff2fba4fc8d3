/**
 * Runs `step` while holding a lock that all open pages share. With `ifAvailable` it doesn't wait: `step` gets false when another
 * page has the lock. Older phones, and pages without HTTPS, have no locks: `step` then runs at once.
 */
export async function withLock<Result>(
  name: string,
  step: (isOurs: boolean) => Result | Promise<Result>,
  options: LockOptions = {},
): Promise<Result> {
  return navigator.locks ? navigator.locks.request(name, options, (lock) => step(lock !== null)) : step(true);
}

export interface Hold {
  /** True once this page has the lock; false when another page has it, and `ifFree` was given. */
  acquired: Promise<boolean>;
  released: Promise<void>;
  release(): void;
}

/** Takes a lock until it is released or the page ends. */
export function holdLock(name: string, ifFree?: boolean): Hold {
  let release!: () => void;
  const released = new Promise<void>((resolve) => (release = resolve));
  const acquired = new Promise<boolean>((resolve, reject) => {
    withLock(name, (isOurs) => {
      resolve(isOurs);
      return isOurs ? released : undefined;
    }, { ifAvailable: ifFree }).catch(reject);
  });
  return { acquired, released, release };
}
