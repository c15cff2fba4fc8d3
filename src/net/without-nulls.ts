/** A service writes null for what it doesn't have. Nothing else is changed; lists keep their places. */
export function withoutNulls<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  for (const name in value) {
    if (value[name] === null && !Array.isArray(value)) delete value[name];
    else withoutNulls(value[name]);
  }
  return value;
}
