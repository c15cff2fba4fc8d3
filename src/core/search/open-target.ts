/*
 * Takes the user from a tapped search result to the view that shows it.
 */
import { App } from '../app';
import { emit } from '../events';
import { navigateTo } from '../navigation';
import { openRecord } from '../records';
import type { Target } from './results';

/** Operations of features that may not have been loaded yet. */
interface Drills {
  /**
   * Both stay optional: until such an operation is defined on App, openTarget falls back to a
   * whole view.
   */
  _openPersonDrill?(name: string): void;
  _openArtifactSheet?(path: string, kind?: string): void;
}

export async function openTarget(target: Target): Promise<void> {
  const drills = App as Drills;
  switch (target.type) {
    case 'record':
    case 'todo':
      // Compared with undefined because second 0 is a real moment. Nothing is emitted when the
      // recording didn't open or the user went elsewhere meanwhile.
      if ((await openRecord(target.id)) && target.second !== undefined) emit('moment-wanted', { id: target.id!, second: target.second });
      break;
    case 'translate':
      navigateTo('talk-records');
      break;
    case 'person':
      if (drills._openPersonDrill) drills._openPersonDrill(target.name);
      else navigateTo('memory');
      break;
    case 'artifact':
      if (drills._openArtifactSheet) drills._openArtifactSheet(target.path, target.kind);
      else navigateTo('artifacts');
  }
}
