import type { Slice } from './sound-on-disk';

/** Some 25 minutes at 64 kbit/s. The browser needs twice as much for them, and a phone ends pages that need a lot. */
const KEPT_BYTES = 12_582_912;

/** The newest part of a recording's sound, and the very first, which the file begins with. */
export class SoundMemory {
  readonly slices: Slice[] = [];
  /** Of the whole recording. */
  bytes = 0;
  /** Of what is no longer here. */
  droppedBytes = 0;

  constructor(private readonly keptBytes = KEPT_BYTES) {}

  add(slice: Slice): void {
    this.slices.push(slice);
    this.bytes += slice.sound.size;
    while (this.bytes - this.droppedBytes > this.keptBytes && this.slices.length > 2) this.droppedBytes += this.slices.splice(1, 1)[0]!.sound.size;
  }
}
