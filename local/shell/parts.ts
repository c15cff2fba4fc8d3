/*
 * Puts the parts together into the bridges. Where parts share a member name, the later one wins;
 * `spoken` comes last, so that it converts the answers of the whole injected bridge.
 */
import type { AndroidBridge, InjectedBridge, NativePlugins } from '../../src/shell/types';
import { penBridge } from './card';
import { importer } from './importer';
import { recorder, runningText } from './recorder';
import { spoken } from './speak';
import { system, systemPlugins } from './system';

export const KestroNative: InjectedBridge = spoken({ isAndroid: true, ...system, ...recorder, ...importer, ...penBridge });
export const AndroidNative: AndroidBridge = {
  versionSync: () => 'local-1',
  versionCodeSync: () => 1,
  getCurrentLevel: runningText,
};
export const plugins: Partial<NativePlugins> = systemPlugins;
