/*
 * Offers to keep the audio of the active recording on the device and shows how far that has got.
 * content draws the state held in states and starts look when there is none. look reads the stored
 * copy, hands it to the player and sets the state; store and forget both end in look after
 * success, so the bar shows what is really stored. The player gets one local copy at a time,
 * tracked by inPlayer.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { App, icon, toast, type IconName, type Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { whenUserLeaves } from '../../net';
import { player } from '../player';
import { hasAudio } from '../content/minutes';
import { repaint } from '../shown';
import { deleteAudio, storeAudio, storedAudio } from './stored-audio';
import './offline-audio.css';

// Stores the audio of the open recording on this device. From then on the player uses that copy.

type State = { is: 'looking' | 'absent' | 'loading' } | { is: 'stored'; size: number } | { is: 'failed'; why: string };

/** By recording, because a download continues while another recording is open. */
const states = new Map<string, State>();
/** The stored audio that the player uses. */
let inPlayer: { id: string; url: string } | undefined;

export const enter = (visit: Visit) => void keepDrawn(visit, content, 'record-changed', 'detail-changed');

function content(): TemplateResult | typeof nothing {
  const record = App.activeRecord;
  if (!record || !hasAudio(record)) return nothing;
  const { id } = record;
  const state = states.get(id);
  // A stored state can outlast the copy in the player: after A, opening B with its own copy
  // displaces that of A, so returning to A has to look again.
  if (!state || (state.is === 'stored' && inPlayer?.id !== id)) {
    // Written directly, because set would ask for a repaint in the middle of this drawing. Having
    // the state in place also keeps the next drawing from starting a second look.
    states.set(id, { is: 'looking' });
    void look(id);
  }
  return bar(states.get(id)!, () => store(id), () => forget(id));
}

function set(id: string, state: State): void {
  states.set(id, state);
  repaint();
}

async function look(id: string): Promise<void> {
  const entry = await storedAudio(id);
  // Another recording may have been opened during the wait. Its audio must not be displaced, but
  // the state found is still recorded.
  if (entry && App.activeRecord?.id === id) giveToPlayer(id, entry.blob);
  set(id, entry ? { is: 'stored', size: entry.size } : { is: 'absent' });
}

async function store(id: string): Promise<void> {
  set(id, { is: 'loading' });
  await storeAudio(id).then(() => look(id), (error: Error) => set(id, { is: 'failed', why: error.message }));
}

async function forget(id: string): Promise<void> {
  try {
    await deleteAudio(id);
  } catch {
    return toast('删除失败');
  }
  // Follows only a successful deletion, so after a failure the player keeps its copy.
  takeFromPlayer(id);
  await look(id);
}

function bar(state: State, store: () => void, forget: () => void): TemplateResult | typeof nothing {
  const row = (name: IconName, text: string, sub: string, button?: TemplateResult) => html`<div class="card kx-offa-row">
    ${icon(name)}<span class="kx-offa-txt">${text}<small class="kx-offa-sub">${sub}</small></span>${button ?? nothing}
  </div>`;
  const download = (label: string) => html`<button type="button" class="button" data-offa="dl" @click=${store}>${label}</button>`;
  switch (state.is) {
    case 'looking':
      return nothing;
    case 'absent':
      return row('download', '离线缓存这条录音', '存到本机，断网/弱网也能回放', download('离线缓存'));
    case 'loading':
      return row('clock', '正在缓存…', '请保持网络');
    // The size is rounded but never below 1 KB: 1536 bytes show as 2 KB, 100 bytes as 1 KB.
    case 'stored':
      return row(
        'check',
        '已离线缓存 · 断网也能听',
        `${Math.max(1, Math.round(state.size / 1024))} KB`,
        html`<button type="button" class="button quiet" data-offa="del" @click=${forget}>删除缓存</button>`,
      );
    case 'failed':
      return row('warning', `缓存失败：${state.why}`, '点重试', download('重试'));
  }
}

function giveToPlayer(id: string, blob: Blob): void {
  if (inPlayer?.id === id) return;
  if (inPlayer) takeFromPlayer(inPlayer.id);
  // An object URL keeps its blob in memory until it is revoked, so the previous one is given up
  // first.
  inPlayer = { id, url: URL.createObjectURL(blob) };
  player.useLocalAudio(id, inPlayer.url);
}

function takeFromPlayer(id: string): void {
  if (inPlayer?.id !== id) return;
  // The player lets go of the URL before it is revoked, so it isn't left with a dead address.
  player.dropLocalAudio(id);
  URL.revokeObjectURL(inPlayer.url);
  inPlayer = undefined;
}

whenUserLeaves(() => {
  if (inPlayer) takeFromPlayer(inPlayer.id);
  states.clear();
});
