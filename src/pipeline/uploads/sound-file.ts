/** The sound of a recording as a file, named after its title and day. */
export function soundFile(sound: Blob, title: string, recordedAt: number, extension: string): File {
  const day = new Date(recordedAt).toLocaleDateString('sv');
  return new File([sound], `${title} ${day}.${extension}`, { type: sound.type });
}
