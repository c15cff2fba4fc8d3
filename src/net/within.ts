/** The result of `work`, or an error with `message` after `ms`. The work itself isn't stopped. */
export function within<T>(ms: number, work: Promise<T>, message = 'timeout'): Promise<T> {
  let timer: ReturnType<typeof setTimeout>;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), ms);
  });
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
}
