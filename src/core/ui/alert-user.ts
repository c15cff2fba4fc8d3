import { userIsLeaving } from '../../net';
import { App } from '../app';
import { activeView } from '../places/navigation';
import { viewOf } from '../places/views';
import { toast } from './toast';

/** Tells of a failure in the browser's own message, which waits for its user. The whole page stands still meanwhile: while it listens, a toast says the same. */
export function alertUser(message: string): void {
  if (App.recording || viewOf(activeView())?.talking) toast(message, 4000);
  else if (!userIsLeaving()) alert(message);
}
