import { recallFiles, readNotes } from './files';
import { watchLink } from './link';
import { live } from './live';
import { installLiveView } from './live-view';
import { publishActions } from './published';
import { installTopEntry } from './top-entry';

/** The shell can work with a recording card. */
export function startCard(): void {
  publishActions();
  live.install();
  installLiveView();
  installTopEntry();
  void recallFiles();
  void readNotes();
  watchLink();
}
