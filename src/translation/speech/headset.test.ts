/*
 * Checks the name taken from the page's device labels: an earpiece is no headset even if its label
 * says so, and a remark in brackets is cut off.
 */
import { expect, test, vi } from 'vitest';
import { connectedHeadset } from './headset';

test.each([
  [['Default', 'Speakerphone', 'Headset earpiece'], ''],
  [['Default', 'Speakerphone', 'Headset earpiece', 'Bluetooth headset'], 'Bluetooth headset'],
  [['Speakerphone', 'Wired headset'], 'Wired headset'],
  [['AirPods Pro (2)'], 'AirPods Pro'],
])('of %j, the headset is "%s"', async (labels, headset) => {
  const devices = labels.map((label) => ({ kind: 'audioinput', label }) as MediaDeviceInfo);
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue(devices);
  expect(await connectedHeadset()).toBe(headset);
});
