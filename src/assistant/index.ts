import { define } from '../core';
import { firstAnswers } from '../core/boot';
import { fetched } from '../core/older';
import { loadTokens } from '../net';
import { briefing, showSnapshot } from './briefing';

export { avatar } from './avatar';
export { briefing, type Briefing, type Initiative, type PersonStat, type TopicStat } from './briefing';
export { openPerson, shownPerson } from './open-person';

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
  }
}

const crossActions = () => import('./older/cross-actions');
const roleRuns = () => import('./older/role-runs');

/** The tab is there at once when it is opened: from the device's copy, and soon from the service. */
export function installAssistant(): void {
  define({ _openArtifactSheet: (path, kind) => void import('./workspace/document-sheet').then(({ openDocument }) => openDocument(path, kind)) });
  defineOlder();
  showSnapshot();
  void firstAnswers.then(() => (loadTokens().access ? briefing.refresh() : undefined));
}

function defineOlder(): void {
  define({
    launchCrossRun: fetched(() => crossActions().then((all) => all.launchCrossRun)),
    launchWeeklyReport: fetched(() => crossActions().then((all) => all.launchWeeklyReport)),
    launchKnowledgeArchive: fetched(() => crossActions().then((all) => all.launchKnowledgeArchive)),
    launchBatchL0: fetched(() => crossActions().then((all) => all.launchBatchL0)),
    launchMultiRuns: fetched(() => import('./older/all-roles').then((all) => all.launchMultiRuns)),
    _launchAgentRun: fetched(() => roleRuns().then((all) => all.launchAgentRun)),
    _continueAgentRun: fetched(() => roleRuns().then((all) => all.continueAgentRun)),
    _launchOutcome: fetched(() => import('./older/outcomes').then((all) => all.launchOutcome)),
    _launchOutcomeRun: fetched(() => roleRuns().then((all) => all.launchOutcomeRun)),
  });
}
