interface Parts {
  [name: string]: unknown;
}

const isParts = (value: unknown): value is Parts => typeof value === 'object' && value !== null;

/** The value `now`, with the objects and lists of `before` wherever they are equal, so that guarded templates skip them. */
export function withUnchanged<Value>(before: unknown, now: Value): Value {
  if (now === before || !isParts(now) || !isParts(before) || Array.isArray(now) !== Array.isArray(before)) return now;
  const names = Object.keys(now);
  let isSame = names.length === Object.keys(before).length;
  const parts: Parts = Array.isArray(now) ? [] as unknown as Parts : {};
  for (const name of names) {
    parts[name] = withUnchanged(before[name], now[name]);
    isSame &&= name in before && parts[name] === before[name];
  }
  return (isSame ? before : parts) as Value;
}
