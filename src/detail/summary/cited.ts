import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, type Recording } from '../../core';
import { sentencesOf } from '../content/minutes';
import { trace } from './trace';

const AMOUNTS = /(\d[\d.,:%/]*\s*[件元人天周月号日轮分]?)/;

/** Emphasises amounts, for a text that is skimmed. */
function withAmounts(text: string): (string | TemplateResult)[] {
  return text.split(AMOUNTS).map((piece, index) => (index % 2 ? html`<b>${piece}</b>` : piece));
}

/**
 * A summary with a button after each sentence that leads to its source in the recording. `shown` may be a translation:
 * its sentences lead to the sources of the corresponding original ones.
 */
export function cited(record: Recording, shown: string, marksAmounts = false): TemplateResult[] {
  const own = sentencesOf(record.summary ?? '');
  const sentences = sentencesOf(shown);
  return sentences.map(({ text, startsLine }, index) => {
    const source = own[Math.floor((index * own.length) / sentences.length)];
    const start = startsLine ? html`<span class="z-gap"></span>` : nothing;
    const set = marksAmounts ? withAmounts : (words: string) => words;
    if (!source?.traceable) return html`${start}${set(text)}`;
    const look = (event: Event) => trace(record, source.text.trim(), event.currentTarget as HTMLElement);
    // The button never wraps to a line of its own.
    const [, most, last] = /^(.*)(.)$/su.exec(text)!;
    const button = html`<button
      type="button"
      class="z-cite ${/[。！？]/.test(last!) ? 'close' : ''}"
      data-zdt="cite"
      data-ci=${index}
      title="查看原文"
      aria-label="查看原文"
      @click=${look}
    >${icon('source')}</button>`;
    return html`${start}${set(most!)}<span class="z-end">${last}${button}</span>`;
  });
}
