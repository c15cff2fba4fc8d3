import { loadItem, saveItem } from '../../net';
import { plugin } from '../../shell';

// The noise suppression of some phones cuts quiet speech to exact zeros. These phones record the microphone raw, without the
// system's processing.
const FLAG = 'kx_raw_capture';

/** The stored decision of the user or of the detection; without one, true for phones that are known for the fault. */
export function wantsRawCapture(agent = navigator.userAgent): boolean {
  const flag = loadItem(FLAG);
  if (flag === '1' || flag === '0') return flag === '1';
  return /Build\/HUAWEI/i.test(agent) && /KestrixAndroid|; wv\)/.test(agent);
}

/** Records raw from the next opening of a microphone on, in the page and in the shell. */
export function rememberRawCapture(): void {
  saveItem(FLAG, '1');
  plugin('KestroNative').tell('setRawCapture', { value: '1' });
}

export function microphoneConstraints(raw = wantsRawCapture()): MediaTrackConstraints {
  return { channelCount: 1, echoCancellation: !raw, noiseSuppression: !raw, autoGainControl: !raw };
}
