import { absoluteApi, refreshAccess } from '../../net';
import { whileUserStays } from '../../net/user-change';

const READ_MS = 120_000;

export interface Answer {
  status: number;
  body: Blob;
}

/** Rejects when no answer came, or when the user has left: the file would be the next one's. */
export const readFile = (address: string): Promise<Answer> => whileUserStays(ask(address));

async function ask(address: string): Promise<Answer> {
  const answer = await request(address);
  if (answer.status !== 401) return answer;
  // By this phone's clock the token still held.
  await refreshAccess().catch(() => undefined);
  return request(address);
}

/** Inside the shell an attachment read with `fetch` is cut off. */
function request(address: string): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const asked = new XMLHttpRequest();
    asked.open('GET', address);
    asked.responseType = 'blob';
    asked.timeout = READ_MS;
    asked.onload = () => {
      const { status, response: body } = asked as { status: number; response: Blob };
      // A network's sign-in page in place of the file.
      if (status === 200 && body.type.startsWith('text/html')) reject(new Error('not the file'));
      else resolve({ status, body });
    };
    asked.onerror = asked.ontimeout = () => reject(new Error('no answer'));
    asked.send();
  });
}

/** Reads a file whose place the service has named. Only its own places are read: the request may carry the token. */
export async function readNamedFile(path: unknown): Promise<Answer> {
  if (typeof path !== 'string' || !/^\/(?![/\\])/.test(path)) throw new Error('not a path of the service');
  return readFile(absoluteApi(path).href);
}
