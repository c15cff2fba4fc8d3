/*
 * Lists the learned and typed preferences, with filters and with actions to add, edit, mute and
 * delete them. Each visit has its own list and request state, while the filters and the reload
 * function belong to the module, so a change that ends late refreshes the page that is open now.
 * Changes share one path: mark the card as busy, wait for the service, release it, then read the
 * list again. Typed text lives outside the visit, so an unfinished edit reappears after leaving
 * the page.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { $, icon, kxConfirmDialog, latest, on, toast, type Visit } from '../core';
import '../core/ui/chip-line.css';
import '../core/ui/desk.css';
import { onReturn } from '../core/moments/on-return';
import { inPieces } from '../core/lists/in-pieces';
import { takeWish } from '../core/places/take-wish';
import { steadyTaps } from '../core/ui/steady-taps';
import { keepingRowFocus } from '../core/ui/keeping-row-focus';
import { longList } from '../core/lists/long-list';
import { refreshProfile } from '../me';
import { API, identified, read, send } from '../net';
import { erase } from '../net/erase';
import { generalSettings } from './general-settings';
import { openPreferenceEditor, PREFERENCE_KINDS } from './preference-editor';
import './preferences.css';
import { typed } from '../core/ui/typed';
import { awaited, unread } from '../core/ui/state';

/** A preference of the user, either learned from their decisions or typed by them. */
interface Preference {
  id: string;
  kind?: string;
  source?: string;
  /**
   * Multiplied by ten and rounded for the card: 0.34 gives ×3, while 0.02 rounds to 0 and is
   * raised to ×1.
   */
  confidence?: number;
  target?: { id_or_text?: string };
  muted?: boolean;
  statement?: string;
  rationale?: string;
}

/**
 * A source that isn't listed here is shown by its raw value.
 */
const SOURCES: { [source: string]: string } = {
  conflict_resolution: '同名合并确认学到',
  initiative_dismissed: '智能跟进被忽略学到',
  critic_edit: '评审编辑学到',
  reflection_answer: '反思对话学到',
  manual: '手动添加',
};

/** The number of confirmations of a preference. */
const weightOf = (confidence = 1): number => Math.round(confidence * 10) || 1;

/** The chosen filters, kept until the page is closed. */
let kind = 'all';
/**
 * Sent with the request and also applied to the cards, so a preference muted here can vanish
 * before the reload.
 */
let withMuted = false;

/** Reloads the newest visit. A change may end after the visit in which it was made. */
let reload = async () => {};

/** Lists the preferences with a new one, which may be of another kind than those on the screen. */
function showAdded(added: string): void {
  // Under another filter the new card would be missing from the list, so the filter is widened to
  // show it.
  if (kind !== added) kind = 'all';
  void reload();
}

/**
 * One draft per preference; saving, cancelling and drawing must use the same key.
 */
const editKey = ({ id }: Preference) => `preference ${id}`;

type State = 'loading' | 'loaded' | 'failed';

/**
 * The number of cards for the first piece of the list.
 */
const FIRST_CARDS = 8;

/**
 * Sets up one visit: its state, the closures that paint and change it, and at the end the events
 * that load it again.
 */
