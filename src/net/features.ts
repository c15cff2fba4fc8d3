import { API } from './endpoints';
import { readEnvelope } from './envelope';
import { loadItem } from './storage';
import { hasConsent } from './tokens';

export interface FeatureFlags {
  [name: string]: boolean;
}

declare global {
  interface Window {
    __KESTRO_FEATURES__: FeatureFlags;
    __kestroFeatureEnabled: typeof featureEnabled;
    KestroFeaturesReady?: Promise<FeatureFlags>;
  }
}

/** Only the service switches a capability on; until its flags are there, new ones stay off. */
export function featureEnabled(name: string, fallback = false): boolean {
  const flags = window.__KESTRO_FEATURES__;
  return Object.hasOwn(flags, name) ? flags[name] === true : fallback === true;
}

async function loadFeatureFlags(): Promise<FeatureFlags> {
  try {
    const reply = await readEnvelope<{ flags?: FeatureFlags }>(await fetch(API.features(loadItem('kestro_dfp') || 'web')));
    const flags = reply.ok ? reply.data?.flags : undefined;
    if (flags && typeof flags === 'object') window.__KESTRO_FEATURES__ = flags;
  } catch {
    // the flags stay as they were
  }
  return window.__KESTRO_FEATURES__;
}

export function installFeatures(): void {
  window.__KESTRO_FEATURES__ ??= {};
  window.__kestroFeatureEnabled = featureEnabled;
}

/** Asks for the flags, once a page; not before the user has agreed. */
export function loadFeatures(): void {
  window.KestroFeaturesReady = hasConsent() ? loadFeatureFlags() : Promise.resolve(window.__KESTRO_FEATURES__);
}
