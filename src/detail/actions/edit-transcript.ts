import { html } from 'lit-html';
import { $, hasMinutes, recordings, reprocess, stateOf, toast, type Recording } from '../../core';
import { here, isSame } from '../../core/places/place';
import { openSheet } from '../../core/ui/sheet';
import { withChangesElsewhere } from '../../core/text/ask-which-correction';
import { readWhole } from '../../core/service-data/read-whole';
import { regainFocus } from '../../core/ui/regain-focus';
import { API, send, userSignal } from '../../net';
import { failureText } from '../failure-text';
import { newWords } from '../content/new-words';
import { sentenceOffset } from '../content/sentence-offset';
import { segmentsOf } from '../content/turns';
import { readScrollPosition } from '../transcript/scroll-position';
import { offerWords } from './offer-words';
import { UnsavedCorrections } from './unsaved-corrections';

/** Storing hours of text takes long: it waits for a pause in typing. */
const KEEP_AFTER_MS = 1000;

/** The texts that are being saved, by recording. A second editor would start from an outdated text. */
const saving = new Map<string, string>();

/** A correction saved during transcription would be overwritten by the new transcript, or overwrite that. */
function refuseWhileTranscribing(record: Recording): boolean {
  const isTranscribing = stateOf(record) === 'transcribing';
  if (isTranscribing) toast('转写完成后才能修改');
  return isTranscribing;
}

function sentenceOnScreen(): number | undefined {
  const body = $('.kx-zdt-scr');
  return body ? readScrollPosition(body).sentence : undefined;
}

/** Scrolls the field to a character offset. The text before that offset is as high as a field that holds nothing else. */
function scrollTo(field: HTMLTextAreaElement, offset: number): void {
  const { value } = field;
  field.value = value.slice(0, offset);
  const { scrollHeight: before, clientHeight } = field;
  field.value = value;
  field.setSelectionRange(offset, offset);
  field.scrollTop = before > clientHeight ? before - clientHeight / 3 : 0;
}

/** Edits the transcript of a recording as plain text; saving it regenerates the minutes. */
export function editTranscript(record: Recording): void {
  if (refuseWhileTranscribing(record)) return;
  const { id, title, transcript = '' } = record;
  if (saving.has(id)) return toast('刚才的修改正在保存，请稍候');
  const place = here();
  const unsaved = new UnsavedCorrections(id);
  const start = unsaved.restore(transcript);
  /** The service's transcript that the text in the field is based on. */
  let before = start.corrects;
  /** The text of a save that got no answer: the service may have stored it. */
  let tried: string | undefined;
  const field = () => $<HTMLTextAreaElement>('#kx-tx-edit', sheet.element)!;
  let keepTimer = 0;
  const signedIn = userSignal();
  const keep = () => {
    clearTimeout(keepTimer);
    // The text was stored for its author when they signed out: stored again now, it would belong to the next user.
    if (!signedIn.aborted) unsaved.keep({ text: field().value, corrects: before });
  };
  const keepSoon = () => {
    clearTimeout(keepTimer);
    keepTimer = window.setTimeout(keep, KEEP_AFTER_MS);
  };
  const cancel = () => {
    // A text that is being saved can't be undone any more.
    field().value = saving.get(id) ?? before;
    sheet.close();
  };
  const sentence = sentenceOnScreen();
  const sheet = openSheet(
    { title: '编辑转写 · 改完会重新生成纪要', name: 'edit-transcript', onClose: keep },
    html`<p class="sheet-note">改完保存后会自动重新生成纪要：重新抽取决策 / 待办 / 人物 / 话题。</p>
      <textarea id="kx-tx-edit" class="field kx-edit-area" aria-label="编辑转写" .value=${start.text} @input=${keepSoon}></textarea>
      <div class="sheet-buttons">
        <button type="button" id="kx-tx-cancel" class="button" @click=${cancel}>取消</button>
        <button type="button" id="kx-tx-save" class="button primary" @click=${save}>保存</button>
      </div>`,
  );
  signedIn.addEventListener('abort', sheet.close, { signal: sheet.signal });
  const scrollToSentence = () => {
    if (sentence !== undefined) scrollTo(field(), sentenceOffset(segmentsOf(record).segments, sentence, field().value));
  };
  scrollToSentence();
  // A capturing listener runs before the one that copies stored entries to the disk.
  document.addEventListener('visibilitychange', keep, { capture: true, signal: sheet.signal });
  void startFromNewest().catch(() => undefined);

  /** Takes over a transcript that has changed since the recording was read: on another device, or by a save that got no answer. */
  async function startFromNewest(): Promise<void> {
    const now = await recordings.read(id);
    const { transcript: newest } = now;
    if (sheet.signal.aborted || stateOf(now) === 'transcribing' || newest === undefined) return;
    // A text that is being saved corrects the transcript shown before. As a correction of the newest one, it would undo that.
    const isInUse = field().value !== start.text || saving.has(id);
    if (isInUse || newest === before) return;
    ({ text: field().value, corrects: before } = unsaved.restore(newest));
    scrollToSentence();
  }

  /** Resolves to false when nothing was saved and the user goes on editing. */
  async function saveText(value: string): Promise<boolean> {
    saving.set(id, value);
    try {
      // Corrections made on another device since then must survive.
      const now = await readWhole<Recording>(API.record(id), { transcript: before });
      if (refuseWhileTranscribing(now)) return false;
      const { transcript: newest = '' } = now;
      const correction = { text: value, corrects: newest === tried ? newest : before };
      const transcript = await withChangesElsewhere(correction, newest, title || '录音');
      if (transcript === undefined) return false;
      tried = value;
      await send('PATCH', API.record(id), { transcript });
      // Even if the minutes can't be regenerated, the next correction is based on this text.
      recordings.amend(id, () => ({ transcript }));
      before = value;
      if (field().value === value) field().value = before = transcript;
      keep();
      return true;
    } finally {
      saving.delete(id);
    }
  }

  async function save(event: Event): Promise<void> {
    const button = event.currentTarget as HTMLButtonElement;
    const { value } = field();
    const replaced = before;
    button.disabled = true;
    try {
      if (!(await saveText(value))) return;
      toast('转写已保存 · 正在重新生成纪要…');
      // Shows the corrected sentences now: regenerating the minutes may take a minute, or fail.
      void recordings.refresh(id);
      if (!hasMinutes(await reprocess(id, 'minutes'))) throw new Error('no minutes');
    } catch {
      const failure = await failureText(id, '保存失败');
      const now = recordings.get(id);
      if (now && !refuseWhileTranscribing(now)) toast(failure);
      return;
    } finally {
      button.disabled = false;
      regainFocus(sheet.element);
    }
    toast('纪要已重新生成');
    // Text typed after the tap isn't saved yet and keeps the editor open.
    if (field().value === before) sheet.close();
    await recordings.refresh(id);
    const words = newWords(replaced, value);
    if (words.length && isSame(place, here())) offerWords(words);
  }
}
