import { plugin } from '../shell';
import { fetchAhead } from './fetch-ahead';

let looking: Promise<void> | undefined;

/** Settles once the stored session is the one that the shell knows of. Without a shell there is nothing to wait for. */
export const whenRestored = (): Promise<void> =>
  (looking ??= plugin('KestroNative')?.getBackupBundle ? fetchAhead(() => import('./native-restore')).then((restore) => restore?.restoreFromNative()) : Promise.resolve());
