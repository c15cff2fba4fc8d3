import { loadJson, saveJson } from '../../net';
import type { Kept } from '../../pipeline';

// What the disk refuses of a recording ends with the app. A note of it stays, so that its user hears of the loss.

export interface Unsaved extends Kept {
  /** Absent for a guest. */
  owner?: string;
  begunAt: number;
}

const UNSAVED_SOUND = 'kx_unsaved_sound';

export const unsavedNotes = () => loadJson<{ [id: string]: Unsaved }>(UNSAVED_SOUND) ?? {};

/** Without `unsaved`, nothing of the recording would be lost. */
export function noteUnsaved(id: string, unsaved?: Unsaved): void {
  const { [id]: known, ...others } = unsavedNotes();
  if (unsaved) saveJson(UNSAVED_SOUND, { ...others, [id]: unsaved });
  else if (known) saveJson(UNSAVED_SOUND, others);
}
