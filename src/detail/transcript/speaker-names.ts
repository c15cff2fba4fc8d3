import { html, nothing } from 'lit-html';
import { $$, App, fmtPosition, openSheet, type Recording } from '../../core';
import { whenUserLeaves } from '../../net';
import { tellFailure } from '../failure-text';
import { saveMetadata } from '../save-metadata';
import { initialOf, MAX_NAME, sampleOf, speakersOf, toneOf } from '../says/speakers';

/** By recording, names that were typed when a stray tap closed the sheet. */
const unsaved = new Map<string, { [label: string]: string }>();

whenUserLeaves(() => unsaved.clear());

/** Names for the voices of one recording. Its sentences keep their labels. */
export function openSpeakerNames(record: Recording): void {
  const names = record.metadata?.speaker_names ?? {};
  const typed = { ...names, ...unsaved.get(record.id) };
  /** Only these are saved: the others may have been given elsewhere meanwhile. */
  const changed = () => Object.fromEntries(
    $$<HTMLInputElement>('[data-spk]', sheet.element)
      .map((input) => [input.dataset.spk!, input.value.trim()] as const)
      .filter(([label, name]) => name !== (names[label] ?? ''))
      .map(([label, name]) => [label, name.slice(0, MAX_NAME)]),
  );
  const close = () => {
    sheet.close();
    unsaved.delete(record.id);
  };
  const sheet = openSheet(
    { title: '编辑说话人', name: 'spkrename', onClose: () => unsaved.set(record.id, changed()) },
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
          <input class="field" data-spk=${label} .value=${typed[label] ?? ''} placeholder=${label} maxlength=${MAX_NAME} />
        </label>`;
      })}
      <div class="sheet-buttons">
        <button type="button" class="button" data-act="cancel" @click=${close}>取消</button>
        <button type="button" class="button primary" data-act="save" @click=${save}>保存</button>
      </div>`,
  );

  async function save(event: Event): Promise<void> {
    const button = event.currentTarget as HTMLButtonElement;
    const given = changed();
    button.disabled = true;
    button.textContent = '保存中…';
    try {
      await saveMetadata(record.id, ({ speaker_names }) => {
        const all = { ...speaker_names, ...given };
        return { speaker_names: Object.fromEntries(Object.entries(all).filter(([, name]) => name)) };
      });
    } catch {
      button.disabled = false;
      button.textContent = '保存';
      await tellFailure(record.id, '保存失败，请重试');
      return;
    }
    close();
    App._toast('说话人已更新');
  }
}
