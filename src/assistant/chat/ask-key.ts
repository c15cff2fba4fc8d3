/*
 * Builds the chat's hold-to-speak control around a VoiceKey that reads the field's text and writes
 * back what was said. On creation it takes up the shared hint wish, clears it, and schedules the
 * hint to come and go, calling `changed` so that the owner redraws.
 */
import { voiceButton, VoiceKey } from '../../translation';
import { hint } from './ask-aloud';

const HINT_AFTER_MS = 450;
const HINT_MS = 2400;

export type AskKey = ReturnType<typeof askKey>;

/** The microphone button of the chat. While it is held, spoken text is written into the field, to be sent by hand. */
export function askKey(field: () => HTMLTextAreaElement, changed: () => void, signal: AbortSignal) {
  const onText = (text: string) => {
    const input = field();
    input.value = text;
    // A value set by script fires no event, so what listens for typing learns of the spoken text
    // through this.
    input.dispatchEvent(new Event('input'));
    input.scrollTop = input.scrollHeight;
  };
  const onRelease = () => field().focus();
  const voice = new VoiceKey({ written: () => field().value, onText, onRelease, changed }, signal, { sampleRate: 16_000 });
  let isHinting = false;
  if (hint.isWanted) {
    hint.isWanted = false;
    const show = (now: boolean, ms: number) => setTimeout(() => {
      isHinting = now;
      changed();
    }, ms);
    // Both delays count from creation: the hint is there from 450 ms until 2850 ms.
    const timers = [show(true, HINT_AFTER_MS), show(false, HINT_AFTER_MS + HINT_MS)];
    signal.addEventListener('abort', () => timers.forEach(clearTimeout));
  }
  const button = () =>
    voiceButton(voice, { id: 'od-askmic', className: `icon-button od-askmic ${isHinting ? 'hint' : ''}`, label: '按住说话' });
  return { voice, button };
}
