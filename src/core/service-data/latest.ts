/**
 * Lets a screen paint only its newest request. Call `begin` when a request starts; the function it returns is true
 * while no newer one has begun.
 */
export function latest(): { begin(): () => boolean } {
  let newest = 0;
  return {
    begin() {
      const mine = ++newest;
      return () => mine === newest;
    },
  };
}
