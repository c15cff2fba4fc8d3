import { absoluteApi } from '../../net';

const READ_MS = 120_000;

export interface Answer {
  status: number;
  body: Blob;
}

/** Inside the shell an attachment read with `fetch` is cut off. Rejects when no answer came. */
export function readFile(address: string): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open('GET', address);
    request.responseType = 'blob';
    request.timeout = READ_MS;
    request.onload = () => {
      const { status, response: body } = request as { status: number; response: Blob };
      // A network's sign-in page in place of the file.
      if (status === 200 && body.type.startsWith('text/html')) reject(new Error('not the file'));
      else resolve({ status, body });
    };
    request.onerror = request.ontimeout = () => reject(new Error('no answer'));
    request.send();
  });
}

/** Reads a file whose place the service has named. Only its own places are read: the request may carry the token. */
export async function readNamedFile(path: unknown): Promise<Answer> {
  if (typeof path !== 'string' || !/^\/(?![/\\])/.test(path)) throw new Error('not a path of the service');
  return readFile(absoluteApi(path).href);
}
