/*
 * Shows the recording settings and lets the user change the heard language, the default template
 * and the direction of live translation. Template and direction live only in storage: a choice is
 * saved first, then `paint` reads it back, so the page keeps no copy that could become stale. The
 * vocabulary is a deeper screen, which closes this page and reopens it on return.
 */
import { html } from 'lit-html';
import { on, toast } from '../../core';
import { openChoiceSheet } from '../../core/ui/choice-sheet';
import { openPage } from '../../core/ui/page';
import { openTemplateSheet, templateName } from '../../detail';
import { loadItem, saveItem } from '../../net';
import { languageOf, talkLanguages } from '../../translation';
import { chooseHeardLanguage, heardLanguage } from '../heard-language';
import { refreshProfile } from '../profile';
import { row } from '../rows';
import { leaveFor } from './reopen';

const DEFAULT_TEMPLATE = 'od_tpl_default';
/** The direction of live translation, from or to Chinese. */
const LIVE_DIRECTION = 'od_rt_dir';

/**
 * An empty entry falls back to the default just like an absent one.
 */
const direction = () => loadItem(LIVE_DIRECTION) || 'zh:en';
/**
 * Each code is replaced by the short name of its language: 'zh:en' becomes the names of zh and en
 * with an arrow between them.
 */
const directionName = (of: string) => of.split(':').map((code) => languageOf(code).short).join(' → ');
const template = () => loadItem(DEFAULT_TEMPLATE) || 'meeting';

export function openRecordingSettings(): void {
  const page = openPage({ title: '录音设置' });

  const chooseTemplate = () =>
    openTemplateSheet({
      cur: template(),
      defaultOn: true,
      sub: '新录音默认使用的纪要分段结构',
      // Here the choice always sets the default template, regardless of the sheet's switch.
      onApply: (id) => {
        saveItem(DEFAULT_TEMPLATE, id);
        toast('已设为默认模板');
        paint();
      },
    });
  // Each language except Chinese yields two choices, so en gives 'zh:en' and 'en:zh'. These values
  // must keep the stored form, because the comparison with `direction()` marks the current one.
  const chooseDirection = () =>
    openChoiceSheet({
      icon: 'interpret',
      title: '录音中同传默认语向',
      sub: '仅作预选，每次录音仍需手动开启同传',
      items: talkLanguages
        .filter(({ v }) => v !== 'zh')
        .flatMap(({ v, nm }) => [{ v: `zh:${v}`, nm: `中 → ${nm}` }, { v: `${v}:zh`, nm: `${nm} → 中` }])
        .map((choice) => ({ ...choice, cell: true, on: choice.v === direction() })),
      onPick: (next) => {
        saveItem(LIVE_DIRECTION, next);
        paint();
      },
    });
  const showVocabulary = () => leaveFor('vocab', page, openRecordingSettings);

  const paint = () =>
    page.update(html`
      <div class="rows">
        ${row({ id: 'asr', title: '转写语言', note: '默认自动识别 · 可手动指定', value: heardLanguage() }, () => chooseHeardLanguage(paint))}
        ${row({ id: 'vocab', title: '专属词库', note: '通用词库默认启用 · 行业词包可选', value: '通用已启用' }, showVocabulary)}
        ${row({ id: 'tpl', title: '纪要默认模板', note: '新录音默认使用', value: templateName(template()) }, chooseTemplate)}
      </div>
      <h3 class="rows-title">高级</h3>
      <div class="rows">
        ${row({ id: 'rtdir', title: '录音中同传默认语向', note: '仅作预选，每次仍需手动开', value: directionName(direction()) }, chooseDirection)}
      </div>
    `);
  paint();
  // Subscribed before the refresh starts, so that a change it reports repaints the page.
  on('profile-changed', paint, page.signal);
  void refreshProfile();
}
