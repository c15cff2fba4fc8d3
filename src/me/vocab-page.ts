/*
 * Draws the page on which users switch industry packs and edit their own terms. Drawing starts
 * from the shared vocabulary copy: edits go to its change method, the copy emits
 * 'vocabulary-changed', and the listener repaints the page from what the copy then shows. Nothing
 * is edited in the page itself, so changes still waiting to be sent appear like stored ones.
 * Loading runs on entry and on each return, and painting stops once the visit's signal is aborted.
 */
import { html, nothing, render } from 'lit-html';
import { $, beginningOf, icon, kxConfirmDialog, on, type Visit } from '../core';
import { onReturn } from '../core/moments/on-return';
import { inPieces } from '../core/lists/in-pieces';
import { awaited, unread } from '../core/ui/state';
import { told } from '../core/ui/told';
import { textsOf } from '../net';
import { factRow, switchRow } from './rows';
import './vocab-page.css';
import { MAX_TERM, ownVocabulary, type Pack, type Vocabulary } from './vocabulary';

const SAMPLES = 5;
const FIRST_TERMS = 100;

export async function enter({ view, signal }: Visit): Promise<void> {
  const vocabulary = ownVocabulary();
  let failed = false;
  const paint = () => {
    if (signal.aborted) return;
    // A copy that has data is drawn even after a failed load. The error with its retry appears
    // only if there has been no reply at all, otherwise the waiting state.
    const { shown } = vocabulary;
    render(shown ? content(shown) : failed ? unread(load, '词库没有加载出来', '请检查网络后再试。') : awaited(), view);
  };

  const load = async () => {
    failed = false;
    paint();
    // The catch makes this function resolve either way, so the paint below also runs after a
    // failure, when the copy emits no event.
    await vocabulary.load().catch(() => (failed = true));
    paint();
  };
  on(
    'vocabulary-changed',
    ({ refused }) => {
      paint();
      // The rejected word returns to the field, unless the user is typing the next one.
      if (refused?.list === 'terms' && refused.on) $<HTMLInputElement>('#kx-vt-input', view)!.value ||= refused.value;
    },
    signal,
  );

  const add = (event: Event) => {
    event.preventDefault();
    const field = $<HTMLInputElement>('#kx-vt-input', view)!;
    // Trimmed twice, because cutting a long entry can leave a space at its new end.
    const term = beginningOf(field.value.trim(), MAX_TERM).trim();
    field.value = '';
    // After a tap on the button, the keyboard would close before the next word.
    field.focus();
    // The form exists only when there is something shown, hence the assertion. Waiting changes are
    // part of it, so a word added a moment ago also counts as a duplicate.
    if (term && !vocabulary.shown!.terms.includes(term)) vocabulary.change({ list: 'terms', value: term, on: true });
  };
  const remove = (term: string) =>
    kxConfirmDialog({
      title: '删除术语？',
      body: `「${term}」将从你的专属词库移除，整理纪要时不再据此纠正。`,
      okLabel: '删除',
      danger: true,
      onOk: () => vocabulary.change({ list: 'terms', value: term, on: false }),
    });

  // In here, `on` is the switch's state and hides the imported event helper. An empty emoji or
  // name falls back, but a total of 0 is kept: total 0 with count 5 reads 0.
  const packRow = ({ id, name, emoji, total, count, sample }: Pack, on: boolean) =>
    switchRow(
      {
        id,
        title: `${emoji || '📦'} ${name || id} · ${total ?? count ?? 0} 词`,
        note: `${textsOf(sample).slice(0, SAMPLES).join(' · ')}…`,
      },
      on,
      () => vocabulary.change({ list: 'packs', value: id, on: !on }),
    );

  // `packs` holds the enabled ids, `vocabulary.packs` the packs on offer. If the offer couldn't be
  // read, the pack section is left out while the last line still counts the enabled ids.
  const content = ({ packs, terms }: Vocabulary) => html`<div id="kx-vocab-body">
    <p class="rows-note">通用专名词库对所有用户默认生效；你还可以启用行业词包或添加自己的术语，用于纠正常见同音错字。</p>
    <h2 class="rows-title">默认词库</h2>
    <div class="rows">
      ${factRow(
        { id: 'base', title: `🌐 通用专名 · ${vocabulary.baseCount} 词`, note: 'AI、互联网、科技与职场高频易听错专名' },
        html`<span class="chip accent">默认启用</span>`,
      )}
    </div>
    ${vocabulary.packs.length
      ? html`<h2 class="rows-title">行业词库包</h2>
          <div class="rows">${vocabulary.packs.map((pack) => packRow(pack, packs.includes(pack.id)))}</div>`
      : nothing}
    <h2 class="rows-title">我的术语（人名 / 公司 / 专有名词）</h2>
    <form class="vocab-add" @submit=${add}>
      <input
        id="kx-vt-input"
        class="field"
        maxlength=${MAX_TERM}
        placeholder="输入一个术语，回车添加"
        aria-label="新术语"
        autocomplete="off"
        enterkeyhint="done"
      />
      <button class="button primary">添加</button>
    </form>
    ${terms.length
      ? html`<ul class="vocab-terms">
        ${inPieces(
          terms.map(
            (term) =>
              html`<li>
                ${term}
                <button type="button" class="icon-button" aria-label="删除 ${term}" @click=${() => remove(term)}>${icon('close')}</button>
              </li>`,
          ),
          FIRST_TERMS,
        )}
        </ul>`
      : html`<p class="rows-note">还没有自建术语。把常被听错的人名/公司名/行话加进来。</p>`}
    <p class="rows-note">通用专名 ${vocabulary.baseCount} 词默认生效 · 已启用 ${packs.length} 个行业包 · ${terms.length} 个自建术语</p>
    ${vocabulary.isStored ? nothing : html`<p class="rows-note">${told('正在保存，断网时会在联网后继续')}</p>`}
  </div>`;

  onReturn(load, signal);
  await load();
}
