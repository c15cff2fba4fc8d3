import { loadItem, saveItem } from '../../net';
import { plugin } from '../../shell';

// Some phones cut quiet speech to exact zeros when the system cleans up the microphone's sound. There the microphone
// is asked for without that processing.
const FLAG = 'kx_raw_capture';

/** The user's or a detector's decision; without one, phones known for the fault inside a web view. */
export function wantsRawCapture(agent = navigator.userAgent): boolean {
  const flag = loadItem(FLAG);
  if (flag === '1' || flag === '0') return flag === '1';
  return /Build\/HUAWEI/i.test(agent) && /KestrixAndroid|; wv\)/.test(agent);
}

/** From the next microphone request on, in the whole app. */
export function rememberRawCapture(): void {
  saveItem(FLAG, '1');
  try {
    void plugin('KestroNative')?.setRawCapture?.({ value: '1' })?.catch(() => undefined);
  } catch {
    // the page's own flag is the one that counts
  }
}

export function microphoneConstraints(raw = wantsRawCapture()): MediaTrackConstraints {
  return { channelCount: 1, echoCancellation: !raw, noiseSuppression: !raw, autoGainControl: !raw };
}
