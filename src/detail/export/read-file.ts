import { absoluteApi, refreshAccess } from '../../net';
import { unlessRefused } from '../../net/unless-refused';
import { whileUserStays } from '../../net/user-change';

const READ_MS = 120_000;

export interface Answer {
  status: number;
  body: Blob;
}

/**
 * Rejects without a reply, with a refusal that came in place of the file, and when the user signs out: the file would go to
 * the next user.
 */
export const readFile = (address: string): Promise<Answer> => whileUserStays(ask(address));

async function ask(address: string): Promise<Answer> {
  const answer = await request(address);
  if (answer.status !== 401) return answer;
  // The token has expired earlier than this device's clock says.
  await refreshAccess().catch(() => undefined);
  return request(address);
}

/** Uses XMLHttpRequest, because the shell cuts off attachments that are read with `fetch`. */
function request(address: string): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const asked = new XMLHttpRequest();
    asked.open('GET', address);
    asked.responseType = 'blob';
    asked.timeout = READ_MS;
    asked.onload = () => {
      const { status, response: body } = asked as { status: number; response: Blob };
      // A public network may answer with its sign-in page.
      if (status === 200 && body.type.startsWith('text/html')) reject(new Error('not the file'));
      else if (status < 300) unlessRefused(body).then(() => resolve({ status, body }), reject);
      else resolve({ status, body });
    };
    asked.onerror = asked.ontimeout = () => reject(new Error('no answer'));
    asked.send();
  });
}

/** Reads a file from a path named by the service. A path like `//elsewhere.example`, also with a tab inside, leads to another site. */
export async function readNamedFile(path: string): Promise<Answer> {
  const { origin, href } = absoluteApi(path);
  if (origin !== absoluteApi('/').origin) throw new Error('not an address of the service');
  return readFile(href);
}
