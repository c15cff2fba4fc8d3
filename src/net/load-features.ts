import { API } from './endpoints';
import type { FeatureFlags } from './features';
import { read } from './service';
import { loadItem } from './storage';
import { hasConsent } from './session/tokens';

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
