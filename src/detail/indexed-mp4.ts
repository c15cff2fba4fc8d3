// A recorder writes a fragmented mp4: a head without duration or index, then fragments with sample lists of their own.
// Some engines can't seek in such a file. This module builds a new head whose index covers all fragments; the original
// file follows it unchanged, and the index points into that.

interface Box {
  type: string;
  /** The offset of the box, which begins with its size and type. */
  start: number;
  body: number;
  end: number;
}

/** The samples of one fragment, each with its duration and its size in bytes. */
interface Fragment {
  samples: { time: number; size: number }[];
  /** The offset of its audio data. */
  start: number;
}

const HEAD = 8;
/** Boxes that contain the sample lists. All other boxes of the old head are copied. */
const FOLDERS = ['moov', 'trak', 'mdia', 'minf', 'stbl'];
/** Boxes that describe fragments, or a duration that wasn't known when they were written. */
const DROPPED = ['mvex', 'edts'];

/** The parts of the new file. Undefined if the file isn't a single track in fragments. */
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

  /** Defaults for values that a sample list leaves out are in the fragment's head, else in the file's. */
  function samplesOf(moof: Box): Fragment['samples'] {
    const [traf] = inside(moof, 'traf');
    const [head] = inside(traf, 'tfhd');
    let at = head!.body + 8;
    const has = view.getUint32(head!.body);
    /** The offset of the next field, which exists only if its flag is set. */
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

  // Each sample list is followed by its audio data. Some recorders write the last list twice, the first time without data.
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

  /** A copy of a box with its duration filled in. Version 1 of these boxes has wider fields. */
  function lasting(box: Box, length: number, place: number): Uint8Array {
    const copy = bytes(box.start, box.end).slice();
    new DataView(copy.buffer).setUint32(HEAD + place + (view.getUint8(box.body) ? 12 : 0), length);
    return copy;
  }

  function head(dataStart: number): Uint8Array<ArrayBuffer> {
    const rewritten: { [type: string]: (box: Box) => Uint8Array } = {
      mvhd: (box) => lasting(box, filmDuration, 16),
      tkhd: (box) => lasting(box, filmDuration, 20),
      mdhd: (box) => lasting(box, duration, 16),
      stts: () => list('stts', runsOf(samples.map(({ time }) => time))),
      stsz: () => boxOf('stsz', numbers([0, 0, samples.length, ...samples.map(({ size }) => size)])),
      stsc: () => list('stsc', fragments.map((fragment, index) => [index + 1, fragment.samples.length, 1])),
      stco: () => list('stco', fragments.map(({ start }) => [dataStart + start])),
    };
    const write = (box: Box): Uint8Array => {
      if (!FOLDERS.includes(box.type)) return rewritten[box.type]?.(box) ?? bytes(box.start, box.end);
      const kept = boxes(box.body, box.end).filter((one) => !DROPPED.includes(one.type));
      return boxOf(box.type, ...kept.map(write));
    };
    return write(moov!) as Uint8Array<ArrayBuffer>;
  }

  const dataStart = type.end - type.start + head(0).length + HEAD;
  return [bytes(type.start, type.end), head(dataStart), boxHead('mdat', file.byteLength), bytes(0, file.byteLength)];
}

/** Run-length encoding, as the `stts` box wants it. */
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
