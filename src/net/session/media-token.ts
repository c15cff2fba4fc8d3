import { isKestroApi } from '../api-base';
import { API_PREFIX } from '../settings';
import { KestroAuth } from './auth';

const RECORDING_AUDIO = new RegExp(`${API_PREFIX}(agent/audio/|records/[^/]+/audio)`);
const ACCESS = /([?&]access=)[^&]*/;

/**
 * Audio addresses carry an access token, which may expire. On an error of an element in the document, the address gets a
 * new token, once per element, and playback goes on where it stopped. Only addresses of our own service get one.
 */
async function healAudioToken(event: Event): Promise<void> {
  const audio = event.target;
  if (!(audio instanceof HTMLAudioElement) || audio.dataset.kxTokenRetried === '1') return;
  const address = audio.currentSrc || audio.getAttribute('src') || '';
  if (!isKestroApi(address) || !RECORDING_AUDIO.test(address) || !ACCESS.test(address)) return;
  audio.dataset.kxTokenRetried = '1';

  const { currentTime, paused, ended } = audio;
  const token = await KestroAuth.freshAccess().catch(() => '');
  const renewed = address.replace(ACCESS, (_, start: string) => start + encodeURIComponent(token));
  if (!token || renewed === address) return;
  audio.addEventListener('loadedmetadata', () => {
    if (currentTime > 0) audio.currentTime = currentTime;
    if (!paused && !ended) audio.play().catch(() => undefined);
  }, { once: true });
  audio.src = renewed;
  audio.load();
}

export function installMediaTokens(): void {
  // Media errors don't bubble: the document sees them only in the capture phase.
  document.addEventListener('error', (event) => void healAudioToken(event), true);
}
