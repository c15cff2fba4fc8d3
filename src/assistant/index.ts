import { define } from '../core';
import { firstAnswers } from '../core/boot';
import { loadTokens } from '../net';
import { briefing, showSnapshot } from './briefing';

export { avatar } from './avatar';
export { briefing, type Briefing, type Initiative, type PersonStat, type TopicStat } from './briefing';
export { openPerson, shownPerson } from './open-person';

declare module '../core/app' {
  interface AppOperations {
    /** Shows a document that the assistant wrote; a draft can be edited. */
    _openArtifactSheet(path: string, kind?: string): void;
  }
}

/** The tab is there at once when it is opened: from the device's copy, and soon from the service. */
export function installAssistant(): void {
  define({ _openArtifactSheet: (path, kind) => void import('./workspace/document-sheet').then(({ openDocument }) => openDocument(path, kind)) });
  showSnapshot();
  void firstAnswers.then(() => (loadTokens().access ? briefing.refresh() : undefined));
}
