/** The sound of a recording as a file, named after its title and time: recordings of one day may share a title. */
export function soundFile(sound: Blob, title: string, recordedAt: number, extension: string): File {
  const time = new Date(recordedAt).toLocaleString('sv').replace(/\D/g, '-');
  return new File([sound], `${title} ${time}.${extension}`, { type: sound.type });
}
