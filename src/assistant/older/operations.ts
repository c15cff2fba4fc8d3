/*
 * Gathers the launchers and reload functions of the older surfaces under the names by which other
 * code calls them.
 */
import { navigateTo, activeView } from '../../core';
import { renewOlder } from '../../core/older';
import { readHub } from '../todos/hub';
import { dispatchCrossAct } from './cross-actions';

// What other code may ask of the older surfaces.

export { launchMultiRuns } from './all-roles';
export { launchBatchL0, launchCrossRun, launchKnowledgeArchive, launchWeeklyReport } from './cross-actions';
export { launchOutcome as _launchOutcome } from './outcomes';
export { continueAgentRun as _continueAgentRun, launchAgentRun as _launchAgentRun, launchOutcomeRun as _launchOutcomeRun } from './role-runs';

/**
 * One function serves four exported names, so a call to any of them renews the same part.
 */
const renewDashboard = () => renewOlder('kx-ag-cross');
export { renewDashboard as _renderAgent, renewDashboard as _renderAgentCross, renewDashboard as _renderAgentInline, renewDashboard as _renderOutcomes };

export const __kxAgentHomeReload = () => renewOlder('kx-agx');
/**
 * Navigating to the view already open loads it again; elsewhere nothing happens.
 */
export const __kxOutputHubLoad = () => {
  if (activeView() === 'outputhub') navigateTo('outputhub');
};
export const __kxTodoHubReload = () => void readHub();
/**
 * Reads only while the hub isn't the active view; __kxTodoHubReload reads in either case.
 */
export const __kxTodoHubLoad = () => {
  if (activeView() !== 'todohub') __kxTodoHubReload();
};
export const __kxDispatchCrossAct = (tile?: HTMLElement) => dispatchCrossAct(tile?.dataset.crossAct);
