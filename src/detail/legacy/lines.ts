/*
 * Shows the transcript of the active recording as lines that can be searched, reduced to marked
 * ones, played from and given another speaker. linesOf joins segments, speaker names, corrections
 * and marks into Line objects, and content builds the page from them at each drawing. The search
 * text, the current hit and the marked filter live in enter, outside the drawing, so handlers
 * change them and then call draw. A corrected speaker takes another way: correct saves it to the
 * metadata, and linesOf reads it from there.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { App, fmtLength, icon, iconInText, openRecord, toast, type Recording, type Visit } from '../../core';
import { openChoiceSheet } from '../../core/ui/choice-sheet';
import { keepDrawn } from '../../core/legacy/drawn';
import { told } from '../../core/ui/told';
import { playBar } from '../play-bar';
import { player } from '../player';
import { hasAudio } from '../content/minutes';
import { saveMetadata } from '../save-metadata';
import { secondOf, segmentsOf } from '../content/turns';
import { followPlayback } from '../transcript/follow';
import { colourOf } from './colours';
import './lines.css';

// The transcript line by line, with the marks set while recording. Each line's speaker can be corrected.

interface Line {
  /**
   * Position in the list of segments. It is also the key under which a corrected speaker is stored
   * and the data-i by which a hit is found on the page.
   */
  index: number;
  text: string;
  /** Empty if the speaker is unknown. */
  label: string;
  /**
   * The name given to the label, or the label itself if it has none.
   */
  name: string;
  second?: number;
  marks: number[];
}

/**
 * Marks may be plain values or objects with t or start_sec. Whatever doesn't become a finite
 * number is dropped, and the rest is sorted: [{ t: 12 }, '5', {}] gives [5, 12].
 */
function marksOf({ metadata }: Recording): number[] {
  return (metadata?.marks ?? [])
    .map((mark) => Number(typeof mark === 'object' ? (mark?.t ?? mark?.start_sec) : mark))
    .filter(Number.isFinite)
    .sort((one, other) => one - other);
}

function linesOf(record: Recording): Line[] {
  const { speaker_names: names = {}, segment_speaker_overrides: corrected = {} } = record.metadata ?? {};
  const { segments, areCaptions } = segmentsOf(record);
  const marks = marksOf(record);
  return segments.map((segment, index) => {
    // A correction made by hand wins over the speaker that the segment came with.
    const label = corrected[index] ?? segment.speaker ?? '';
    const from = segment.start_sec ?? 0;
    const next = segments[index + 1];
    // A line owns the marks from its own start up to, but not including, the start of the next
    // one, and the last line is open-ended. With starts at 0, 10 and 20, a mark at 10 belongs to
    // the second line and one at 35 to the third. Captions get no marks.
    const until = next ? (next.start_sec ?? 0) : Infinity;
    return {
      index,
      text: segment.text,
      label,
      name: names[label] || label,
      second: secondOf(segment),
      marks: areCaptions ? [] : marks.filter((mark) => mark >= from && mark < until),
    };
  });
}

