/*
 * Gathers functions of the assistant's surfaces and exports them under fixed names, many with a
 * leading underscore. Most are passed on from other modules; the rest are thin wrappers that
 * redraw a surface, read data again or open a recorded step. Renaming an export changes what
 * callers have to ask for, even if the function behind it stays the same.
 */
import { navigateTo, activeView } from '../../core';
import { redrawLegacy } from '../../core/legacy';
import { nothingYet } from '../../core/answers/progress';
import { readHub } from '../todos/hub';
import { dispatchCrossAct } from './cross-actions';
import { openStep } from './step-sheet';
import { entriesOf, type RecordedRun } from './timeline';

// Published operations of the legacy surfaces.

export { launchMultiRuns } from './all-roles';
export { approve as _approve, renderConfirm as _renderConfirm } from './approve';
export {
  launchBatchL0, launchCrossRun, launchKnowledgeArchive, launchWeeklyReport, streamCrossAction as _streamCrossAction,
} from './cross-actions';
export { launchOutcome as _launchOutcome } from './outcomes';
export {
  continueAgentRun as _continueAgentRun, launchAgentRun as _launchAgentRun, launchOutcomeRun as _launchOutcomeRun,
} from './role-runs';

/**
 * One redraw serves the four names below, as they all stand for the same surface.
 */
const renewDashboard = () => redrawLegacy('kx-ag-cross');
export {
  renewDashboard as _renderAgent, renewDashboard as _renderAgentCross,
  renewDashboard as _renderAgentInline, renewDashboard as _renderOutcomes,
};

export const __kxAgentHomeReload = () => redrawLegacy('kx-agx');
/**
 * Navigates to the view that is already open in order to load it again; if another view is active,
 * nothing happens, so the user isn't pulled away.
 */
export const __kxOutputHubLoad = () => {
  if (activeView() === 'outputhub') navigateTo('outputhub');
};
export const __kxTodoHubReload = () => void readHub();
export const __kxTodoHubLoad = () => {
  if (activeView() !== 'todohub') __kxTodoHubReload();
};
/**
 * Without a tile, or with one that lacks the attribute, undefined is passed on to
 * dispatchCrossAct.
 */
export const __kxDispatchCrossAct = (tile?: HTMLElement) => dispatchCrossAct(tile?.dataset.crossAct);

/** Opens one tool call of a recorded run. */
export function _openToolDetail(run: RecordedRun, { id }: { id: string }): void {
  // Presents the recorded run as the snapshot of an otherwise empty progress, so entriesOf can
  // build the same entries as for the timeline. Entries without a step turn into an empty array,
  // which flatMap removes.
  const steps = entriesOf({ ...nothingYet, snapshot: run }).flatMap((entry) => ('step' in entry ? entry.step : []));
  const step = steps.find((one) => one.id === id);
  // An id that matches no step opens nothing and raises no error.
  if (step) openStep(step, run.record_id);
}
