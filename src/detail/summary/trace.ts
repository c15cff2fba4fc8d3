/*
 * Finds the transcript passage behind a tapped sentence of the summary and shows it in a card.
 * `trace` puts a single shared `shownTrace` on screen as 'looking', asks the service and fills in
 * the answer; `traceCard` draws it only for the recording and summary it was made for. Each tap
 * creates a new object, and its identity tells a current answer from an outdated one.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { $, fmtPosition, iconInText, type Recording, type TranscriptSegment } from '../../core';
import { noteOpening } from '../../core/ui/double-tap';
import { told } from '../../core/ui/told';
import { API, send } from '../../net';
import { foundNothing } from '../../net/found-nothing';
import { player } from '../player';
import { hasAudio } from '../content/minutes';
import { repaint } from '../shown';
import { isInSight } from '../transcript/follow';
import { showMoment } from '../transcript/moments';

// Shows the source of a summary's sentence in the transcript. One card at a time, below the overview.

interface Trace {
  recordId: string;
  /** The summary that contains the sentence. The card disappears when that changes. */
  summary?: string;
  /**
   * 'found' always comes with a segment. 'unknown' is an answer without one, while 'failed' means
   * that the request itself failed.
   */
  state: 'looking' | 'found' | 'unknown' | 'failed';
  segment?: TranscriptSegment;
}

let shownTrace: Trace | undefined;
/** The tapped button, which gets the focus back. */
let origin: HTMLElement | undefined;

/**
 * The card appears before the request is sent, so the tap has a visible effect even if the service
 * is slow.
 */
export async function trace({ id: recordId, summary }: Recording, quote: string, mark: HTMLElement): Promise<void> {
  origin = mark;
  const own: Trace = { recordId, summary, state: 'looking' };
  shownTrace = own;
  appear();
  const show = (found: Partial<Trace>) => {
    // Another sentence was tapped meanwhile, or the card closed.
    if (shownTrace !== own) return;
    // Changed in place, so that `shownTrace` remains the same object as `own`.
    Object.assign(own, found);
    // Its place is checked before the repaint, while the card still has its old size. If it was in
    // sight, it is scrolled to again, because the passage can make it taller.
    const card = $('.z-tracecard');
    // A reader who has scrolled on stays there.
    if (card && isInSight(card, $('.kx-zdt-scr')!)) appear();
    else repaint();
  };
  try {
    const asked = send<{ found?: boolean; segment?: TranscriptSegment }>('POST', API.recordTrace(recordId), { quote });
    const reply = await asked.catch(foundNothing);
    show(reply.found === true && reply.segment ? { state: 'found', segment: reply.segment } : { state: 'unknown' });
  } catch {
    show({ state: 'failed' });
  }
}

function appear(): void {
  // The card may not exist until this repaint, so it is looked up only afterwards.
  repaint();
  $('.z-tracecard')?.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
}

function close(): void {
  shownTrace = undefined;
  // The todos below move up under the finger.
  noteOpening();
  // The repaint removes the card with the button that was just pressed, so the focus is moved
  // after it. Focusing without scrolling leaves the movement to the smooth scroll that follows.
  repaint();
  origin?.focus({ preventScroll: true });
  origin?.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
}

const TEXTS = {
  looking: '溯源 · 定位原文中…',
  unknown: '溯源 · 未能定位到明确的原文段',
  failed: '溯源 · 定位失败，请重试',
};

export function traceCard(record: Recording): TemplateResult | typeof nothing {
  // This also covers the case of no trace, since an undefined id differs from the record's.
  if (shownTrace?.recordId !== record.id || shownTrace.summary !== record.summary) return nothing;
  const { state, segment = { text: '' } } = shownTrace;
  // A missing or unreadable start gives NaN and thus 0, the beginning of the recording.
  const second = Number(segment.start_sec) || 0;
  // Seeks before playing, so that playback starts at the passage.
  const play = () => {
    player.seek(record, second);
    player.play(record).catch(() => undefined);
  };
  const isFound = state === 'found';
  return html`<section class="card kx-zdt-c z-tracecard">
    <p class="z-tracehd">
      ${told(isFound ? `溯源 · 原文（${[fmtPosition(second), segment.speaker].filter(Boolean).join(' · ')}）` : TEXTS[state])}
    </p>
    ${isFound
      ? html`<p class="z-para">「${told(segment.text)}」</p>${segment.trans ? html`<p class="z-trans">${segment.trans}</p>` : nothing}`
      : nothing}
    <div class="z-links">
      ${isFound && hasAudio(record)
        ? html`<button type="button" data-zdt="traceplay" data-t0=${second} @click=${play}>${iconInText('play')} 播放片段</button>`
        : nothing}
      ${isFound ? html`<button type="button" data-zdt="tracesrc" @click=${() => showMoment(record, second)}>查看原文</button>` : nothing}
      ${state === 'looking' ? nothing : html`<button type="button" data-zdt="traceclose" @click=${close}>收起</button>`}
    </div>
  </section>`;
}
