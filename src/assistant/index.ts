import { define, opener, publish, type Recording } from '../core';
import { firstAnswers } from '../core/start/boot';
import { fetchedAll } from '../core/legacy';
import { loadTokens } from '../net';
import { briefing, showSnapshot } from './briefing';

export { briefing, type Briefing, type Initiative, type PersonStat, type TopicStat } from './briefing';

declare module '../core/app' {
  interface AppOperations {
    /** Shows a document of the assistant. A draft can be edited. */
    _openArtifactSheet(path: string, kind?: string): void;
    /** Each starts a run on many recordings, and follows it in a sheet. */
    launchCrossRun(prompt?: string): Promise<void>;
    launchWeeklyReport(): Promise<void>;
    launchKnowledgeArchive(): Promise<void>;
    launchBatchL0(): Promise<void>;
    /** Runs all roles on the open recording. */
    launchMultiRuns(): Promise<void>;
    /** Each runs one role on the open recording. The dashboard shows the progress. */
    _launchAgentRun(role: string): Promise<void>;
    _continueAgentRun(role: string, instruction: string): Promise<boolean>;
    _launchOutcome(key: string): Promise<void>;
    _launchOutcomeRun(role: string, outcome: string, prompt: string): Promise<void>;
    /** Each redraws the dashboard, if it is displayed. */
    _renderAgent(): Promise<void>;
    _renderAgentCross(): Promise<void>;
    _renderAgentInline(): Promise<void>;
    _renderOutcomes(): Promise<void>;
    /** Reads the drafts of a recording again, for the confirm screen. */
    _renderConfirm(record?: Recording | null): Promise<void>;
    /** Decides on a draft of the open recording. Without `editedBody`, the text is sent as drafted. True once carried out. */
    _approve(runId: string, approvalId: string, approved: boolean, editedBody?: string): Promise<boolean>;
  }
}

declare global {
  interface Window {
    /** Each reads its surface again, if it is displayed. */
    __kxAgentHomeReload(): Promise<void>;
    __kxOutputHubLoad(): Promise<void>;
    /** Reads the todos and drafts, unless the hub is shown. */
    __kxTodoHubLoad(): Promise<void>;
    /** Reads the todos and drafts. */
    __kxTodoHubReload(): Promise<void>;
    /** Starts the action that a tile names in `data-cross-act`. */
    __kxDispatchCrossAct(tile?: HTMLElement): Promise<void>;
  }
}

/** The tab is there at once when it is opened: from the device's copy, and soon from the service. */
export function installAssistant(): void {
  define({ _openArtifactSheet: opener(() => import('./workspace/document-sheet').then(({ openDocument }) => openDocument)) });
  defineLegacy();
  showSnapshot();
  void firstAnswers.then(() => (loadTokens().access ? briefing.refresh() : undefined));
}

const legacy = () => import('./legacy/operations');

function defineLegacy(): void {
  define(fetchedAll(legacy,
    'launchCrossRun', 'launchWeeklyReport', 'launchKnowledgeArchive', 'launchBatchL0', 'launchMultiRuns',
    '_launchAgentRun', '_continueAgentRun', '_launchOutcome', '_launchOutcomeRun',
    '_renderAgent', '_renderAgentCross', '_renderAgentInline', '_renderOutcomes', '_renderConfirm', '_approve',
  ));
  publish(fetchedAll(legacy, '__kxAgentHomeReload', '__kxOutputHubLoad', '__kxTodoHubLoad', '__kxTodoHubReload', '__kxDispatchCrossAct'));
}
