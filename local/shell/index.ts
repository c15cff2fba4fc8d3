import { AndroidNative, KestroNative, plugins } from './parts';

// A stand-in for the native shell, loaded with `?embed=android&shell=local`: it records, uploads and imports as the
// real one does, from the same page.
Object.assign(window, {
  KestroNative,
  AndroidNative,
  Capacitor: {
    isNativePlatform: () => true,
    getPlatform: () => 'android',
    convertFileSrc: (path: string) => path,
    Plugins: plugins,
  },
  // A native platform would otherwise send the API to the production origin.
  __KESTRO_API_BASE__: location.origin,
  __KESTRO_APP_VERSION: 'local-1',
});
