import { loadJson, saveJson } from '../../net';
import type { Kept } from '../../pipeline';

// Sound that a full disk refuses is lost when the app ends. A stored note lets the next start tell the user.

export interface Unsaved extends Kept {
  /** Absent for a guest. */
  owner?: string;
  begunAt: number;
}

const UNSAVED_SOUND = 'kx_unsaved_sound';

export const unsavedNotes = () => loadJson<{ [id: string]: Unsaved }>(UNSAVED_SOUND) ?? {};

/** Stores the note of a recording; without `unsaved`, deletes it. */
export function noteUnsaved(id: string, unsaved?: Unsaved): void {
  const { [id]: known, ...others } = unsavedNotes();
  if (unsaved) saveJson(UNSAVED_SOUND, { ...others, [id]: unsaved });
  else if (known) saveJson(UNSAVED_SOUND, others);
}
