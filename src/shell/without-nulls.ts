/** Removes null fields, in place and at all depths. Nulls in lists stay, because positions matter. */
export function withoutNulls<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  for (const name in value) {
    if (value[name] === null && !Array.isArray(value)) delete value[name];
    else withoutNulls(value[name]);
  }
  return value;
}
