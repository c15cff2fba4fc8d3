/**
 * Runs `step` while no other open page is at something of this name. With `ifFree` it doesn't wait for one that is: `step` hears
 * that it isn't this page's. Older phones and pages that are served without encryption have no locks: there it begins at once.
 */
export async function withLock<Result>(name: string, step: (isOurs: boolean) => Result | Promise<Result>, ifFree = false): Promise<Result> {
  return navigator.locks ? navigator.locks.request(name, { ifAvailable: ifFree }, (lock) => step(lock !== null)) : step(true);
}
