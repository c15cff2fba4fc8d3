import { AndroidNative, KestroNative, plugins } from './parts';

// Imitates the native shell in a browser, loaded with `?embed=android&shell=local`: recording, upload and import work like
// in the real one.
Object.assign(window, {
  KestroNative,
  AndroidNative,
  Capacitor: {
    isNativePlatform: () => true,
    getPlatform: () => 'android',
    convertFileSrc: (path: string) => path,
    Plugins: plugins,
  },
  // Without this address, a native platform would use the production service.
  __KESTRO_API_BASE__: location.origin,
  __KESTRO_APP_VERSION: 'local-1',
  // Numbers, where other shells give texts.
  __KESTRO_NATIVE_MODEL: 2201,
  __KESTRO_NATIVE_OS_VERSION: 14,
});
