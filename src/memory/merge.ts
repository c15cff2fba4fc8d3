/*
 * Merges other names of a person into one name, and tells the rest of the app about it. The
 * sheet's form hands its text to the merge, which sends it and, on success, clears the draft,
 * closes the sheet and announces the change. On failure the form comes back with a message and the
 * typed text.
 */
import { html } from 'lit-html';
import { App, emit, recordings, toast } from '../core';
import { openSheet, type Sheet } from '../core/ui/sheet';
import { API, send } from '../net';
import { typed } from '../core/ui/typed';

/**
 * Accepts ASCII and full-width commas and drops empty pieces: "小林， 林工,," gives two names.
 */
const namesIn = (text: string) => text.split(/[,，]/).map((name) => name.trim()).filter(Boolean);

const FAILED = '合并失败，请重试';

/** Asks for other names of a person, and merges them. `done` runs after the merge. */
export function askAliases(name: string, done?: () => void): void {
  // The draft is stored per person, so names typed for one never appear in the form of another.
  const key = `aliases ${name}`;
  let failed = false;
  const merge = async (event: Event) => {
    event.preventDefault();
    // The name itself is no alias of its own. If nothing else remains, the sheet closes without a
    // request.
    const aliases = namesIn(typed.text(key)).filter((alias) => alias !== name);
    if (aliases.length === 0) return sheet.close();
    sheet.update(form(true));
    try {
      const { changed = 0 } = await send<{ changed?: number }>('POST', API.aggMerge, { canonical: name, aliases, field: 'people' });
      typed.forget(key);
      sheet.close();
      done?.();
      showMerged(name, aliases);
      toast(`改了 ${changed} 条记录`);
    } catch {
      failed = true;
      // When the sheet has gone during the request, its form can't show the failure, so a toast
      // does.
      if (sheet.signal.aborted) toast(FAILED);
      sheet.update(form(false));
    }
  };
  // While busy, the form is inert, which keeps the user from submitting it twice.
  const form = (busy: boolean) => html`<form class="sheet-form" ?inert=${busy} aria-busy=${busy} @submit=${merge}>
    <label>要合并到「${name}」的别名
      <input class="field" .value=${typed.text(key)} placeholder="逗号分隔，例如：小林，林工" enterkeyhint="done" @input=${typed.keep(key)} />
    </label>
    <div class="sheet-buttons">
      ${failed && !busy ? html`<p class="failure" role="alert">${FAILED}</p>` : ''}
      <button class="button primary">${busy ? '合并中…' : '合并'}</button>
    </div>
  </form>`;
  const sheet: Sheet = openSheet({ title: '合并别名', name: 'kx-merge' }, form(false));
  sheet.element.querySelector('input')?.focus();
}

/** Informs all screens that show people, and refreshes the recordings, which contain names too. */
export function showMerged(name: string, aliases: string[]): void {
  emit('people-merged', { name, aliases });
  void App.loadList({ silent: true }).catch(() => undefined);
  if (App.activeId) void recordings.refresh(App.activeId);
}
