/**
 * Runs `step` while holding a lock that all open pages share. With `ifFree` it doesn't wait: `step` gets false when another
 * page has the lock. Older phones, and pages without HTTPS, have no locks: `step` then runs at once.
 */
export async function withLock<Result>(name: string, step: (isOurs: boolean) => Result | Promise<Result>, ifFree = false): Promise<Result> {
  return navigator.locks ? navigator.locks.request(name, { ifAvailable: ifFree }, (lock) => step(lock !== null)) : step(true);
}
