import { on } from '../../core';
import { joined, takenUp, type Correction } from '../../core/text/merge-corrections';
import { own } from '../../net/own';

// Corrections that were written and not saved, by recording: neither a stray tap nor a killed page costs words. Each
// window leaves its own.

interface Stored {
  [recordId: string]: Correction[] | Correction | undefined;
}

const KEY = 'kx_unsaved_words';

const stored = () => own.get<Stored>(KEY) ?? {};
const leftOf = (id: string) => [stored()[id] ?? []].flat();
const leave = (id: string, left: Correction[]) => own.set(KEY, { ...stored(), [id]: left.length > 0 ? left : undefined });

on('record-deleted', ({ id }) => leave(id, []));

/** What one editor knows of them. */
export class UnsavedCorrections {
  /** Found or left by this editor: the rest was written in another window. */
  private own: string[] = [];

  constructor(private readonly id: string) {}

  /** The service's words with all that was left behind. Of two corrections of the same words, the older one waits until the other is saved. */
  takeUp(words: string): Correction {
    const [latest, ...others] = leftOf(this.id);
    if (!latest) return { text: words, corrects: words };
    const begun = takenUp(latest, words);
    this.own = [latest.text];
    for (const other of others) {
      const { mine, clashes } = joined(other, begun.text);
      if (clashes.length > 0) continue;
      begun.text = mine;
      this.own.push(other.text);
    }
    return begun;
  }

  keep(correction: Correction): void {
    const { text, corrects } = correction;
    const others = leftOf(this.id).filter((left) => !this.own.includes(left.text));
    this.own = [text];
    leave(this.id, text === corrects ? others : [correction, ...others]);
  }
}
