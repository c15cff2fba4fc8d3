import { loadJson, saveJson } from '../net';

// The upload key of each of the shell's recordings, from its start until it has arrived. A page that was killed in
// the middle of an upload sends the recording again under the same key, so that it doesn't arrive twice.

const KEY = 'kx_native_client_refs';
const KEPT = 50;

type ClientRefs = { [nativeId: string]: string };

export function newClientRef(): string {
  return crypto.randomUUID?.() ?? `cr_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 10)}`;
}

export function clientRefOf(nativeId: string, chosen?: string): string {
  const refs = loadJson<ClientRefs>(KEY) ?? {};
  const ref = refs[nativeId] ?? chosen ?? newClientRef();
  if (refs[nativeId] !== ref) saveJson(KEY, Object.fromEntries([...Object.entries(refs), [nativeId, ref]].slice(-KEPT)));
  return ref;
}

export function forgetClientRef(nativeId: string): void {
  const { [nativeId]: _, ...others } = loadJson<ClientRefs>(KEY) ?? {};
  saveJson(KEY, others);
}