export function enter(visit: Visit): void {
  let query = '';
  // Position among the found lines, not in the transcript. It returns to 0 whenever the query
  // changes.
  let at = 0;
  /** The recording that is reduced to its marked lines. */
  let onlyMarkedOf = '';
  const { view } = visit;

  const content = () => {
    const record = App.activeRecord;
    if (!record) return nothing;
    const lines = linesOf(record);
    // Name and text are searched as one string without regard to case, so a speaker's name finds
    // all lines of that speaker. An empty query finds nothing, which leaves the lines without
    // highlights.
    const found = query ? lines.filter(({ text, name }) => `${name} ${text}`.toLowerCase().includes(query.toLowerCase())) : [];
    const marks = marksOf(record);
    // Comparing ids instead of keeping a flag means that the filter doesn't carry over to another
    // recording.
    const onlyMarked = onlyMarkedOf === record.id;
    const canPlay = hasAudio(record);
    const hasSpeakers = lines.some(({ label }) => label.trim());
    // The handlers work on the lists of the drawing that created them, so a change of query or at
    // must be followed by draw.
    const go = (by: number) => {
      if (found.length === 0) return;
      // Adding the length keeps the sum from becoming negative, so the search wraps at both ends:
      // with 5 hits, one step back from 0 gives 4, and one step forward from 4 gives 0.
      at = (at + by + found.length) % found.length;
      draw();
      const { index, second } = found[at]!;
      view.querySelector(`[data-i="${index}"]`)!.scrollIntoView({ block: 'center' });
      // Moves the playback position without starting playback, unlike a click on the line.
      if (by && canPlay && second !== undefined) player.seek(record, second);
    };
    const type = (event: Event) => {
      query = (event.target as HTMLInputElement).value.trim();
      at = 0;
      draw();
    };
    const toggleMarked = () => {
      onlyMarkedOf = onlyMarked ? '' : record.id;
      draw();
    };
    const play = ({ second }: Line) => {
      if (!canPlay || second === undefined) return;
      player.seek(record, second);
      void player.play(record).catch(() => toast('暂时读不到这段音频，原音仍在'));
    };
    const line = (one: Line) => html`<p
      class="phone-line z-spk ${found[at] === one ? 'kx-tx-hit-cur' : found.includes(one) ? 'kx-tx-hit' : ''}"
      data-i=${one.index}
      ?hidden=${onlyMarked && one.marks.length === 0}
    >
      ${hasSpeakers
        ? html`<button
            type="button"
            class="chip who"
            style="border-color: ${colourOf(one.name || '?')}"
            @click=${() => correct(record, lines, one)}
          >
            ${one.name || '?'}
          </button>`
        : nothing}
      ${one.marks.length
        ? html`<span class="kx-mkflag" title="标记 ${one.marks.map(fmtLength).join('、')}">${iconInText('flag')}${one.marks.length}</span>`
        : nothing}
      <span class="said" @click=${() => play(one)}>${one.text}</span>
    </p>`;
    return html`<h2>${record.title ? `本次录音 · ${record.title}` : '本次录音'}</h2>
      ${canPlay ? html`${playBar(record)}<p class="kx-tx-hint">点任意一句可跳到对应录音位置（时间为 AI 估算）</p>` : nothing}
      <div class="kx-tx-search" role="search">
        <input class="field" type="search" placeholder="搜索转写…" aria-label="搜索转写" .value=${query} @input=${type} />
        <span>${told(query ? `${found.length ? at + 1 : 0}/${found.length}` : '')}</span>
        <button type="button" class="icon-button" aria-label="上一个" @click=${() => go(-1)}>${icon('up')}</button>
        <button type="button" class="icon-button" aria-label="下一个" @click=${() => go(1)}>${icon('down')}</button>
      </div>
      ${marks.length
        ? html`<p class="kx-markbar">
            <button type="button" class="chip ${onlyMarked ? 'accent' : ''}" aria-pressed=${onlyMarked} @click=${toggleMarked}>
              仅看标记 · ${marks.length}
            </button>
            ${marks.map(fmtLength).join(' · ')}
          </p>`
        : nothing}
      ${record.segments?.length && !hasSpeakers
        ? html`<p class="kx-tx-nodiar">
            ${record.metadata?.import_source_kind === 'pen' ? '录音卡片录制的内容' : '这条录音'}<b>暂不区分说话人</b>，转写按时间顺序排列。
          </p>`
        : nothing}
      <div class="kx-tx-lines">${lines.length ? lines.map(line) : html`<p class="z-empty">（暂无转写）</p>`}</div>
      ${actions(record, lines, hasSpeakers)}`;
  };
  const draw = keepDrawn(visit, () => {
    // The template is only returned here and not yet on the page. The microtask lets
    // followPlayback run after the current step, when it can find the new lines.
    queueMicrotask(() => followPlayback(view));
    return content();
  }, 'record-changed', 'playback-changed');
}

function actions(record: Recording, lines: Line[], hasSpeakers: boolean): TemplateResult {
  // Lines without a label count together as one person: the labels A, B, '' and '' give 3.
  const people = new Set(lines.map(({ label }) => label || '?')).size;
  const info = !record.segments?.length
    ? '未区分说话人'
    : `${lines.length} 段 · ${hasSpeakers ? `${people} 位说话人（说话人为 AI 推断，可手动校正）` : '暂不区分说话人'}`;
  // If no line is marked as current, nothing scrolls.
  const back = (event: Event) =>
    (event.currentTarget as Element).closest('.legacy')!.querySelector('[aria-current]')?.scrollIntoView({ block: 'center' });
  return html`<div class="kx-tx-actions">
    <button type="button" class="button" data-act="edit-tx" @click=${() => App._editTranscript(record)}>${icon('edit')}编辑转写</button>
    <button type="button" class="button kx-goto-summary" @click=${() => openRecord(record.id)}>查看纪要</button>
    ${player.isPlaying(record) ? html`<button type="button" class="button od-r4-back" @click=${back}>回到播放位置</button>` : nothing}
    <small class="kx-tx-info">${info}</small>
  </div>`;
}

/** Changes the speaker of a single sentence. */
function correct({ id, segments, metadata }: Recording, lines: Line[], { index, label: current }: Line): void {
  // Corrections are stored by segment position, so without segments there is nothing to attach
  // them to.
  if (!segments?.length) return;
  const names = metadata?.speaker_names ?? {};
  // Offers the labels in use and also those that only have a name. The set removes duplicates, and
  // the empty label of unknown speakers is left out.
  const labels = new Set([...lines.map(({ label }) => label), ...Object.keys(names)].filter(Boolean));
  openChoiceSheet<string | null>({
    title: '此句是谁说的',
    sub: '仅修正这一句的归属，不影响其他句',
    items: [...[...labels].map((label) => ({ v: label, nm: names[label] || label, on: label === current })), { v: null, nm: '＋ 新说话人…' }],
    onPick(picked) {
      // The item for a new speaker has the value null and asks for a name, which then serves as
      // the label itself. Cancelling the prompt or entering only spaces changes nothing.
      const label = picked ?? prompt('新说话人名称')?.trim();
      if (!label) return;
      const change = saveMetadata(id, (now) => ({ segment_speaker_overrides: { ...now.segment_speaker_overrides, [index]: label } }));
      void change.then(() => toast(`已修正为「${names[label] || label}」`), () => toast('保存失败，请重试'));
    },
  });
}
