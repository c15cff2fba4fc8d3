import { loadItem, within } from '../../net';
import { audioRoute } from '../../shell';

/** The earpiece of the phone itself: some browsers name it "Headset earpiece". */
const EARPIECE = /earpiece|听筒/i;
const HEADSET = /airpod|headphone|headset|earbud|buds|耳机|蓝牙|w[hfi]-\d|soundcore|bose|beats|bluetooth/i;
const ANSWER_MS = 1500;

/** The shell sees more devices than the page does. */
export const knowsDevices = (): boolean =>
  window.__odAudioRouteBridge !== undefined || (loadItem('od_n1') !== '0' && audioRoute.has('setPlaybackRoute'));

/** The name of the connected headset, or an empty text. Never fails, and answers in time. */
export async function connectedHeadset(): Promise<string> {
  if (!knowsDevices() || !audioRoute.has('listAudioDevices')) return headsetOfPage();
  try {
    const { hasHeadset, outputs = [] } = (await within(ANSWER_MS, audioRoute.ask('listAudioDevices'))) ?? {};
    if (hasHeadset !== true) return '';
    return outputs.find(({ kind }) => kind === 'bluetooth' || kind === 'wired')?.name || '耳机';
  } catch {
    return headsetOfPage();
  }
}

/** Device names are empty until the user has allowed the microphone. */
async function headsetOfPage(): Promise<string> {
  try {
    const devices = await within(ANSWER_MS, navigator.mediaDevices.enumerateDevices());
    const found = devices.find(({ kind, label }) => kind.startsWith('audio') && HEADSET.test(label) && !EARPIECE.test(label));
    // Without the remark in brackets that the system adds.
    return found ? found.label.replace(/\s*\(.*\)\s*$/, '') || '耳机' : '';
  } catch {
    return '';
  }
}
