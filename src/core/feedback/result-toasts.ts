import { html, nothing, render } from 'lit-html';
import { whenUserLeaves } from '../../net';
import { App } from '../app';
import { emit, on } from '../events';
import { activeView, navigateTo } from '../places/navigation';
import { recordingHere } from '../places/place';
import { hasMinutes, openRecord } from '../records';
import { announce } from '../ui/announce';
import { icon } from '../ui/icons';
import { leaveAfter } from '../ui/leave-after';
import { hasOverlay } from '../ui/overlay';
import { toast } from '../ui/toast';
import { viewOf } from '../places/views';
import './result-toasts.css';

const SHOWN_MS = 8000;
const COVERED_MS = 1000;

let remove: () => void = () => undefined;
/** A toast that waits until the user is on a tab again; on other screens it would cover controls. */
let kept: { recordId: string; show(): void } | undefined;

/** Says that a recording is ready; a tap opens it. Not shown while the user reads or makes a recording. */
export function showReadyToast(recordId: string, hasMinutes: boolean): void {
  const news = hasMinutes ? '纪要已生成' : '转写已完成';
  tell(news);
  show(recordId, `${news} · 查看`, false);
}

/** Says that a recording could not be processed; a tap opens it. */
export function showFailToast(recordId: string): void {
  // Buttons would cover the controls of another recording, which the user is reading.
  if (activeView() === 'summary' && recordingHere() !== recordId) return toast('这条没能整理好，去录音库看看');
  tell('这条没能整理好');
  show(recordId, '这条没能整理好，去看看', true);
}

/** Tells screen readers, but not while recording: the recording would contain the reader's voice. */
const tell = (news: string) => activeView() === 'transcript' || announce(news);

const isBusy = (view: string | null) => view === 'transcript' || view === 'summary';

const isTab = (view: string | null) => view === null || viewOf(view)?.root;

function tellKept(): void {
  const news = kept;
  kept = undefined;
  news?.show();
}

on('view-entered', ({ view }) => {
  const isRead = view === 'summary' && recordingHere() === kept?.recordId;
  // After a recording, earlier news would seem to be about it.
  if (isRead || view === 'transcript') kept = undefined;
  if (isTab(view)) tellKept();
  else remove();
});

whenUserLeaves(() => {
  kept = undefined;
  remove();
});

function show(recordId: string, message: string, failed: boolean): void {
  const view = activeView();
  if (isBusy(view)) return;
  if (!isTab(view) || hasOverlay()) {
    kept = { recordId, show: () => show(recordId, message, failed) };
    // Tries again while an overlay covers the tab; closing one emits no event.
    if (isTab(view)) setTimeout(() => isTab(activeView()) && tellKept(), COVERED_MS);
    return;
  }
  remove();
  const element = document.createElement('div') as HTMLElement & { __kxClose?: () => void };
  element.id = 'kxReadyToast';
  element.className = failed ? 'on is-fail' : 'on';
  element.dataset.kxOverlay = '';
  remove = element.__kxClose = leaveAfter(SHOWN_MS, element);
  const open = async () => {
    remove();
    if (!recordId) navigateTo('summary');
    // Without minutes, the news is the transcript.
    else if ((await openRecord(recordId)) && !failed && !hasMinutes(App.activeRecord!)) emit('moment-wanted', { id: recordId });
  };
  document.body.append(element);
  render(
    html`<button type="button" class="msg" @click=${open}>${failed ? nothing : icon('check')}${message}${icon('forward')}</button>
      <button type="button" class="icon-button" data-act="close" aria-label="关闭" @click=${() => remove()}>${icon('close')}</button>`,
    element,
  );
}
