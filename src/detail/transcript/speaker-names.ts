import { html, nothing } from 'lit-html';
import { $$, fmtPosition, on, toast, type Recording } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { typed } from '../../core/ui/typed';
import { regainFocus } from '../../core/ui/regain-focus';
import { tellFailure } from '../failure-text';
import { saveMetadata } from '../save-metadata';
import { initialOf, MAX_NAME, sampleOf, speakersOf, toneOf } from '../content/speakers';

interface Names {
  [label: string]: string;
}

/** The key of a typed name that isn't saved yet. Names from other windows have their own keys. */
const unsavedOf = (id: string, label = '') => `speaker ${id} ${label}`;

on('record-deleted', ({ id }) => typed.forgetAll(unsavedOf(id)));

/** The names that are being saved, by recording. A second sheet would start from outdated ones. */
const saving = new Map<string, Names>();

/** Names the speakers of one recording. Its sentences keep their labels. */
export function openSpeakerNames(record: Recording): void {
  const { id } = record;
  if (saving.has(id)) return toast('刚才的修改正在保存，请稍候');
  let saved: Names = record.metadata?.speaker_names ?? {};
  const fields = () => $$<HTMLInputElement>('[data-spk]', sheet.element);
  /** Only changed names are saved: the others may have been changed elsewhere. */
  const changed = () => Object.fromEntries(
    fields()
      .map((input) => [input.dataset.spk!, input.value.trim()] as const)
      .filter(([label, name]) => name !== (saved[label] ?? '')),
  );
  const keep = () => {
    const given = changed();
    for (const { dataset } of fields()) {
      const name = given[dataset.spk!];
      const place = unsavedOf(id, dataset.spk);
      if (name !== undefined) typed.set(place, name);
      else if (typed.has(place)) typed.forget(place);
    }
  };
  const cancel = () => {
    // Names that are being saved can't be undone any more.
    for (const field of fields()) field.value = { ...saved, ...saving.get(id) }[field.dataset.spk!] ?? '';
    sheet.close();
  };
  const sheet = openSheet(
    { title: '编辑说话人', name: 'spkrename', onClose: keep },
    html`<p class="sheet-note">改名仅作用于本条录音 · 原始分段不改写</p>
      ${speakersOf(record).map(({ label, seconds, share }, place) => {
        const sample = sampleOf(record.segments ?? [], label);
        return html`<label class="speaker-name">
          <span class="z-av ${toneOf(place)}" aria-hidden="true">${initialOf(label)}</span>
          <span class="who">
            <b>${label}</b>
            ${seconds ? html`<small>${share}% · ${fmtPosition(seconds)}</small>` : nothing}
            ${sample ? html`<small class="sample">“${sample}…”</small>` : nothing}
          </span>
          <input
            class="field"
            size="9"
            data-spk=${label}
            .value=${typed.text(unsavedOf(id, label), saved[label])}
            @input=${keep}
            placeholder=${label}
            maxlength=${MAX_NAME}
          />
        </label>`;
      })}
      <div class="sheet-buttons">
        <button type="button" class="button" data-act="cancel" @click=${cancel}>取消</button>
        <button type="button" class="button primary" data-act="save" @click=${save}>保存</button>
      </div>`,
  );

  async function save(event: Event): Promise<void> {
    const button = event.currentTarget as HTMLButtonElement;
    const given = changed();
    saving.set(id, given);
    button.disabled = true;
    button.textContent = '保存中…';
    try {
      await saveMetadata(id, ({ speaker_names }) => {
        const short = Object.entries(given).map(([label, name]) => [label, name.slice(0, MAX_NAME)] as const);
        const all = { ...speaker_names, ...Object.fromEntries(short) };
        return { speaker_names: Object.fromEntries(Object.entries(all).filter(([, name]) => name)) };
      });
      saved = { ...saved, ...given };
      toast('说话人已更新');
      // Names typed after the tap aren't saved yet and keep the sheet open.
      if (Object.keys(changed()).length === 0) sheet.close();
    } catch {
      void tellFailure(id, '保存失败，请重试');
    } finally {
      keep();
      saving.delete(id);
      button.disabled = false;
      button.textContent = '保存';
      regainFocus(sheet.element);
    }
  }
}
