import type { AndroidBridge, InjectedBridge, NativePlugins } from '../../src/shell/types';
import { importer } from './importer';
import { recorder } from './recorder';
import { system, systemPlugins } from './system';

export const KestroNative: InjectedBridge = { isAndroid: true, ...system, ...recorder, ...importer };
export const AndroidNative: AndroidBridge = {
  versionSync: () => 'local-1',
  versionCodeSync: () => 1,
  getCurrentLevel: () => JSON.stringify({ recording: false, durSec: 0 }),
};
export const plugins: Partial<NativePlugins> = systemPlugins;
