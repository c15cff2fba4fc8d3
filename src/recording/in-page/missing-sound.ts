import { fmtDur, fmtPosition, fmtWhen, showError } from '../../core';
import { listedUnder } from '../../core/records/listed-under';
import { loadJson, saveJson } from '../../net';
import { isOwn, offlineQueue, type Kept } from '../../pipeline';
import { ifNobodyOwns } from './ownership';

// What the disk refuses of a recording ends with the app. A note of it stays, so that its user hears of the loss.

interface Unsaved extends Kept {
  /** Absent for a guest. */
  owner?: string;
  begunAt: number;
}

const UNSAVED_SOUND = 'kx_unsaved_sound';

const notes = () => loadJson<{ [id: string]: Unsaved }>(UNSAVED_SOUND) ?? {};

/** Without `unsaved`, nothing of the recording would be lost. */
export function noteUnsaved(id: string, unsaved?: Unsaved): void {
  const { [id]: known, ...others } = notes();
  if (unsaved) saveJson(UNSAVED_SOUND, { ...others, [id]: unsaved });
  else if (known) saveJson(UNSAVED_SOUND, others);
}

/** Says which recordings an ended page has lost, or parts of them. */
export async function tellMissing(): Promise<void> {
  const lost: Unsaved[] = [];
  for (const [id, unsaved] of Object.entries(notes())) {
    if (!isOwn(unsaved.owner)) continue;
    await ifNobodyOwns(id, async () => {
      noteUnsaved(id);
      // The page may have ended before it could take the note back.
      if (!listedUnder(id) && !(await offlineQueue.holds(id))) lost.push(unsaved);
    });
  }
  if (lost.length > 0) showError('sound-lost', { subOverride: lost.map(textOf).join('') });
}

function textOf({ begunAt, savedSec, lengthSec }: Unsaved): string {
  const lostSec = fmtDur(lengthSec - savedSec);
  if (savedSec === 0) return `${fmtWhen(begunAt)} 的录音（${lostSec}）没能存到本机，应用关闭后已丢失。`;
  return `${fmtWhen(begunAt)} 的录音在 ${fmtPosition(savedSec)} 之后没能存到本机，应用关闭后丢失了最后 ${lostSec}。之前的部分已自动保存。`;
}
