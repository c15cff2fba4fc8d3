/** Makes a recorder's mp4 longer by repeating its first fragment. */
export function repeated(recorded: Buffer, times: number): Buffer {
  const [first, second] = [0, 1].reduce<number[]>((found) => [...found, recorded.indexOf('moof', (found.at(-1) ?? 0) + 8) - 4], []) as [
    number,
    number,
  ];
  /** The position of a fragment's start time, behind the name of its box. */
  const time = recorded.indexOf('tfdt', first) + 8;
  const length = recorded.readUInt32BE(time + second - first) - recorded.readUInt32BE(time);
  const fragments = Array.from({ length: times }, (_, index) => {
    const fragment = Buffer.from(recorded.subarray(first, second));
    fragment.writeUInt32BE(index * length, time - first);
    return fragment;
  });
  return Buffer.concat([recorded.subarray(0, first), ...fragments]);
}
