import { userIsLeaving } from '../../net';
import { App } from '../app';
import { activeView } from '../places/navigation';
import { viewOf } from '../places/views';
import { toast } from './toast';

/** Browsers within apps, and users, can suppress alerts: nobody has seen one that returns within this time. */
const UNSEEN_MS = 50;

/**
 * Shows a failure with `alert`, which waits for the user. `alert` blocks the page, so a toast replaces it while the microphone
 * is in use.
 */
export function alertUser(message: string): void {
  const shownAt = performance.now();
  if (!App.recording && !viewOf(activeView())?.talking && !userIsLeaving()) alert(message);
  if (performance.now() - shownAt < UNSEEN_MS) toast(message, 4000);
}
