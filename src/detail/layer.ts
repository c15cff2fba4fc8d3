/*
 * Draws the detail screen of the active recording: a header, three tabs, the chosen tab's content
 * and, where it applies, the play bar. `installLayer` adds one root element to the summary view
 * and has `paint` run on six events. `paint` then picks one of three states: a placeholder for an
 * awaited recording, a hint when there is no recording, or the full layer. `painted` and `places`
 * remember what the last run showed, so that scroll positions survive a change of tab.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { activeView, $, App, awaitedRecord, fmtLength, icon, navigateBack, on, viewElement, type Recording } from '../core';
import { askTab } from './ask/ask-tab';
import { keepFresh } from './keep-fresh';
import { openMoreSheet } from './actions/more-sheet';
import { playBar } from './play-bar';
import { player } from './player';
import { hasAudio } from './says/minutes';
import { peopleCount } from './says/speakers';
import { shown, showTab, type Tab } from './shown';
import { summaryTab } from './summary/summary-tab';
import { followPlayback } from './transcript/follow';
import { transcriptTab } from './transcript/transcript-tab';
import './layer.css';

/**
 * The order matters: the placeholder marks the first entry as selected, and `paint` opens another
 * recording on 'summary', so that tab has to stay first.
 */
const TABS: { id: Tab; name: string; content: (record: Recording) => TemplateResult }[] = [
  { id: 'summary', name: '纪要', content: summaryTab },
  { id: 'transcript', name: '转写', content: transcriptTab },
  { id: 'chat', name: '问答', content: askTab },
];

let root: HTMLElement;
/** What the body shows, to keep the reader's place in each tab of a record. */
let painted = { id: '', tab: shown.tab };
/**
 * Scroll offsets of the tabs left so far, for the recording in `painted` only.
 */
const places = new Map<Tab, number>();

function paint(): void {
  const record = App.activeRecord;
  // While a record is on its way, no other is shown in its place.
  const awaited = awaitedRecord();
  const isOnScreen = activeView() === 'summary';
  const hasHead = Boolean(record ?? awaited);
  viewElement('summary').classList.toggle('kx-zdt-on', hasHead);
  document.documentElement.classList.toggle('kx-zdt-on', isOnScreen && hasHead);
  keepFresh(isOnScreen ? record : null);
  // This comes before the check for the screen, so playback also stops when the active recording
  // goes away while another view is open.
  if (!record) player.pause();
  // Nothing is drawn or asked for a record that nobody looks at; entering the view draws it.
  if (!isOnScreen) return;
  if (awaited) {
    // The empty id makes the recording count as another one when it arrives, so it opens on the
    // summary tab, scrolled to the top.
    painted = { id: '', tab: shown.tab };
    render(comingLayer(App.records.find(({ id }) => id === awaited)), root);
    return;
  }
  if (!record) {
    render(html`<div class="state">${icon('microphone')}<strong>还没有录音</strong></div>`, root);
    return;
  }
  const isOther = record.id !== painted.id;
  if (isOther) {
    places.clear();
    shown.tab = 'summary';
  } else if (shown.tab !== painted.tab) {
    // Has to be read before `render` puts the other tab's content into the scrolling element.
    // `painted.tab` is the tab being left: going from the summary at 400 px to the transcript
    // stores 400 under 'summary'.
    places.set(painted.tab, $('.kx-zdt-scr', root)!.scrollTop);
  }
  const hasMoved = isOther || shown.tab !== painted.tab;
  painted = { id: record.id, tab: shown.tab };
  render(layer(record), root);
  const body = $('.kx-zdt-scr', root)!;
  // Redraws of the same tab leave the scroll position alone. A tab that hasn't been left before
  // starts at 0.
  if (hasMoved) body.scrollTop = places.get(shown.tab) ?? 0;
  if (shown.tab === 'transcript') followPlayback(body);
}

/** Where the awaited record will stand, with what the list knows of it. */
function comingLayer(listed: Recording | undefined): TemplateResult {
  return html`
    ${head(listed ?? { id: '' }, fmtLength(listed?.duration_sec))}
    <div class="kx-zdt-tabs" inert>${TABS.map(({ name }, index) => html`<button type="button" class=${index ? '' : 'on'}><span>${name}</span></button>`)}</div>
    <div class="kx-zdt-scr z-coming" role="status" aria-label="正在打开录音">
      <div class="skeleton"></div>
      <div class="skeleton"></div>
    </div>
  `;
}

function layer(record: Recording): TemplateResult {
  const tab = TABS.find(({ id }) => id === shown.tab)!;
  // The transcript tab has the play bar in any case, the summary only for a recording with audio,
  // and the chat not at all.
  return html`
    ${head(
      record,
      `${fmtLength(record.duration_sec)} · ${peopleCount(record)} 人`,
      html`<button type="button" class="act" data-zdt="export" @click=${() => App.exportRecord(record.id)}>导出</button>
        <button type="button" class="icon-button act kx-zdt-more" data-zdt="more" aria-label="更多" @click=${() => openMoreSheet(record)}>${icon('more')}</button>`,
    )}
    <div class="kx-zdt-tabs" role="tablist">
      ${TABS.map(
        ({ id, name }) => html`<button type="button" role="tab" class=${id === tab.id ? 'on' : ''} aria-selected=${id === tab.id} @click=${() => showTab(id)}>
          <span>${name}</span>
        </button>`,
      )}
    </div>
    <div class="kx-zdt-scr ${tab.id}" role="tabpanel" aria-label=${tab.name}>${tab.content(record)}</div>
    ${tab.id === 'transcript' || (tab.id === 'summary' && hasAudio(record)) ? playBar(record) : nothing}
  `;
}

function head({ title }: Recording, facts: string, actions?: TemplateResult): TemplateResult {
  return html`<header class="kx-zdt-dh">
    <button type="button" class="icon-button bk" data-zdt="back" aria-label="返回" @click=${goBack}>${icon('back')}</button>
    <div class="tt">
      <h1 class="t1">${title || '录音详情'}</h1>
      <p class="t2">${facts}</p>
    </div>
    ${actions ?? nothing}
  </header>`;
}

/** Back to where the user came from. */
function goBack(): void {
  player.pause();
  const previous = window.__kxNavPrev;
  // There is nowhere to return to without a previous view, when that view is this one, or when it
  // is 'transcript' and `App.recording` is no longer set. 'rec' is opened then.
  const isGone = !previous || previous === 'summary' || (previous === 'transcript' && !App.recording);
  navigateBack(isGone ? 'rec' : previous);
}

export function installLayer(): void {
  // Meant to run once: a second call would append another root and subscribe `paint` twice. The
  // root has to exist before the first `paint`, which renders into it.
  root = document.createElement('div');
  root.className = 'kx-zdt';
  viewElement('summary').append(root);
  on('record-changed', paint);
  on('view-entered', paint);
  on('detail-changed', paint);
  on('record-awaited', paint);
  on('todos-changed', paint);
  on('playback-changed', paint);
  paint();
}
