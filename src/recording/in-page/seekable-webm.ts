// Firefox's recorder writes the length 0 and no index. Nobody can seek in such a file, and Chromium stops playing it at the first try.
// This module adds both to the head: the sound itself isn't changed, and little of it is read.

// The beginnings of the file's elements, as Firefox writes them.
const UNKNOWN_SIZE = '\x01\xff\xff\xff\xff\xff\xff\xff';
const SEGMENT = `\x18S\x80g${UNKNOWN_SIZE}`;
const LENGTH = 'D\x89\x88';
const NO_LENGTH = LENGTH + '\0'.repeat(8);
/** A second of sound. Its time follows. */
const CLUSTER = `\x1fC\xb6u${UNKNOWN_SIZE}\xe7`;
/** 20 ms of sound. Three bytes with its size and track follow, then its time within the cluster. */
const BLOCK = '\xa3\x10\0';

/** So many bytes contain the beginning of a cluster. */
const WINDOW = 32 * 1024;
/** More would take long to find. An hour has one for each nine seconds. */
const MAX_ENTRIES = 400;

/** The recording with its length and an index. A file of another kind stays as it is. */
export async function seekable(file: Blob): Promise<Blob> {
  const read = async (from: number, to?: number) => String.fromCharCode(...new Uint8Array(await file.slice(from, to).arrayBuffer()));
  const [head, end] = [await read(0, WINDOW), await read(-WINDOW)];
  const segmentAt = head.indexOf(SEGMENT);
  const lengthAt = head.indexOf(NO_LENGTH);
  const soundAt = head.indexOf(CLUSTER);
  const lastAt = end.lastIndexOf(CLUSTER);
  if (Math.min(segmentAt, lengthAt, soundAt, lastAt) < 0) return file;

  const step = Math.max(WINDOW, Math.ceil(file.size / MAX_ENTRIES));
  const found = Array.from({ length: Math.ceil(file.size / step) }, async (_, number) => {
    const from = number * step;
    const part = await read(from, from + WINDOW);
    const at = part.indexOf(CLUSTER);
    return at < 0 ? [] : [{ time: timeOf(part, at), at: from + at }];
  });
  const clusters = (await Promise.all(found)).flat();
  const indexSize = 20 * clusters.length;
  // The index counts from the segment's first element, and moves all clusters itself.
  const moved = 8 + indexSize - segmentAt - SEGMENT.length;
  // An entry has its time, its track (always 2) and the place of its cluster.
  const entries = clusters.flatMap(({ time, at }) => [0xbb92b384, time, 0xb78af781, 0x02f18500, at + moved]);
  const index = new DataView(new ArrayBuffer(8 + indexSize));
  [0x1c53bb6b, 0x10000000 + indexSize, ...entries].forEach((word, place) => index.setUint32(4 * place, word));

  const blockAt = end.lastIndexOf(BLOCK) + BLOCK.length + 3;
  const length = new DataView(new ArrayBuffer(8));
  length.setFloat64(0, timeOf(end, lastAt) + numberIn(end.slice(blockAt, blockAt + 2)) + 20);
  const beforeLength = file.slice(0, lengthAt + LENGTH.length);
  const afterLength = file.slice(lengthAt + NO_LENGTH.length, soundAt);
  return new Blob([beforeLength, length, afterLength, index, file.slice(soundAt)], { type: file.type });
}

const numberIn = (bytes: string) => [...bytes].reduce((sum, byte) => sum * 256 + byte.charCodeAt(0), 0);

/** The time of the cluster at this place, in milliseconds. */
function timeOf(part: string, cluster: number): number {
  const at = cluster + CLUSTER.length + 1;
  return numberIn(part.slice(at, at + (part.charCodeAt(at - 1) & 0x7f)));
}
