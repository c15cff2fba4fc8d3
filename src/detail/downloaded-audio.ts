import { withLoaderBar } from '../core';
import { fetchFile } from '../net';
import { indexedMp4 } from './indexed-mp4';

/** An audio file that has been downloaded completely, so that every engine can seek anywhere in it. Held until `drop`. */
export class DownloadedAudio {
  private readonly scope = new AbortController();
  private url?: Promise<string>;

  /** The address to play from. Downloads the file from `address` unless that has begun already. */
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
    // A request follows its signal only until the response's head, and the body may have hundreds of MB.
    const body = response.body?.pipeThrough(new TransformStream(), { signal });
    const file = await new Response(body).arrayBuffer();
    signal.throwIfAborted();
    const type = response.headers.get('Content-Type') ?? '';
    const url = URL.createObjectURL(new Blob(indexedMp4(file) ?? [file], { type }));
    signal.addEventListener('abort', () => URL.revokeObjectURL(url));
    return url;
  }
}
