import { API } from './endpoints';
import { read } from './service';
import { loadItem } from './storage';
import { hasConsent } from './session/tokens';

interface FeatureFlags {
  [name: string]: boolean;
}

declare global {
  interface Window {
    __KESTRO_FEATURES__: FeatureFlags;
    __kestroFeatureEnabled: typeof featureEnabled;
    KestroFeaturesReady?: Promise<FeatureFlags>;
  }
}

window.__KESTRO_FEATURES__ ??= {};
window.__kestroFeatureEnabled = featureEnabled;

/** Feature flags come from the service. Until they have been read, new features are off. */
export function featureEnabled(name: string, fallback = false): boolean {
  const flags = window.__KESTRO_FEATURES__;
  return Object.hasOwn(flags, name) ? flags[name] === true : fallback === true;
}

async function loadFeatureFlags(): Promise<FeatureFlags> {
  try {
    const { flags } = await read<{ flags?: FeatureFlags }>(API.features(loadItem('kestro_dfp') || 'web'));
    if (flags && typeof flags === 'object') window.__KESTRO_FEATURES__ = flags;
  } catch {
    // the flags stay as they were
  }
  return window.__KESTRO_FEATURES__;
}

/** Reads the feature flags once per page load, and not before the user's consent. */
export function loadFeatures(): void {
  window.KestroFeaturesReady = hasConsent() ? loadFeatureFlags() : Promise.resolve(window.__KESTRO_FEATURES__);
}
