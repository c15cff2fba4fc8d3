import { html, render } from 'lit-html';
import { toast } from '../../core';
import { changeVocabulary } from '../../core/stored-vocabulary';
import { textsOf } from '../../net';

const SHOWN_MS = 12_000;

/** Offers to teach the recogniser words that a correction brought in. Blocks nothing and leaves by itself. */
export function offerWords(words: string[]): void {
  const snack = document.createElement('div');
  snack.className = 'kx-r8-snack';
  snack.dataset.kxOverlay = 'words';
  snack.role = 'status';
  const close = () => snack.remove();
  Object.assign(snack, { __kxClose: close });
  setTimeout(close, SHOWN_MS);
  const add = () => changeVocabulary((stored) => ({ ...stored, terms: [...new Set([...textsOf(stored.terms), ...words])] })).then(
    () => toast(`已加入专属词库 · ${words.length} 条`),
    () => toast('加入失败，可到「专属词库」手动添加'),
  ).finally(close);
  document.body.append(snack);
  // Filled once it is in the page: a screen reader announces what changes, not what arrives with its text.
  render(
    html`<p>将「${words.join('」「')}」加入专属词库，之后自动纠正？</p>
      <button type="button" class="button quiet" data-r8="ok" @click=${add}>加入</button>
      <button type="button" class="button quiet" data-r8="no" @click=${close}>忽略</button>`,
    snack,
  );
}
