import { plugin } from '../../shell';
import { fetchAhead } from '../fetch-ahead';
import { within } from '../within';

/** Limit for the shell's answer: sign-in waits for it. */
const LOOK_MS = 5000;

let looking: Promise<void> | undefined;

const restore = () => fetchAhead(() => import('./native-restore')).then((code) => code?.restoreFromNative());

/** Settles when the stored session agrees with the shell's backup; at once without a shell. */
export const whenRestored = (): Promise<void> =>
  (looking ??= plugin('KestroNative').has('getBackupBundle') ? within(LOOK_MS, restore()).catch(() => undefined) : Promise.resolve());
