/*
 * Draws the speakers of the active recording with their share of the talk time, followed by its
 * chapters, and lets a speaker be renamed in place. voicesOf supplies the speaker data, and
 * content shows a waiting text until it is known. Clicking a name sets the shared variable renamed
 * and redraws, so that voice puts an input where the button was. Leaving that input runs rename,
 * which sends the names and then renews the data.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { App, fmtPosition, iconInText, recordings, showError, type Recording, type Visit } from '../../core';
import { readWhole } from '../../core/service-data/read-whole';
import { keepDrawn } from '../../core/legacy/drawn';
import { API, listOf, read, send } from '../../net';
import { furtherData, renewFurtherData } from '../further-data';
import { blockHead } from '../summary/block-head';
import { chaptersCard } from '../summary/chapters';
import './insights.css';

// Talk time of each speaker, names for the speakers of this recording, and its chapters.

interface SpeakerStat {
  speaker: string;
  display?: string;
  seconds?: number;
  /** 0 to 1 */
  share?: number;
  segments?: number;
  sample?: string;
}

interface Speakers {
  speakers: SpeakerStat[];
  total_seconds?: number;
  speaker_names?: { [label: string]: string };
}

const LONGEST_NAME = 40;

/**
 * If the request fails, the earlier data stays, or an empty list when there is none, so the card
 * can still leave its waiting text.
 */
const voicesOf = furtherData<Speakers>(async ({ id }, before = { speakers: [] }) => {
  const found = await read<Partial<Speakers>>(API.recordSpeakers(id), { retries: 2 }).catch(() => before);
  return { ...found, speakers: listOf(found.speakers, { texts: ['speaker', 'display', 'sample'], numbers: ['seconds', 'share', 'segments'] }) };
});

export function enter(visit: Visit): void {
  /** The speaker that is being renamed. */
  let renamed: { of: string; label: string } | undefined;
  let isSaving = false;

  const rename = async (record: Recording, label: string, typed: string) => {
    const { id } = record;
    // Escape clears renamed before its redraw removes the input, so a blur caused by that removal
    // saves nothing. isSaving keeps a second blur from sending again while a request is under way.
    if (!renamed || isSaving) return;
    const name = typed.trim().slice(0, LONGEST_NAME);
    isSaving = true;
    try {
      const { speaker_names } = await readWhole<Speakers>(API.recordSpeakers(id), { speaker_names: voicesOf(record)?.speaker_names });
      // The request carries the whole map, so the names are read first and only this label is
      // replaced. An empty name, or one equal to the label, leaves the entry out: with {S1:
      // 'Host'}, clearing the field of S1 sends {}.
      const { [label]: _, ...names } = speaker_names ?? {};
      if (name && name !== label) names[label] = name;
      await send('PUT', API.recordSpeakers(id), { names });
      renamed = undefined;
      renewFurtherData();
      // The recording contains the names too.
      void recordings.refresh(id);
    } catch {
      showError('network', { detail: '说话人改名保存失败' });
    } finally {
      isSaving = false;
    }
  };

  const nameField = (record: Recording, label: string, value: string) => {
    const press = (event: KeyboardEvent) => {
      // While an input method is composing, Enter confirms characters and must not end the
      // renaming. Otherwise Enter only blurs the field, so saving has a single path through leave.
      if (event.isComposing) return;
      if (event.key === 'Enter') (event.target as HTMLElement).blur();
      if (event.key !== 'Escape') return;
      renamed = undefined;
      draw();
    };
    const leave = (event: Event) => void rename(record, label, (event.target as HTMLInputElement).value);
    return html`<input
      class="field kx-sp-nameinput"
      aria-label="说话人名称"
      maxlength=${LONGEST_NAME}
      .value=${value}
      @keydown=${press}
      @blur=${leave}
    />`;
  };

  const voice = (record: Recording, { speaker, display, seconds = 0, share = 0, segments = 0, sample }: SpeakerStat) => {
    // A share of 0.256 shows as 26%. The bar is at least 3% wide, so that a share of 0.004 still
    // leaves something to see.
    const percent = Math.round(share * 100);
    const edit = (event: Event) => {
      // The row is looked up before draw, because drawing replaces the clicked button and it then
      // has no parent. The list item stays, so the new input is found in it.
      const row = (event.currentTarget as HTMLElement).parentElement!;
      renamed = { of: record.id, label: speaker };
      draw();
      row.querySelector('input')!.select();
    };
    return html`<li>
      ${renamed?.of === record.id && renamed.label === speaker
        ? nameField(record, speaker, voicesOf(record)?.speaker_names?.[speaker] ?? speaker)
        : html`<button type="button" data-kx-spedit=${speaker} title="点击改名（仅本条录音）" @click=${edit}>
            ${display || speaker}${iconInText('edit')}
          </button>`}
      <small>${fmtPosition(Math.round(seconds))} · ${percent}% · ${segments} 段</small>
      <i style="width: ${Math.max(3, percent)}%"></i>
      ${sample ? html`<small class="sample">“${sample}”</small>` : nothing}
    </li>`;
  };

  const content = (record: Recording): TemplateResult => {
    const known = voicesOf(record);
    if (!known) return html`<p class="card">分析发言与章节中…</p>`;
    const { speakers, total_seconds = 0 } = known;
    const chapters = chaptersCard(record, true);
    if (speakers.length === 0 && chapters === nothing) return html`<p class="card">这条录音还没有可分析的发言段（多用于多人会议/对话）。</p>`;
    return html`${speakers.length
      ? html`<section class="card">
          ${blockHead('person', '发言概览', html`<span class="chip">${speakers.length} 人 · 共 ${fmtPosition(Math.round(total_seconds))}</span>`)}
          <small>声学聚类 · 仅按声音特征匿名区分发言人，不做声纹身份识别、不建立声纹库</small>
          <ul>${speakers.map((one) => voice(record, one))}</ul>
        </section>`
      : nothing}
    ${chapters}`;
  };

  const draw = keepDrawn(visit, () => (App.activeRecord ? content(App.activeRecord) : nothing), 'detail-changed', 'record-changed');
}
