import { userIsLeaving } from '../../net';
import { App } from '../app';
import { activeView } from '../places/navigation';
import { viewOf } from '../places/views';
import { toast } from './toast';

/**
 * Shows a failure with `alert`, which waits for the user. `alert` blocks the page, so a toast replaces it while the microphone
 * is in use.
 */
export function alertUser(message: string): void {
  if (App.recording || viewOf(activeView())?.talking) toast(message, 4000);
  else if (!userIsLeaving()) alert(message);
}