export function enter(visit: Visit): void {
  const { view, signal } = visit;
  const returnToPlace = longList(visit);
  // A kind requested by the way the page was opened wins over the one chosen earlier.
  kind = takeWish(visit) ?? kind;
  // Lets a reply find out whether a later request has started since.
  const newest = latest();
  let state: State = 'loading';
  let all: Preference[] = [];
  const shown = () => all.filter(({ muted }) => withMuted || !muted);
  // Created with the first list that isn't empty, then used for the later ones of this visit.
  let keepSteady: ReturnType<typeof steadyTaps> | undefined;
  /** Preferences that are being edited. Edits continue after a reload of the page. */
  const editing = new Set<string>();
  // Ids with a request under way. Their buttons ignore clicks, so a preference can't be changed
  // twice at once.
  const working = new Set<string>();

  const paint = () => {
    if (signal.aborted) return;
    keepingRowFocus(view, 'article', () =>
      render(
        html`<div class="pref-head">
          <span id="kx-pref-count">${shown().length ? `共 ${shown().length} 条` : nothing}</span>
          <button type="button" id="kx-pref-add" @click=${() => openPreferenceEditor(showAdded)}>+ 手动添加</button>
        </div>
        <div class="chip-line" role="group" aria-label="类型">
          ${[['all', '全部'], ...PREFERENCE_KINDS].map(([value, name]) => html`<button
            type="button"
            class="chip ${value === kind ? 'accent' : ''}"
            data-pref-kind=${value}
            aria-pressed=${value === kind}
            @click=${() => ((kind = value!), change())}
          >
            ${name}
          </button>`)}
        </div>
        <label class="pref-muted">
          <input type="checkbox" id="kx-pref-show-muted" .checked=${withMuted} @change=${() => ((withMuted = !withMuted), change())} />显示已静音
        </label>
        <div id="kx-pref-list">${list()}</div>
        ${generalSettings(paint)}`,
        view,
      ),
    );
    // Runs after the render, because it needs the list element with its new cards.
    const listed = shown().map(({ id }) => id).join();
    if (listed) (keepSteady ??= steadyTaps(listed))($('#kx-pref-list', view)!, listed);
  };

  /** Reloads after a change of the filters, which makes the displayed list wrong. */
  const change = () => {
    // Emptied before loading, so the screen shows the loading state and no cards that belong to
    // the old filter.
    all = [];
    void load();
  };

  const load = async () => {
    if (signal.aborted) return;
    const isNewest = newest.begin();
    state = 'loading';
    paint();
    const reply = await read<{ preferences?: Preference[] }>(API.prefList(kind, withMuted), { signal }).catch(() => undefined);
    // Two quick filter changes start two requests. The first reply is dropped even if it arrives
    // last; otherwise it would put the wrong kind on the screen.
    if (!isNewest()) return;
    state = reply ? 'loaded' : 'failed';
    // After a failed reload the earlier cards remain, and a change already applied to them isn't
    // lost.
    if (reply) all = identified(reply.preferences, { texts: ['statement'], numbers: ['confidence'] });
    paint();
    // Only after the cards are painted is there a place to return to.
    if (reply) returnToPlace();
  };

  const list = (): TemplateResult => {
    // Cards take priority over the state, so a reload doesn't replace them with a loading sign,
    // nor a failure with an error. The state matters only for an empty list.
    const cards = shown();
    if (cards.length) return html`${inPieces(cards.map(block), FIRST_CARDS, cards.map(({ id }) => id))}`;
    if (state === 'loading') return awaited();
    if (state === 'failed') return unread(load);
    return html`<div class="state">
      ${icon('spark')}<strong>${kind === 'all' ? '' : '这一类'}还没学到偏好</strong>
      <span>当你在同名合并确认 / 承诺跟进里做选择，这里会自动增长。<br />也可以点右上"手动添加"自己写一条。</span>
    </div>`;
  };

  /** Sends a change of one preference, then reloads the list. True if the service has accepted it. */
  const carryOut = async ({ id }: Preference, work: Promise<unknown>): Promise<boolean> => {
    // The request is already running when it is passed in; this marks the card for as long as it
    // lasts. A rejection becomes false, so callers need no catch of their own.
    working.add(id);
    paint();
    const done = await work.then(() => true, () => false);
    working.delete(id);
    paint();
    if (!done && !signal.aborted) toast('操作失败，请重试');
    return done;
  };

  const save = async (preference: Preference) => {
    const statement = typed.text(editKey(preference), preference.statement).trim();
    // An emptied field changes nothing: it ends the edit as cancelling does, and no request is
    // sent.
    if (!statement) return endEditing(preference);
    // The text stays in its field until the service has stored it.
    if (!(await carryOut(preference, send('PATCH', API.prefUpdate(preference.id), { statement })))) return;
    // The card shows the saved text as soon as editing ends, even if the reload fails.
    preference.statement = statement;
    // The user may have continued to edit.
    if (typed.text(editKey(preference), statement).trim() === statement) endEditing(preference);
    // Goes through the module's function instead of this visit's own load, since the user may have
    // left and reopened the page during the request.
    await reload();
  };
  const endEditing = (preference: Preference) => {
    typed.forget(editKey(preference));
    // Both marks must go: the card stays in edit mode as long as either the draft or the id in the
    // set exists.
    editing.delete(preference.id);
    paint();
  };
  const edit = ({ id }: Preference) => {
    editing.add(id);
    // The text field exists only after this paint, so focusing has to follow it.
    paint();
    // The id is escaped because it may contain characters with a meaning in a selector.
    const field = $<HTMLTextAreaElement>(`[data-pref="${CSS.escape(id)}"] textarea`, view);
    field?.focus();
    // Puts the cursor behind the last character, ready to continue the text.
    field?.setSelectionRange(field.value.length, field.value.length);
  };
  const mute = async (preference: Preference) => {
    // Fixed before the request, so the value applied to the list afterwards is the one that was
    // sent.
    const muted = !preference.muted;
    // The list may have been read again meanwhile.
    if (await carryOut(preference, send('PATCH', API.prefUpdate(preference.id), { muted })))
      all = all.map((one) => (one.id === preference.id ? { ...one, muted } : one));
    await reload();
  };
  const remove = (preference: Preference) =>
    kxConfirmDialog({
      title: '删除这条偏好？',
      body: '删除后图谱不再据此推理。',
      okLabel: '删除',
      danger: true,
      onOk: async () => {
        // The preference disappears even if the list can't be reloaded.
        if (await carryOut(preference, erase(API.prefDelete(preference.id))))
          all = all.filter(({ id }) => id !== preference.id);
        // Also runs after a failed deletion, to show what the service really holds.
        await reload();
      },
    });

  const block = (one: Preference) => html`<div class="row-block of-card">${card(one)}</div>`;

  const card = (preference: Preference): TemplateResult => {
    const { id, kind: own = '', source = '', confidence, target, muted, statement, rationale } = preference;
    // A draft from an earlier visit opens the field again, although the set of edited ids starts
    // empty with each visit.
    const isEdited = editing.has(id) || typed.has(editKey(preference));
    const isBusy = working.has(id);
    // Uses aria-disabled instead of disabled, which keeps the focus on the button during the
    // request; the click handler does the blocking.
    const button = (name: string, look: string, act: (preference: Preference) => unknown) => html`<button
      type="button"
      class="button ${look}"
      aria-label="${name}：${statement}"
      aria-disabled=${isBusy}
      @click=${() => isBusy || act(preference)}
    >
      ${name}
    </button>`;
    return html`<article class="card pref ${muted ? 'muted' : ''}" data-pref=${id}>
      <header>
        <span class="chip accent">${new Map(PREFERENCE_KINDS).get(own) ?? (own || '偏好')}</span>
        <span class="weight" title="重申次数 / 信心">×${weightOf(confidence)}</span>
        <small>${Object.hasOwn(SOURCES, source) ? SOURCES[source] : source}${target?.id_or_text ? ` → ${target.id_or_text}` : ''}</small>
      </header>
      ${isEdited
        ? html`<textarea
            class="field"
            rows="2"
            aria-label="偏好内容"
            .value=${typed.text(editKey(preference), statement)}
            @input=${typed.keep(editKey(preference))}
          ></textarea>`
        : html`<p class="said" @click=${() => isBusy || edit(preference)}>${statement}</p>`}
      ${rationale ? html`<p class="why">${rationale}</p>` : nothing}
      <footer class="desk-acts">
        ${isEdited
          ? html`${button('保存', 'primary', save)}${button('取消', 'quiet', endEditing)}`
          : html`${button('编辑', '', edit)}${button(muted ? '取消静音' : '静音', muted ? 'primary' : '', mute)}
              ${button('删除', 'quiet delete', remove)}`}
      </footer>
    </article>`;
  };

  // From here on, changes begun in an earlier visit reload this one.
  reload = load;
  on('sent-elsewhere', load, signal);
  // A return reads the list again only if the last attempt failed.
  onReturn(() => state === 'failed' && load(), signal);
  void load();
  // Paints once more when the profile has arrived, whatever the list's own request is doing.
  void refreshProfile().then(paint);
}
