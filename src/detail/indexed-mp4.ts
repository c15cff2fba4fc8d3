// A recorder writes an mp4 as it goes: a head, then a row of fragments. Such a head says neither how long the sound is
// nor where each moment stands, and some engines can't move in it. Here the fragments' own lists become one index in
// the head, as in a file that was written at leisure. The old file stands behind it untouched, for the index to point into.

interface Box {
  type: string;
  /** With its size and type. */
  start: number;
  body: number;
  end: number;
}

/** What is read of a fragment: its samples, each with its length in time and in bytes. */
interface Fragment {
  samples: { time: number; size: number }[];
  /** Where its sound begins. */
  start: number;
}

const HEAD = 8;
/** What leads to the lists; the rest of the old head is taken over as it stands. */
const FOLDERS = ['moov', 'trak', 'mdia', 'minf', 'stbl'];
/** They speak of fragments, or stretch over a length that wasn't known. */
const DROPPED = ['mvex', 'edts'];

/** The parts of the new file; undefined for one that isn't a single sound in fragments. */
export function indexedMp4(file: ArrayBuffer): Uint8Array<ArrayBuffer>[] | undefined {
  const view = new DataView(file);
  const bytes = (from: number, to: number) => new Uint8Array(file, from, to - from);

  function boxes(from: number, to: number): Box[] {
    const found: Box[] = [];
    for (let start = from; start + HEAD <= to; ) {
      const size = view.getUint32(start);
      const end = size < HEAD ? to : Math.min(to, start + size);
      found.push({ type: String.fromCharCode(...bytes(start + 4, start + HEAD)), start, body: start + HEAD, end });
      start = end;
    }
    return found;
  }
  const inside = (box: Box | undefined, type: string) => (box ? boxes(box.body, box.end).filter((one) => one.type === type) : []);

  const all = boxes(0, file.byteLength);
  const type = all.find((box) => box.type === 'ftyp');
  const moov = all.find((box) => box.type === 'moov');
  const [track, ...otherTracks] = inside(moov, 'trak');
  const [defaults] = inside(inside(moov, 'mvex')[0], 'trex');
  if (!type || !moov || !track || !defaults || otherTracks.length) return undefined;

  /** Values that a list of samples leaves out stand in its fragment's head, else in the file's. */
  function samplesOf(moof: Box): Fragment['samples'] {
    const [traf] = inside(moof, 'traf');
    const [head] = inside(traf, 'tfhd');
    let at = head!.body + 8;
    const has = view.getUint32(head!.body);
    /** Where the next field stands; it is only there when its flag is set. */
    const next = (flag: number, flags: number, size = 4) => (flags & flag ? (at += size) - size : undefined);
    next(0x1, has, 8);
    next(0x2, has);
    const time = view.getUint32(next(0x8, has) ?? defaults!.body + 12);
    const size = view.getUint32(next(0x10, has) ?? defaults!.body + 16);
    return inside(traf, 'trun').flatMap(({ body }) => {
      const flags = view.getUint32(body);
      at = body + 8;
      next(0x1, flags);
      next(0x4, flags);
      return Array.from({ length: view.getUint32(body + 4) }, () => {
        const own = { time: next(0x100, flags), size: next(0x200, flags) };
        next(0x400, flags);
        next(0x800, flags);
        return { time: own.time ? view.getUint32(own.time) : time, size: own.size ? view.getUint32(own.size) : size };
      });
    });
  }

  // The sound of a fragment follows its list. Some recorders write the last list twice: the first of them has none.
  const fragments = all.flatMap((box, place): Fragment[] => {
    const data = all[place + 1];
    return box.type === 'moof' && data?.type === 'mdat' ? [{ samples: samplesOf(box), start: data.body }] : [];
  });
  const samples = fragments.flatMap((fragment) => fragment.samples);
  const duration = samples.reduce((sum, { time }) => sum + time, 0);

  const clockOf = ({ body }: Box) => view.getUint32(body + (view.getUint8(body) ? 20 : 12));
  const [film] = inside(moov, 'mvhd');
  const [sound] = inside(inside(track, 'mdia')[0], 'mdhd');
  const filmDuration = Math.round((duration / clockOf(sound!)) * clockOf(film!));

  /** A copy whose length is filled in; newer versions of these boxes have wider fields. */
  function lasting(box: Box, length: number, place: number, placeInNewer: number): Uint8Array {
    const copy = bytes(box.start, box.end).slice();
    const isNewer = view.getUint8(box.body) > 0;
    new DataView(copy.buffer).setUint32(HEAD + (isNewer ? placeInNewer + 4 : place), length);
    return copy;
  }

  function head(dataStart: number): Uint8Array<ArrayBuffer> {
    const rewritten: { [type: string]: (box: Box) => Uint8Array } = {
      mvhd: (box) => lasting(box, filmDuration, 16, 24),
      tkhd: (box) => lasting(box, filmDuration, 20, 28),
      mdhd: (box) => lasting(box, duration, 16, 24),
      stts: () => list('stts', runsOf(samples.map(({ time }) => time))),
      stsz: () => boxOf('stsz', numbers([0, 0, samples.length, ...samples.map(({ size }) => size)])),
      stsc: () => list('stsc', fragments.map((fragment, index) => [index + 1, fragment.samples.length, 1])),
      stco: () => list('stco', fragments.map(({ start }) => [dataStart + start])),
    };
    const write = (box: Box): Uint8Array => {
      if (FOLDERS.includes(box.type))
        return boxOf(
          box.type,
          ...boxes(box.body, box.end)
            .filter((one) => !DROPPED.includes(one.type))
            .map(write),
        );
      return rewritten[box.type]?.(box) ?? bytes(box.start, box.end);
    };
    return write(moov!) as Uint8Array<ArrayBuffer>;
  }

  const dataStart = type.end - type.start + head(0).length + HEAD;
  return [bytes(type.start, type.end), head(dataStart), boxHead('mdat', file.byteLength), bytes(0, file.byteLength)];
}

/** Equal values in a row count as one entry. */
function runsOf(values: number[]): [count: number, value: number][] {
  const runs: [number, number][] = [];
  for (const value of values) {
    const last = runs.at(-1);
    if (last?.[1] === value) last[0]++;
    else runs.push([1, value]);
  }
  return runs;
}

function numbers(values: number[]): Uint8Array<ArrayBuffer> {
  const view = new DataView(new ArrayBuffer(4 * values.length));
  values.forEach((value, index) => view.setUint32(4 * index, value));
  return new Uint8Array(view.buffer);
}

const boxHead = (type: string, size: number) =>
  numbers([HEAD + size, [...type].reduce((sum, letter) => sum * 256 + letter.charCodeAt(0), 0)]);

const list = (type: string, entries: number[][]) => boxOf(type, numbers([0, entries.length, ...entries.flat()]));

function boxOf(type: string, ...parts: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const box = new Uint8Array(parts.reduce((sum, { length }) => sum + length, HEAD));
  box.set(boxHead(type, box.length - HEAD));
  let at = HEAD;
  for (const part of parts) {
    box.set(part, at);
    at += part.length;
  }
  return box;
}
