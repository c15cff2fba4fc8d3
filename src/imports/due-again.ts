import { isDue } from '../pipeline';
import type { ImportTask } from './task';

/** True when the pause after a failed upload has ended. */
export const isDueAgain = ({ state, nextRetryAt }: ImportTask) =>
  state === 'upload_failed' && !!nextRetryAt && isDue({ nextRetryAt }, Date.now());
