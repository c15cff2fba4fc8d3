import { html } from 'lit-html';
import { $, hasMinutes, recordings, reprocess, stateOf, toast, type Recording } from '../../core';
import { openSheet, type Sheet } from '../../core/ui/sheet';
import { withChangesElsewhere } from '../../core/text/ask-which-correction';
import { readWhole } from '../../core/service-data/read-whole';
import { regainFocus } from '../../core/ui/regain-focus';
import { API, send, userSignal, whenUserLeaves } from '../../net';
import { tellFailure } from '../failure-text';
import { newWords } from '../content/new-words';
import { sentenceOffset } from '../content/sentence-offset';
import { segmentsOf } from '../content/turns';
import { readScrollPosition } from '../transcript/scroll-position';
import { offerWords } from './offer-words';
import { UnsavedCorrections } from './unsaved-corrections';

/** Hours of words are stored in a pause of writing, not at each letter. */
const KEEP_AFTER_MS = 1000;

/** Recordings whose corrected words are on their way: a second editor would begin with neither the old nor the new ones. */
const saving = new Set<string>();

let editor: Sheet | undefined;

whenUserLeaves(() => editor?.close());

/** Saved now, a correction would be lost to the words that are on their way, or stand in their place. */
function isBeingHeard(record: Recording): boolean {
  const isOnItsWay = stateOf(record) === 'transcribing';
  if (isOnItsWay) toast('转写完成后才能修改');
  return isOnItsWay;
}

function sentenceOnScreen(): number | undefined {
  const body = $('.kx-zdt-scr');
  return body ? readScrollPosition(body).sentence : undefined;
}

/** Hours of words stand in one field: what belongs before a place is as high as the field would be without the rest. */
function scrollTo(field: HTMLTextAreaElement, place: number): void {
  const { value, clientHeight } = field;
  field.value = value.slice(0, place);
  const before = field.scrollHeight;
  field.value = value;
  field.setSelectionRange(place, place);
  field.scrollTop = before > clientHeight ? before - clientHeight / 3 : 0;
}

/** Corrects the words of a recording as plain text; its minutes are then made again from them. */
export function editTranscript(record: Recording): void {
  if (isBeingHeard(record)) return;
  const { id, transcript = '' } = record;
  if (saving.has(id)) return toast('刚才的修改正在保存，请稍候');
  const unsaved = new UnsavedCorrections(id);
  const start = unsaved.takeUp(transcript);
  /** What the field corrects: the service's words as far as this editor knows them. */
  let before = start.corrects;
  /** The words that are being saved: it is too late to take them back. */
  let sent: string | undefined;
  /** Words whose saving had no answer: the service may have them. */
  let tried: string | undefined;
  const field = () => $<HTMLTextAreaElement>('#kx-tx-edit', sheet.element)!;
  let keeping = 0;
  const writer = userSignal();
  const keep = () => {
    clearTimeout(keeping);
    // What they have written waits for them elsewhere by now; here the next user would have it.
    if (!writer.aborted) unsaved.keep({ text: field().value, corrects: before });
  };
  const write = () => {
    clearTimeout(keeping);
    keeping = window.setTimeout(keep, KEEP_AFTER_MS);
  };
  const cancel = () => {
    field().value = sent ?? before;
    sheet.close();
  };
  const sheet = openSheet(
    { title: '编辑转写 · 改完会重新生成纪要', name: 'edit-transcript', onClose: keep },
    html`<p class="sheet-note">改完保存后会自动重新生成纪要：重新抽取决策 / 待办 / 人物 / 话题。</p>
      <textarea id="kx-tx-edit" class="field kx-edit-area" aria-label="编辑转写" .value=${start.text} @input=${write}></textarea>
      <div class="sheet-buttons">
        <button type="button" id="kx-tx-cancel" class="button" @click=${cancel}>取消</button>
        <button type="button" id="kx-tx-save" class="button primary" @click=${save}>保存</button>
      </div>`,
  );
  editor = sheet;
  const read = sentenceOnScreen();
  const showPlace = () => read !== undefined && scrollTo(field(), sentenceOffset(segmentsOf(record).segments, read, field().value));
  showPlace();
  // Capturing, it comes before all that is written is copied to the disk.
  document.addEventListener('visibilitychange', keep, { capture: true, signal: sheet.signal });
  void startFromNewest().catch(() => undefined);

  /** The words may have been corrected on another device since the recording was opened. */
  async function startFromNewest(): Promise<void> {
    const now = await recordings.read(id);
    const { transcript: newest } = now;
    if (sheet.signal.aborted || stateOf(now) === 'transcribing' || newest === undefined || newest === before || field().value !== before) return;
    ({ text: field().value, corrects: before } = unsaved.takeUp(newest));
    showPlace();
  }

  /** False when the user would rather go on writing. */
  async function saveWords(value: string): Promise<boolean> {
    saving.add(id);
    sent = value;
    try {
      // What another device has corrected meanwhile must not be undone by this one.
      const now = await readWhole<Recording>(API.record(id), { transcript: before });
      if (isBeingHeard(now)) return false;
      const { transcript: newest = '' } = now;
      const transcript = await withChangesElsewhere({ text: value, corrects: newest === tried ? newest : before }, newest);
      if (transcript === undefined) return false;
      tried = value;
      await send('PATCH', API.record(id), { transcript });
      // Whatever becomes of the minutes, the next correction starts from these words.
      recordings.amend(id, () => ({ transcript }));
      before = value;
      if (field().value === value) field().value = before = transcript;
      keep();
      return true;
    } finally {
      saving.delete(id);
      sent = undefined;
    }
  }

  async function save(event: Event): Promise<void> {
    const button = event.currentTarget as HTMLButtonElement;
    const { value } = field();
    const replaced = before;
    button.disabled = true;
    try {
      if (!(await saveWords(value))) return;
      toast('转写已保存 · 正在重新生成纪要…');
      if (!hasMinutes(await reprocess(id, 'minutes'))) throw new Error('no minutes');
    } catch {
      await tellFailure(id, '保存失败');
      return;
    } finally {
      button.disabled = false;
      regainFocus(sheet.element);
    }
    toast('纪要已重新生成');
    // What was written after the tap isn't saved yet, and keeps the editor open.
    if (field().value === before) sheet.close();
    await recordings.refresh(id);
    const words = newWords(replaced, value);
    if (words.length) offerWords(words);
  }
}
