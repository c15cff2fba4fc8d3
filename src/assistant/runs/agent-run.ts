import type { Approval } from '../../core/drafts/draft';

// A run: one piece of work by the assistant, with the drafts in it that wait for the user's decision.

export type RunStatus = 'queued' | 'running' | 'awaiting_approval' | 'done' | 'error' | 'aborted';

export interface AgentRun {
  id: string;
  record_id?: string;
  record_title?: string;
  role?: string;
  status?: RunStatus;
  created_at?: string | number;
  updated_at?: number;
  pending_approvals?: Approval[];
  /** Documents that its actions have written. `sent` is false while an action waits for approval. */
  artifacts?: { tool_name?: string; sent?: boolean }[];
  final_message?: string;
}

export const isAtWork = ({ status }: AgentRun) => status === 'running' || status === 'queued';

/** A run as the lists of runs show it. */
export interface RunSummary {
  record_id?: string;
  record_title?: string;
  role?: string;
  status?: RunStatus;
  tool_calls?: number;
  artifacts?: number;
  /** The drafts that wait for approval, or their number. */
  pending?: number | unknown[];
  created_at?: string | number;
  final_message?: string;
}

const ROLES: { [role: string]: string } = { pm: 'PM', dev: 'Dev', designer: '设计', ops: '运营', marketing: '市场', founder: '创始人' };

export const roleName = (role = '') => ROLES[role] ?? role;

export const pendingOf = ({ pending }: RunSummary): number => (Array.isArray(pending) ? pending.length : Number(pending) || 0);

export const countDrafts = (runs: RunSummary[]): number => runs.reduce((sum, run) => sum + pendingOf(run), 0);

export const isAwaiting = (run: RunSummary) => (run.pending === undefined ? run.status === 'awaiting_approval' : pendingOf(run) > 0);
