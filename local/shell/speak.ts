import type { InjectedBridge } from '../../src/shell/types';

// Other shells say the same in other words. This one always uses the most unusual: null for an empty text or list and for
// whatever is missing, numbers for ids and texts for numbers, and `true`, not a promise, for a command that is carried out at
// once.

function say(value: unknown, name = ''): unknown {
  if (value === undefined || value === '' || (Array.isArray(value) && value.length === 0)) return null;
  if (name === 'id' && /^\d+$/.test(String(value))) return Number(value);
  if (Array.isArray(value)) return value.map((item) => say(item));
  if (typeof value === 'number') return String(value);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, say(field, key)]));
}

const answer = (value: unknown) => value === undefined || say(value);

export const spoken = (bridge: InjectedBridge): InjectedBridge =>
  Object.fromEntries(Object.entries(bridge).map(([name, member]: [string, unknown]) => {
    if (typeof member !== 'function') return [name, member];
    return [name, (...args: unknown[]) => {
      const result: unknown = member(...args);
      return result instanceof Promise ? result.then(answer) : answer(result);
    }];
  }));
