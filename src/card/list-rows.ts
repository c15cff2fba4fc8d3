import { App, fmtLength } from '../core';
import type { TaskRow } from '../library';
import { fetchFile } from './files';
import { openLive } from './live-view';
import { settings } from './settings';
import { isFetching, liveText, othersFiles, streamedMs, syncPercent, unsynced, type CardState } from './state';
import { OTHERS } from './texts';

const SHOWN_CHARACTERS = 42;

/** The card's rows in the list of recordings: the running recording, and files that haven't been fetched. */
export function cardRows(card: CardState): TaskRow[] {
  const { realtimeName, realtimeReceived, liveSuppressed, interruptedName, interruptedBytes } = card;
  const { syncingName, paired, state, error, entries } = card;
  const length = (ms: number) => fmtLength(ms / 1000);
  const rows: TaskRow[] = [];
  if (realtimeName) {
    const text = liveText(card).slice(-4 * SHOWN_CHARACTERS).replace(/\s+/g, ' ').slice(-SHOWN_CHARACTERS);
    const suppressedText = `${App.recording ? '手机正在录音 · ' : ''}这段录完后自动同步`;
    const noText = settings.captions() ? '实时转写中' : '实时转写已关闭';
    rows.push({
      kind: 'contributed',
      key: `pen-live:${realtimeName}`,
      needs: false,
      icon: 'microphone',
      title: `录制中 · ${length(streamedMs(realtimeReceived))}`,
      sub: liveSuppressed ? suppressedText : text ? `…${text}` : noText,
      ...(!liveSuppressed && { open: openLive }),
    });
  }
  // An interrupted stream has no row of its own once the card has listed its file.
  if (interruptedName && !entries.some(({ name }) => name === interruptedName)) {
    const title = `待同步录音 · ${length(streamedMs(interruptedBytes))}`;
    rows.push({ kind: 'contributed', key: `pen-cut:${interruptedName}`, needs: false, icon: 'recorder', title, sub: '连接后自动续传' });
  }
  const others = othersFiles(card);
  // The shell also remembers the files of a forgotten card: those have no rows.
  for (const { name, durationMs } of paired ? unsynced(card) : []) {
    const row = { kind: 'contributed', key: `pen:${name}`, needs: false } as const;
    if (syncingName === name) {
      rows.push({ ...row, icon: 'clock', title: `同步中 · ${syncPercent(card)}%`, sub: length(durationMs) });
    } else {
      // During a transfer, no other can be started.
      const fetch = { primary: { action: 'pen-sync', label: '同步' }, run: () => fetchFile(name) } as const;
      const sub = others.includes(name) ? OTHERS : state === 'ready' ? error : '';
      rows.push({ ...row, icon: 'recorder', title: `待同步录音 · ${length(durationMs)}`, sub, ...(!isFetching(card) && fetch) });
    }
  }
  return rows;
}
