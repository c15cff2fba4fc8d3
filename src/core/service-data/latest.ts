/**
 * Tells answers to the newest request from outdated ones. Call `begin` when a request starts: the returned function gives
 * true until the next request begins.
 */
export function latest(): { begin(): () => boolean } {
  let newest = 0;
  return {
    begin() {
      const number = ++newest;
      return () => number === newest;
    },
  };
}
