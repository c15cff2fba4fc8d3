import { plugin } from '../../shell';
import { fetchAhead } from '../fetch-ahead';
import { within } from '../within';

/** Whatever needs a new session waits for it: neither a file that never comes nor a silent shell may hold that up for good. */
const LOOK_MS = 5000;

let looking: Promise<void> | undefined;

const restore = () => fetchAhead(() => import('./native-restore')).then((code) => code?.restoreFromNative());

/** Settles once the stored session is the one that the shell knows of. Without a shell there is nothing to wait for. */
export const whenRestored = (): Promise<void> =>
  (looking ??= plugin('KestroNative')?.getBackupBundle ? within(LOOK_MS, restore()).catch(() => undefined) : Promise.resolve());
