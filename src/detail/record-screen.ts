import { html, nothing, render, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, App, fmtDay, fmtLength, icon, isArchivedTranslation, navigateBack, on, recordings, type Recording, type Visit } from '../core';
import { dotted, markedLength } from '../core/text/facts';
import { comingRecord } from '../core/records/coming';
import { dated } from '../core/records/dated';
import { onReturn } from '../core/moments/on-return';
import { keepingFocus } from '../core/ui/keeping-focus';
import { keepingRowFocus } from '../core/ui/keeping-row-focus';
import { keepingTapsSteady } from '../core/ui/keeping-taps-steady';
import { pending } from '../pipeline';
import { openMoreSheet } from './actions/more-sheet';
import { askTab, followChat } from './ask/ask-tab';
import { chatAbout } from './ask/recording-chat';
import { openExport } from './export/export-record';
import { renewFurtherData } from './further-data';
import { keepFresh } from './keep-fresh';
import { withTranslatedMinutes } from './language/apply-translation';
import { playBar } from './play-bar';
import { player } from './player';
import { playableOf, shownProgress, takeUpOpened, type Progress } from './progress/progress';
import { progressBody, progressHead } from './progress/progress-view';
import { peopleCount } from './content/speakers';
import { shown, type Tab } from './shown';
import { stopSound } from './stop-sound';
import { summaryTab } from './summary/summary-tab';
import { tabRow, type TabName } from './tab-row';
import { talkAskTab, talkSummaryTab, talkTranscriptTab } from './talk/talk-tabs';
import { followPlayback } from './transcript/follow';
import { showWantedMoment } from './transcript/moments';
import { readScrollPosition, restoreScrollPosition, type ScrollPosition } from './transcript/scroll-position';
import { endSearch } from './transcript/search';
import { transcriptTab } from './transcript/transcript-tab';
import './record-screen.css';

/** The content of the screen. It has the same parts in every state of a recording. */
interface Content {
  /** Identifies the recording. A new one starts on its first tab, at the top. */
  of: string;
  title?: string;
  facts: unknown;
  /** The target of 导出 and 更多. Undefined until the recording has been read. */
  record?: Recording;
  tabs: readonly TabName[];
  body: TemplateResult;
  bodyClass?: string;
  /** The recording of the play bar. */
  inPlayBar?: Recording;
}

type RecordTab = TabName & { content: (record: Recording) => TemplateResult };

const TABS: readonly RecordTab[] = [
  { id: 'summary', name: '纪要', content: summaryTab },
  { id: 'transcript', name: '转写', content: transcriptTab },
  { id: 'chat', name: '问答', content: askTab },
];

const TALK_TABS: readonly RecordTab[] = [
  { id: 'talksum', name: 'AI 摘要', content: talkSummaryTab },
  { id: 'duo', name: '对话原文', content: talkTranscriptTab },
  { id: 'chat', name: '问答', content: talkAskTab },
];

/** Date, length and people, as far as they are known. */
const factsOf = (record: Recording, people = '') =>
  dotted(dated(record, fmtDay(record.created_at)), record.duration_sec && markedLength(fmtLength(record.duration_sec)), people);

function recordContent(record: Recording): Content {
  const isTalk = isArchivedTranslation(record);
  const tabs = isTalk ? TALK_TABS : TABS;
  const tab = tabs.find(({ id }) => id === shown.tab) ?? tabs[0]!;
  return {
    of: record.id,
    title: withTranslatedMinutes(record).title,
    facts: factsOf(record, `${peopleCount(record)} 人`),
    record,
    tabs,
    body: tab.content(record),
    bodyClass: tab.id,
    // Playback can be stopped on every tab.
    ...(!isTalk && (tab.id === 'transcript' || player.isInUse(record)) && { inPlayBar: record }),
  };
}

const progressOf = (id: string) => `progress of ${id}`;

function progressContent(progress: Progress): Content {
  return {
    ...progressHead(progress),
    of: progressOf(progress.recId),
    tabs: TABS.map(({ id, name }) => ({ id, name, disabled: id === 'chat' })),
    body: progressBody(progress, shown.tab),
    bodyClass: 'gen',
    ...((progress.hasSound || progress.kind !== 'import') && { inPlayBar: playableOf(progress) }),
  };
}

const emptyText = () => (App.records.length ? '没有打开的录音' : '还没有录音');

/** Shown while the record is being read, with the data from the list. */
function loadingContent(id: string): Content {
  const listed = recordings.get(id);
  const tabs = listed && isArchivedTranslation(listed) ? TALK_TABS : TABS;
  return {
    of: id,
    title: listed?.title,
    facts: listed ? factsOf(listed) : '',
    tabs: tabs.map(({ id: tab, name }) => ({ id: tab, name, disabled: true })),
    body: comingRecord(emptyText()),
  };
}

function currentContent(): Content | undefined {
  const progress = shownProgress();
  if (progress) return progressContent(progress);
  if (App.activeRecord) return recordContent(App.activeRecord);
  return App.activeId ? loadingContent(App.activeId) : undefined;
}

/** The selected tab of a record, and the scroll position in each tab. */
interface Reading {
  of: string;
  tab: Tab;
  places: Map<Tab, ScrollPosition>;
}

const newReading = (of: string, tab: Tab): Reading => ({ of, tab, places: new Map() });

let reading = newReading('', shown.tab);
/** The last reading of each recording: of its details, or of its progress. */
const readings = new Map<string | null, Reading>();

/** Switches to another record. After a step back, its tab and scroll positions are restored. */
function switchTo({ of, tabs }: Content, visit: Visit): void {
  const before = visit.returning && visit.of === App.activeId ? readings.get(App.activeId) : undefined;
  reading = before?.of === of ? before : newReading(of, tabs[0]!.id);
  readings.set(App.activeId, reading);
  shown.tab = reading.tab;
}

