import { html, render } from 'lit-html';
import { announce, on, toast } from '../../core';
import { changeVocabulary } from '../../core/service-data/stored-vocabulary';
import { leaveAfter } from '../../core/ui/leave-after';
import { ignoreTaps } from '../../core/ui/steady-taps';
import { textsOf } from '../../net';

const SHOWN_MS = 12_000;

/** Offers to add corrected words to the user's vocabulary. The offer blocks nothing and disappears after a while. */
export function offerWords(words: string[]): void {
  const snack = document.createElement('div');
  snack.className = 'kx-r8-snack';
  snack.dataset.kxOverlay = 'words';
  const close = leaveAfter(SHOWN_MS, snack);
  Object.assign(snack, { __kxClose: close });
  // On another screen it would cover the tabs, or the keys of a conversation.
  const off = on('view-entered', ({ isOther }) => {
    if (!isOther) return;
    off();
    close();
  });
  const add = () => changeVocabulary((stored) => ({ ...stored, terms: [...new Set([...textsOf(stored.terms), ...words])] })).then(
    () => toast(`已加入专属词库 · ${words.length} 条`),
    () => toast('加入失败，可到「专属词库」手动添加'),
  ).finally(close);
  const question = `将「${words.join('」「')}」加入专属词库，之后自动纠正？`;
  document.body.append(snack);
  // It appears over the text: a tap that was meant for that goes there.
  ignoreTaps(snack);
  announce(question);
  render(
    html`<p>${question}</p>
      <button type="button" class="button quiet" data-r8="ok" @click=${add}>加入</button>
      <button type="button" class="button quiet" data-r8="no" @click=${close}>忽略</button>`,
    snack,
  );
}
