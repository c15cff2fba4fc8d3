/*
 * Routes clicks on `data-kx-rec-act` elements and action names from the shell to shared functions.
 * Clicks act at once; a notification's action does so only while `App.recording` is set, and
 * otherwise waits in a promise chain for the recording to be taken over. Installing also handles
 * the actions and the record that were left on `window` earlier.
 */
import { App, fmtPosition, kxConfirmDialog, openRecord, publish, telemetry, toast } from '../core';
import { currentRecording, recordingChanged } from './current';
import { cancelRecording, noteSession, togglePause, vibrate } from './recording';

// The actions of the recording controls, on screen and in the shell's notification.

function mark(): void {
  const session = currentRecording();
  if (!session) return;
  const second = session.mark();
  // Compared with null, because second 0 would be falsy too.
  if (second === null) return toast('刚刚已经标记');
  noteSession(session);
  recordingChanged();
  vibrate(18);
  toast(`已标记 ${fmtPosition(second)}`);
  telemetry('rec_mark', 'info', 'record timestamp marked', { second, count: session.marks.length });
}

function done(): void {
  if (!App.recording) return App._switchTo(App.activeRecord ? 'summary' : 'rec');
  vibrate(25);
  telemetry('rec_done_click', 'info', 'done via action button');
  void App._stopRecord();
}

function cancel(): void {
  if (!App.recording) return App._switchTo('rec');
  kxConfirmDialog({
    title: '放弃本次录音？',
    body: '已录制的内容将被删除，且无法恢复。',
    okLabel: '放弃录音',
    cancelLabel: '继续录音',
    danger: true,
    onOk: () => {
      vibrate(20);
      telemetry('rec_cancel_click', 'info', 'cancel via action button');
      void cancelRecording();
    },
  });
}

const CONTROLS: { [action: string]: () => unknown } = { mark, pause: togglePause, done, cancel };
/**
 * Has no `cancel`, so a notification can't discard a recording; its `finish` runs the same `done`
 * as the screen.
 */
const NOTIFICATION: { [action: string]: () => unknown } = { mark, pause: togglePause, finish: done };

let lastAction: Promise<unknown> = Promise.resolve();

/** Without a recording in this page, the notification belongs to one whose page has ended. */
function actFromNotification(action: string): void {
  const act = () => NOTIFICATION[action]?.();
  if (App.recording) return void act();
  // The button before may have taken it over meanwhile.
  const takeOver = async () => App.recording || (await import('./in-shell/stray-check')).takeOverFor(action);
  // After two quick taps, the second waits for the first and then finds `App.recording` set,
  // instead of taking over again. The `catch` keeps the chain resolved: a rejected one would skip
  // all later actions.
  lastAction = lastAction.then(takeOver).then((isTaken) => isTaken && act()).catch(reportError);
}

export function installActions(): void {
  document.addEventListener('click', (event) => {
    const control = (event.target as Element).closest<HTMLElement>('[data-kx-rec-act]');
    if (!control) return;
    event.preventDefault();
    // In the capture phase, this keeps the click from listeners further down, such as the
    // control's own.
    event.stopPropagation();
    CONTROLS[control.dataset.kxRecAct!]?.();
  }, { capture: true });

  publish({ __recActionHandler: actFromNotification });
  const pendingActions = window.__recActionPending ?? [];
  window.__recActionPending = [];
  pendingActions.forEach(actFromNotification);

  const open = (record?: string | null) => void (record && openRecord(record));
  // Read before the property is redefined: with only a setter, it would give undefined.
  open(window.__recOpenPending);
  // Notifications are also tapped while the page runs, and no event tells of it.
  Reflect.defineProperty(window, '__recOpenPending', { set: open });
}
