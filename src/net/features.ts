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

/** Feature flags come from the service. Until they have been read, new features are off. */
export function featureEnabled(name: string, fallback = false): boolean {
  const flags = window.__KESTRO_FEATURES__;
  return Object.hasOwn(flags, name) ? flags[name] === true : fallback === true;
}

export function installFeatures(): void {
  window.__KESTRO_FEATURES__ ??= {};
  window.__kestroFeatureEnabled = featureEnabled;
}
