import { on } from '../../core';
import { joined, takenUp, type Correction } from '../../core/text/merge-corrections';
import { own } from '../../net/own';

// Corrected transcripts that haven't been saved, by recording. They survive a closed sheet and a killed page. Each
// window stores its own.

interface Stored {
  [recordId: string]: Correction[] | undefined;
}

const KEY = 'kx_unsaved_words';

const stored = () => own.get<Stored>(KEY) ?? {};
const unsavedOf = (id: string) => stored()[id] ?? [];
const store = (id: string, corrections: Correction[]) =>
  own.set(KEY, { ...stored(), [id]: corrections.length > 0 ? corrections : undefined });

on('record-deleted', ({ id }) => store(id, []));

/** The unsaved corrections of one recording, as one open editor sees them. */
export class UnsavedCorrections {
  /** Texts restored or stored by this editor. All others come from other windows and must stay. */
  private own: string[] = [];

  constructor(private readonly id: string) {}

  /**
   * Applies the unsaved corrections to the service's transcript. Where two of them change the same sentence, the older one
   * stays stored until the newer one has been saved.
   */
  restore(transcript: string): Correction {
    const [latest, ...others] = unsavedOf(this.id);
    if (!latest) return { text: transcript, corrects: transcript };
    const restored = takenUp(latest, transcript);
    this.own = [latest.text];
    for (const other of others) {
      const { mine, clashes } = joined(other, restored.text);
      if (clashes.length > 0) continue;
      restored.text = mine;
      this.own.push(other.text);
    }
    return restored;
  }

  keep(correction: Correction): void {
    const { text, corrects } = correction;
    const others = unsavedOf(this.id).filter((other) => !this.own.includes(other.text));
    this.own = [text];
    store(this.id, text === corrects ? others : [correction, ...others]);
  }
}