/** After a step back, progress is shown again, unless details were shown last or a script shows progress of its own. */
const hadProgress = ({ returning, of = '' }: Visit) =>
  returning && readings.get(of)?.of === progressOf(of) && !shownProgress();

function noteScrollPosition(view: HTMLElement): void {
  const body = $('.kx-zdt-scr', view);
  if (body) reading.places.set(reading.tab, readScrollPosition(body));
}

function paint(visit: Visit): void {
  const { view } = visit;
  let content = currentContent();
  const isOther = content !== undefined && content.of !== reading.of;
  if (isOther) {
    switchTo(content!, visit);
    content = currentContent();
  }
  // Leaving the transcript ends its search.
  if (shown.tab !== 'transcript') endSearch();
  markShown(view, content !== undefined);
  keepFresh(content && content.of === App.activeRecord?.id ? App.activeRecord : null);
  if (!content) {
    reading = newReading('', shown.tab);
    render(comingRecord(emptyText()), view);
    return;
  }
  const isOtherTab = shown.tab !== reading.tab;
  if (isOtherTab) noteScrollPosition(view);
  reading.tab = shown.tab;
  keepingTapsSteady(view, '[data-zdt-todos]', '.tick', () =>
    keepingFocus(view, () => keepingRowFocus(view, 'li, .card', () => render(layer(content!), view))));
  const body = $('.kx-zdt-scr', view)!;
  if (isOther || isOtherTab) restoreScrollPosition(reading.places.get(shown.tab) ?? { top: 0 }, body);
  if (shown.tab === 'transcript' || shown.tab === 'duo') followPlayback(body);
  if (shown.tab === 'chat') followChat();
  if (shown.tab === 'chat' && !document.hidden) chatAbout(content.of).noteSeen();
  if (shown.tab === 'summary' && !document.hidden && content.record) pending.noteSeen(content.record);
  if (shown.tab === 'summary' && isOtherTab) renewFurtherData();
}

/**
 * Draws the content anew for another recording or tab. `keyed` wouldn't disconnect the old one's directives, and they would keep
 * its transcript in memory.
 */
const redrawnFor = (of: string, body: TemplateResult) => repeat([of], () => of, () => body);

function layer({ of, title, facts, record, tabs, body, bodyClass = '', inPlayBar }: Content): TemplateResult {
  const tab = tabs.find(({ id }) => id === shown.tab) ?? tabs[0]!;
  return html`<div class="kx-zdt">
    <header class="kx-zdt-dh">
      <button type="button" class="icon-button bk" data-zdt="back" aria-label="返回" @click=${goBack}>${icon('back')}</button>
      <div class="tt">
        <h1 class="t1" tabindex="-1">${title || '录音详情'}</h1>
        <p class="t2">${facts}</p>
      </div>
      ${stopSound(inPlayBar)}
      ${redrawnFor(
        of,
        html`<button type="button" class="act" data-zdt="export" ?disabled=${!record} @click=${() => openExport(record!)}>导出</button>
        <button
          type="button"
          class="icon-button act kx-zdt-more"
          data-zdt="more"
          aria-label="更多"
          ?disabled=${!record}
          @click=${() => openMoreSheet(record!)}
        >
          ${icon('more')}
        </button>`,
      )}
    </header>
    ${tabRow(tabs, tab.id)}
    ${redrawnFor(
      `${of} ${tab.id}`,
      html`<div class="kx-zdt-scr ${bodyClass}" role="tabpanel" aria-label=${tab.name}>${body}</div>`,
    )}
    ${inPlayBar ? playBar(inPlayBar) : nothing}
  </div>`;
}

/** Hides the frame's title bar while this screen shows its own. */
function markShown(view: HTMLElement, isShown: boolean): void {
  for (const element of [view, document.documentElement]) element.classList.toggle('kx-zdt-on', isShown);
}

/** Returns to the previous view, or to a list if that view no longer exists. */
function goBack(): void {
  player.pause();
  const previous = window.__kxNavPrev;
  const isGone = !previous || previous === 'summary' || (previous === 'transcript' && !App.recording);
  const home = App.activeRecord && isArchivedTranslation(App.activeRecord) ? 'talk' : 'rec';
  navigateBack(isGone ? home : previous);
}

const REDRAW_ON = ['record-changed', 'detail-changed', 'playback-changed', 'todos-changed', 'new-day'] as const;

/** Renews the further data after a return. A new read of the recording renews them too, so this waits for it to fail. */
async function renewAfterReturn(signal: AbortSignal): Promise<void> {
  const readAt = () => recordings.readAt(App.activeId ?? '');
  const before = readAt();
  await App.setActive(App.activeId ?? '', { silent: true });
  if (signal.aborted) return;
  if (readAt() === before) renewFurtherData();
}

/** Draws the open record until the screen is left. */
export function enterRecord(visit: Visit): void {
  const { view, signal } = visit;
  for (const name of REDRAW_ON) on(name, () => paint(visit), signal);
  onReturn(() => renewAfterReturn(signal), signal);
  signal.addEventListener('abort', () => {
    noteScrollPosition(view);
    markShown(view, false);
    keepFresh(null);
    endSearch();
    player.leave();
  });
  takeUpOpened(hadProgress(visit) ? visit.of : undefined);
  paint(visit);
  const body = $('.kx-zdt-scr', view);
  // While the screen was left, browsers forgot how far it was scrolled.
  if (visit.returning && body) restoreScrollPosition(reading.places.get(shown.tab) ?? { top: 0 }, body);
  showWantedMoment();
}
