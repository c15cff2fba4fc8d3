import { html } from 'lit-html';
import { $, beginningOf, icon, kxConfirmDialog, navigateTo, recordings, reprocess, withLoaderBar, type IconName, type Recording } from '../core';
import '../core/ui/action-row.css';
import { openSheet } from '../core/ui/sheet';
import { beginSound } from '../core/media';
import { readWhole } from '../core/service-data/read-whole';
import { removeRecording } from '../core/records/remove';
import { alertUser } from '../core/ui/alert-user';
import { wellFormed } from '../core/records/well-formed';
import { showNotes } from '../library';
import { API, read, send } from '../net';
import { within } from '../net/within';
import { injected, whenAvailable } from '../shell';
import { card } from './state';
import './notes.css';

// Voice notes, recorded with the card's voice key. Their rows in the list have actions of their own.

/** Marks the voice notes in the list, with the state of their actions. */
export const showSpokenNotes = () => showNotes({ importIds: card().noteImports, actions });

/** The notes that are being turned into a todo, or have been. */
const todoStates = new Map<string, 'making' | 'made' | undefined>();

/** Shows the progress on the button in the note's row. */
function mark(id: string, state?: 'making' | 'made'): void {
  todoStates.set(id, state);
  showSpokenNotes();
}

/** Keeps a tap on a button from opening the recording. */
const onButton = (run: (event: Event) => unknown) => (event: Event) => {
  event.stopPropagation();
  void run(event);
};

const actions = ({ id }: Recording) => html`<span class="kx-rl-note-acts">
  <button type="button" class="kx-rl-task-act" data-note-act="todo" ?disabled=${todoStates.get(id) === 'making'}
    @click=${onButton(() => makeTodo(id))}>${{ making: '…', made: '已转' }[todoStates.get(id)!] ?? '转待办'}</button>
  <button type="button" class="kx-rl-task-act" data-note-act="more" aria-label="更多动作" @click=${onButton(() => openMenu(id))}>···</button>
</span>`;

const textOf = ({ transcript, transcript_preview, title }: Recording) => (transcript || transcript_preview || title || '').trim();

/** The service's limit for one recording. */
const MAX_TODOS = 12;
const MAX_TODO_LENGTH = 120;

async function makeTodo(id: string): Promise<void> {
  if (todoStates.get(id) === 'making') return;
  mark(id, 'making');
  try {
    const record = wellFormed(await readWhole<Recording>(API.record(id), { todos: recordings.get(id)?.todos }));
    const text = textOf(record);
    const title = beginningOf(text, MAX_TODO_LENGTH);
    const known = record.todos ?? [];
    // An earlier request has succeeded, but its answer was lost.
    if (text && known.some((todo) => todo.title === title)) return mark(id, 'made');
    if (known.length >= MAX_TODOS) {
      mark(id);
      return alertUser('这条录音的待办已经有 12 条了，先去待办中心处理几条');
    }
    if (!text) throw new Error('empty');
    const todos = [...known, { title, risk_level: 'L0' as const }];
    await send('PATCH', API.record(id), { todos });
    recordings.amend(id, () => ({ todos }));
    mark(id, 'made');
  } catch {
    mark(id);
    alertUser('这次没能转成待办，请稍后再试');
  }
}

/** The longest time that a question waits for the text of its note. Without it, the beginning has to do. */
const MOST_WAIT_MS = 5000;

function openMenu(id: string): void {
  let record = recordings.get(id);
  // The list has the beginning of the text.
  let text = record ? textOf(record) : '';
  let heading = text || '…';
  let isSummarising = false;
  const player = new Audio();

  const item = (name: string, sign: IconName, label: string, run: () => unknown, isBusy = false) =>
    html`<button type="button" class="action-row kx-rl-nm-it ${name === 'del' ? 'danger' : ''}" data-nm=${name} ?disabled=${isBusy}
      @click=${run}>${icon(sign)}<span>${label}</span></button>`;

  const menu = () => html`<p class="kx-rl-nm-text" data-note-full>${heading}</p>
    ${item('todo', 'check', '转待办', () => (sheet.close(), makeTodo(id)))}
    ${item('cal', 'clock', '加入日程', () => (sheet.close(), addToCalendar(text)))}
    ${item('ai', 'spark', '问 AI', ask)}
    ${item('play', 'play', player.paused ? '播放' : '播放中…', play)}
    ${item('summary', 'document', isSummarising ? '生成中…' : '生成纪要', summarise, isSummarising)}
    ${item('del', 'trash', '删除', remove)}`;

  const paint = () => sheet.signal.aborted || sheet.update(menu());
  player.onplay = player.onpause = paint;

  const ask = async () => {
    await withLoaderBar('正在读取', within(MOST_WAIT_MS, whole)).catch(() => undefined);
    // The user has closed the menu meanwhile.
    if (sheet.signal.aborted) return;
    sheet.close();
    askAbout(text);
  };

  const play = async () => {
    if (!player.paused) return;
    const { audio_url, audio_path } = record?.metadata ?? {};
    if (!audio_url && !audio_path) return alertUser('这条的音频还没准备好');
    player.src = audio_url || API.audioGet(id);
    beginSound(() => player.pause());
    await player.play().catch(({ name }: Error) => {
      player.pause();
      // AbortError: another sound or a recording has started, which has paused this one.
      if (name !== 'AbortError') alertUser('播放失败');
    });
  };

  const summarise = async () => {
    isSummarising = true;
    paint();
    try {
      await reprocess(id, 'minutes');
      sheet.close();
    } catch {
      isSummarising = false;
      paint();
      alertUser('这次没能生成纪要，原音仍在，请稍后再试');
    }
  };

  const remove = () => kxConfirmDialog({
    title: '删除这条闪念？',
    okLabel: '删除',
    danger: true,
    onOk: () => {
      sheet.close();
      void removeRecording(id);
    },
  });

  const sheet = openSheet({ name: 'note', title: '闪念', onClose: () => player.pause() }, menu());
  const whole = read<Recording>(API.record(id), { signal: sheet.signal }).then(
    (answer) => {
      record = answer;
      text = heading = textOf(answer);
      paint();
    },
    () => {
      heading = '（这条内容没读出来，动作仍然可用）';
      paint();
    },
  );
}

async function addToCalendar(text: string): Promise<void> {
  try {
    if (!injected.has('addToCalendar')) throw new Error('no calendar');
    await injected.ask('addToCalendar', { title: beginningOf(text, 60), date: '' });
  } catch {
    alertUser('这台设备上加不了日程');
  }
}

/** Puts the note into the chat's text field. The user adds a question and sends it. */
function askAbout(text: string): void {
  navigateTo('chat');
  whenAvailable(() => $<HTMLTextAreaElement>('#kx-chat-input') ?? undefined, (input) => {
    // Keeps a question that the user has begun to type.
    if (!input.value.includes(text)) input.value = `${input.value} ${text}`.trim();
    input.dispatchEvent(new Event('input'));
    input.focus();
  });
}
