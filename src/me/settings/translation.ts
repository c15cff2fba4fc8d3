/*
 * Shows the settings for conversations and live translation: voice, speed, the usual pair of
 * languages and how the direction switches. `talkConfig` is the shared state. Changes go through
 * `changeTalkConfig`, and the `paint` that follows reads the values again.
 */
import { html } from 'lit-html';
import { openPage } from '../../core/ui/page';
import { changeTalkConfig, languageOf, pickLanguage, pickVoice, talkConfig, voiceName } from '../../translation';
import { factRow, row } from '../rows';
import { segments } from '../../core/ui/segments';

const SWITCHING = [['auto', '半自动轮替'], ['ptt', '按住说话']] as const;

export function openTranslationSettings(): void {
  const page = openPage({ title: '翻译设置' });

  const chooseVoice = () => pickVoice(paint);
  // The second picker opens from the first one's callback, so the two questions come one after the
  // other. The user's own language is saved by then: leaving the second picker without a choice
  // changes only `langMe`.
  const choosePair = () =>
    pickLanguage({ title: '我说的语言', sub: '开始对话时的预选', current: talkConfig.langMe }, (langMe) => {
      changeTalkConfig({ langMe });
      paint();
      pickLanguage({ title: '对方说的语言', sub: '开始对话时的预选', current: talkConfig.langThem }, (langThem) => {
        changeTalkConfig({ langThem });
        paint();
      });
    });

  // The languages are looked up in here, not once per page, so that the row shows a newly chosen
  // pair. Without a stored `flipMode`, 'auto' is shown as selected.
  const paint = () => {
    const [mine, theirs] = [languageOf(talkConfig.langMe), languageOf(talkConfig.langThem)];
    page.update(html`
      <h3 class="rows-title">存档</h3>
      <div class="rows">${factRow({ id: 'archive', title: '对话与同传自动存档', note: '结束后存入翻译记录并生成纪要，长期保留' })}</div>
      <p class="rows-note">不需要的记录可直接删除</p>
      <h3 class="rows-title">播报</h3>
      <div class="rows">
        ${row({ id: 'voice', title: '译文音色', value: voiceName() }, chooseVoice)}
        ${row({ id: 'speed', title: '播报语速', value: `${talkConfig.speed}x` }, chooseVoice)}
      </div>
      <h3 class="rows-title">语言</h3>
      <div class="rows">
        ${row({ id: 'pair', title: '常用语言对', note: '开始对话时的预选', value: `${mine.short} ↔ ${theirs.short}` }, choosePair)}
        ${factRow({ id: 'flip', title: '方向切换方式', note: '半自动轮替：语句结束保持方向，按钮切换（自动判向研发中）' })}
        <div class="row">
          ${segments('方向切换方式', SWITCHING, talkConfig.flipMode ?? 'auto', (flipMode) => {
            changeTalkConfig({ flipMode });
            paint();
          })}
        </div>
      </div>
    `);
  };
  paint();
}
