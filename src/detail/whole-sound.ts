import { withLoaderBar } from '../core';
import { indexedMp4 } from './indexed-mp4';

/** A sound that was read to its end, so that every engine can move anywhere in it. It is held until it is dropped. */
export class WholeSound {
  private readonly scope = new AbortController();
  private url?: Promise<string>;

  /** Where it can be played from. The first call reads it, from `address`. */
  from(address: string): Promise<string> {
    return (this.url ??= withLoaderBar('正在读取整段录音', this.read(address)));
  }

  drop(): void {
    this.scope.abort();
  }

  private async read(address: string): Promise<string> {
    const { signal } = this.scope;
    const response = await fetch(address, { signal });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const file = await response.arrayBuffer();
    signal.throwIfAborted();
    const type = response.headers.get('Content-Type') ?? '';
    const url = URL.createObjectURL(new Blob(indexedMp4(file) ?? [file], { type }));
    signal.addEventListener('abort', () => URL.revokeObjectURL(url));
    return url;
  }
}
