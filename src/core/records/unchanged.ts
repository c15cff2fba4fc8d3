interface Parts {
  [name: string]: unknown;
}

const isParts = (value: unknown): value is Parts => typeof value === 'object' && value !== null;

/** What a value says now, in the very objects and lists of `before` wherever these say the same: whoever has drawn them needn't do it again. */
export function withUnchanged<Value>(before: unknown, now: Value): Value {
  if (!isParts(now) || !isParts(before) || Array.isArray(now) !== Array.isArray(before)) return now;
  const names = Object.keys(now);
  let isSame = names.length === Object.keys(before).length;
  const parts: Parts = Array.isArray(now) ? [] as unknown as Parts : {};
  for (const name of names) {
    parts[name] = withUnchanged(before[name], now[name]);
    isSame &&= name in before && parts[name] === before[name];
  }
  return (isSame ? before : parts) as Value;
}
