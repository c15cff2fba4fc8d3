import { plugin, type OneKeyAnswer } from '../../shell';
import { within } from '../within';

// One-tap sign-in with the SIM card's number: the shell opens the carrier's page and returns a token.

export async function oneKeyAvailable(): Promise<boolean> {
  const answer = await within(6000, plugin('OneKey').ask('isAvailable')).catch(() => undefined);
  return answer?.available === true;
}

/** Rejects when the user cancels or the shell doesn't answer in time. */
export async function getOneKeyToken(): Promise<string> {
  const shell = plugin('OneKey');
  const token = shell.has('login') ? (await within(25_000, shell.ask('login')))?.token : await within(15_000, tokenFromEvent());
  if (!token) throw new Error('onekey: empty token');
  return token;
}

/** Shells without the plugin answer with an event. */
function tokenFromEvent(): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    const answered = ({ detail }: CustomEvent<OneKeyAnswer>) => {
      if (typeof detail === 'string') resolve(detail);
      else if (detail?.error) reject(new Error(String(detail.error)));
      else resolve(detail?.token);
    };
    window.addEventListener('kestro:onekey-token', answered, { once: true });
    window.__kxInvokeNativeOneKey?.();
  });
}
