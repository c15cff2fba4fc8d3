import { withLoaderBar } from '../core';
import { fetchFile } from '../net';
import { indexedMp4 } from './indexed-mp4';

/** A sound that was read to its end, so that every engine can move anywhere in it. It is held until it is dropped. */
export class DownloadedAudio {
  private readonly scope = new AbortController();
  private url?: Promise<string>;

  /** Where it can be played from. It is read from `address` unless that has been done, or is under way. */
  from(address: string): Promise<string> {
    this.url ??= this.read(address).catch((error) => {
      this.url = undefined;
      throw error;
    });
    return withLoaderBar('正在读取整段录音', this.url);
  }

  drop(): void {
    this.scope.abort();
  }

  private async read(address: string): Promise<string> {
    const { signal } = this.scope;
    const response = await fetchFile(address, { signal });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const file = await response.arrayBuffer();
    signal.throwIfAborted();
    const type = response.headers.get('Content-Type') ?? '';
    const url = URL.createObjectURL(new Blob(indexedMp4(file) ?? [file], { type }));
    signal.addEventListener('abort', () => URL.revokeObjectURL(url));
    return url;
  }
}
