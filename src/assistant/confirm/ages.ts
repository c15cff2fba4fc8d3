import { parseTime } from '../../core';
import { loadJson, saveJson } from '../../net';
import type { AgentRun } from '../runs/agent-run';
import { idOf } from './groups';

const KEY = 'kx_draft_ages';

/** By recording and draft: when its run had last changed as the draft was first read, in ms. */
interface Ages {
  [recordId: string]: { [id: string]: number | undefined } | undefined;
}

/** Whether the last list of the recording's drafts included this one. */
export const wasListed = (recordId: string, id: string): boolean => loadJson<Ages>(KEY)?.[recordId]?.[id] !== undefined;

/**
 * Sets `drafted` of each draft. A decision on one draft makes its whole run newer, but not the other drafts in it. The
 * first times are stored, so that they hold after a reload too.
 */
export function withAges(recordId: string, runs: AgentRun[]): AgentRun[] {
  const all = loadJson<Ages>(KEY) ?? {};
  const ages: Ages[string] = {};
  const aged = runs.map((run) => ({
    ...run,
    pending_approvals: run.pending_approvals?.map((approval) => {
      const id = idOf({ run, approval });
      const drafted = (ages[id] = all[recordId]?.[id] ?? parseTime(run.updated_at)?.getTime() ?? 0);
      return { ...approval, drafted };
    }),
  }));
  saveJson(KEY, { ...all, [recordId]: Object.keys(ages).length ? ages : undefined });
  return aged;
}
