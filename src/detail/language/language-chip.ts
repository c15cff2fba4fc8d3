/*
 * Draws the chip that names the display language of the minutes or the transcript, and opens the
 * sheet to change it. Nothing is stored here: each drawing asks the neighbouring modules for the
 * language and for a running translation. A pick applies to the recording as a whole, whichever
 * side's chip was tapped.
 */
import { html, type TemplateResult } from 'lit-html';
import { icon, iconInText, type Recording } from '../../core';
import { openChoiceSheet } from '../../core/ui/choice-sheet';
import { languageItems } from '../../core/ui/language-items';
import { languageName, offeredLanguages } from '../../core/ui/languages';
import { chooseLanguage, isTranslated, languageOf, ownLanguage, spokenLanguage, type Side } from './languages';
import { forgetFailures, isTranslating } from './translations';

/** Shows the language in which minutes or transcript are displayed, and opens the choice. */
export function languageChip(record: Recording, side: Side): TemplateResult {
  const isForeign = isTranslated(record, side);
  const isBusy = isTranslating(record, side);
  const name = side === 'transcript' && !isForeign ? '原文' : languageName(languageOf(record, side));
  // `aria-disabled` keeps the button focusable but doesn't stop clicks, so the handler tests
  // `isBusy` itself.
  return html`<button
    type="button"
    class="chip kx-langsel ${isForeign ? 'on' : ''} ${isBusy ? 'busy' : ''}"
    aria-label=${isBusy ? '翻译中…' : `显示语言：${name}`}
    aria-disabled=${isBusy}
    @click=${() => isBusy || openLanguages(record, side)}
  >
    ${icon('globe')}${isBusy ? '翻译中…' : html`${name}${iconInText('expand')}`}
  </button>`;
}

function openLanguages(record: Recording, side: Side): void {
  // The language of the untranslated text heads the list, as the way back from a translation.
  const own = ownLanguage(record, side);
  const current = languageOf(record, side);
  openChoiceSheet({
    icon: 'globe',
    title: '显示语言',
    sub: '本条录音的查看语言 · 五个分段同步生效',
    note: '第一次切换会把转写、纪要、章节和导图整体翻译一次，之后即时切换；翻译失败时恢复原文。只对本条录音生效。',
    items: [
      { v: own, nm: languageName(own), sub: side === 'transcript' ? '原文' : '默认', on: own === current },
      ...languageItems(current, ({ zhName }) => zhName, own),
    ],
    onPick(code) {
      // Picking the language already shown ends here, before failures are forgotten or a choice is
      // made.
      if (code === current) return;
      forgetFailures(record);
      chooseLanguage(record, code);
    },
  });
}

/** Published for scripts outside the bundle. */
export const viewLanguage = {
  // Reports the transcript's language, although `set` takes no side and applies to the whole
  // recording.
  get: (record: Recording) => languageOf(record, 'transcript'),
  set: chooseLanguage,
  detect: spokenLanguage,
  POOL: offeredLanguages.map(({ code }) => ({ code, label: languageName(code) })),
};

declare global {
  interface Window {
    __kxViewLang: typeof viewLanguage;
  }
}

