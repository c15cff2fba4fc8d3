import { define, publish, type Recording } from '../core';
import { firstAnswers } from '../core/start/boot';
import { fetchedAll } from '../core/legacy';
import { loadTokens } from '../net';
import { briefing, showSnapshot } from './briefing';

export { briefing, type Briefing, type Initiative, type PersonStat, type TopicStat } from './briefing';

declare module '../core/app' {
  interface AppOperations {
    /** Shows a document that the assistant wrote; a draft can be edited. */
    _openArtifactSheet(path: string, kind?: string): void;
    /** Each has the assistant work on many recordings at once, and shows it in a sheet. */
    launchCrossRun(prompt?: string): Promise<void>;
    launchWeeklyReport(): Promise<void>;
    launchKnowledgeArchive(): Promise<void>;
    launchBatchL0(): Promise<void>;
    /** All of the assistant's roles work on the open recording. */
    launchMultiRuns(): Promise<void>;
    /** One role works on it; the assistant's page shows how that goes. */
    _launchAgentRun(role: string): Promise<void>;
    _continueAgentRun(role: string, instruction: string): Promise<boolean>;
    _launchOutcome(key: string): Promise<void>;
    _launchOutcomeRun(role: string, outcome: string, prompt: string): Promise<void>;
    /** Each draws the dashboard over all recordings anew, where it is displayed. */
    _renderAgent(): Promise<void>;
    _renderAgentCross(): Promise<void>;
    _renderAgentInline(): Promise<void>;
    _renderOutcomes(): Promise<void>;
    /** Reads anew what waits for a recording; its screen shows it. */
    _renderConfirm(record?: Recording | null): Promise<void>;
    /** Decides one action of the open recording; without a text of its own it goes out as drafted. True once it is done. */
    _approve(runId: string, approvalId: string, approved: boolean, editedBody?: string): Promise<boolean>;
  }
}

declare global {
  interface Window {
    /** Each reads its surface anew, where that is displayed. */
    __kxAgentHomeReload(): Promise<void>;
    __kxOutputHubLoad(): Promise<void>;
    /** Reads the todos and drafts unless the hub is shown and has read them. */
    __kxTodoHubLoad(): Promise<void>;
    /** Reads them in any case. */
    __kxTodoHubReload(): Promise<void>;
    /** Starts what a tile with `data-cross-act` stands for. */
    __kxDispatchCrossAct(tile?: HTMLElement): Promise<void>;
  }
}

/** The tab is there at once when it is opened: from the device's copy, and soon from the service. */
export function installAssistant(): void {
  define({
    _openArtifactSheet: (path, kind) => void import('./workspace/document-sheet').then(({ openDocument }) => openDocument(path, kind)),
  });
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
