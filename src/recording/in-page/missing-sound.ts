import { fmtDur, fmtPosition, fmtWhen, showError } from '../../core';
import { listedUnder } from '../../core/records/listed-under';
import { withLock } from '../../net/lock';
import { isOwn, uploadQueue } from '../../pipeline';
import { lockOf } from './sound-on-disk';
import { noteUnsaved, unsavedNotes, type Unsaved } from './unsaved-notes';

/** Tells the user which recordings, or parts of them, were lost when a page ended. */
export async function warnOfLostRecordings(): Promise<void> {
  const lost: Unsaved[] = [];
  for (const [id, unsaved] of Object.entries(unsavedNotes())) {
    if (!isOwn(unsaved.owner)) continue;
    await withLock(lockOf(id), async (isFree) => {
      if (!isFree) return;
      noteUnsaved(id);
      // The page may have ended after the upload, but before it deleted the note.
      if (!listedUnder(id) && !(await uploadQueue.holds(id))) lost.push(unsaved);
    }, { ifAvailable: true });
  }
  if (lost.length > 0) showError('sound-lost', { subOverride: lost.map(textOf).join('') });
}

function textOf({ begunAt, savedSec, lengthSec }: Unsaved): string {
  const lostSec = fmtDur(lengthSec - savedSec);
  if (savedSec === 0) return `${fmtWhen(begunAt)} 的录音（${lostSec}）没能存到本机，应用关闭后已丢失。`;
  return `${fmtWhen(begunAt)} 的录音在 ${fmtPosition(savedSec)} 之后没能存到本机，应用关闭后丢失了最后 ${lostSec}。之前的部分已自动保存。`;
}
