import type { DBSchema } from 'idb';
import type { Pcm } from '../../core/media';
import { odJoinSeg } from '../../core/speech/join-segments';
import { databaseOf } from '../../net/database';
import { Interpreter } from '../speech/interpreter';
import type { Pair } from '../speech/subtitles';
import { translateText } from '../translate-text';
import { languagesOfSide, type SessionDraft, type TranslateSegment } from './session';

// Audio that was recorded without a connection is sent once there is one. Until then it is stored on the device, because the
// page may be closed before.

/** Audio that continues one segment of a talk. */
export interface UnheardSpeech {
  /** The index of the segment. */
  at: number;
  /** The final texts of the segment before this audio. */
  understood: Pair;
  languages: { from: string; to: string };
  frames: Pcm[];
}

interface Schema extends DBSchema {
  speech: { key: [talk: string, at: number]; value: UnheardSpeech & { talk: string } };
}

const open = databaseOf<Schema>('od_unheard_speech', (db) => void db.createObjectStore('speech', { keyPath: ['talk', 'at'] }));

const ofTalk = (talk: string) => IDBKeyRange.bound([talk], [talk, []]);

/** The stored audio of one talk. */
export class UnheardCopy {
  /** By the index of the segment. */
  private stored = new Map<number, Pcm[]>();
  private writing = Promise.resolve();

  constructor(private readonly talk: string) {}

  /** Writes the changes since the last call. Fails when the disk refuses. */
  keep(all: UnheardSpeech[]): Promise<void> {
    const write = () => this.write(all);
    return (this.writing = this.writing.then(write, write));
  }

  private async write(all: UnheardSpeech[]): Promise<void> {
    const changed = all.filter(({ at, frames }) => !isSame(frames, this.stored.get(at)));
    const gone = [...this.stored.keys()].filter((at) => !all.some((one) => one.at === at));
    if (changed.length + gone.length === 0) return;
    const { store, done } = (await open()).transaction('speech', 'readwrite');
    const puts = changed.map((one) => store.put({ ...one, talk: this.talk }));
    const deletions = gone.map((at) => store.delete([this.talk, at]));
    await Promise.all([...puts, ...deletions, done]);
    this.stored = new Map(all.map(({ at, frames }) => [at, frames]));
  }
}

/** The new audio of a segment may be as long as audio that was taken back. */
const isSame = (frames: Pcm[], stored: Pcm[] = []) => frames.length === stored.length && frames.at(-1) === stored.at(-1);

export async function dropUnheard(talk: string): Promise<void> {
  await (await open()).delete('speech', ofTalk(talk));
}

/** A browser that denies databases has stored no audio. After another error, there may be some. */
function noneIfDenied(error: unknown): [] {
  if (error instanceof DOMException && error.name === 'SecurityError') return [];
  throw error;
}

const CONNECT_MS = 15_000;
const LAST_WORDS_MS = 1800;
const SLOW_WORDS_MS = 10_000;

/** The talk with the text of its stored audio. Fails while the audio can't be read, or the service doesn't take it. */
export async function hearRest(talk: string, draft: SessionDraft): Promise<SessionDraft> {
  const segments = [...(draft.segments ?? [])];
  const rest = await open().then((db) => db.getAll('speech', ofTalk(talk))).catch(noneIfDenied);
  for (const { at, understood, languages, frames } of rest) {
    const segment = segments[at];
    if (!segment) continue;
    const { src, dst } = await hear(frames, languages);
    // The beginning may lack its translation: then the whole text is translated.
    const text = { ...segment, src: odJoinSeg(understood.src, src), dst: understood.src ? '' : dst };
    segments[at] = await translated(text, languages);
  }
  return { ...draft, segments: await Promise.all(segments.map((segment) => translated(segment, languagesOfSide(draft, segment.dir)))) };
}

/** The page may have been closed before a text was translated. */
async function translated(segment: TranslateSegment, { from, to }: { from: string; to: string }): Promise<TranslateSegment> {
  const { src, dst } = segment;
  return !src || dst ? segment : { ...segment, dst: await translateText(src, from, to).catch(() => '') };
}

async function hear(speech: Pcm[], languages: { from: string; to: string }): Promise<Pair> {
  const scope = new AbortController();
  const interpreter = new Interpreter(languages, { onText: () => undefined }, scope.signal, { speech });
  const isHeard = await interpreter.finish(LAST_WORDS_MS, CONNECT_MS, SLOW_WORDS_MS);
  scope.abort();
  if (!isHeard) throw new Error('the service took no audio');
  return interpreter.subtitles.whole;
}
