import { listOf } from '../../net';

// A task that the service carries out for the user, and the actions in it that wait for the user's word.

export type RiskLevel = 'L0' | 'L1' | 'L2';
export type RunStatus = 'queued' | 'running' | 'awaiting_approval' | 'done' | 'error' | 'aborted';

/** An action that is prepared and happens only once the user has approved it. */
export interface Approval {
  id: string;
  tool_name: string;
  risk?: RiskLevel;
  /** How new it is, in terms of `updated_at` of runs. Set here: deciding on one action of a run makes the others no newer. */
  drafted?: number;
  /** What the action was called with, as the model wrote it. */
  args?: { [name: string]: unknown };
  preview?: {
    details?: {
      to?: string;
      with_who?: string;
      subject?: string;
      /** The drafted text. */
      preview?: string;
      name?: string;
      owner?: string;
    };
  };
}

export interface AgentRun {
  id: string;
  record_id?: string;
  record_title?: string;
  role?: string;
  status?: RunStatus;
  created_at?: string | number;
  updated_at?: number;
  pending_approvals?: Approval[];
  /** What its actions have written; `sent` is false while one waits for the user. */
  artifacts?: { tool_name?: string; sent?: boolean }[];
  final_message?: string;
}

export const isAtWork = ({ status }: AgentRun) => status === 'running' || status === 'queued';

/** The actions of a run that wait; older services name them by `approval_id`. */
export const approvalsOf = ({ pending_approvals }: AgentRun): Approval[] =>
  listOf(pending_approvals as (Approval & { approval_id?: string })[]).flatMap((approval) => {
    const id = approval.id || approval.approval_id;
    return id ? [{ ...approval, id }] : [];
  });

/** A run as the lists of runs show it. */
export interface RunSummary {
  record_id?: string;
  record_title?: string;
  role?: string;
  status?: RunStatus;
  tool_calls?: number;
  artifacts?: number;
  /** Actions that wait for the user: a number, or the actions themselves. */
  pending?: number | unknown[];
  created_at?: string | number;
  final_message?: string;
}

const ROLES: { [role: string]: string } = { pm: 'PM', dev: 'Dev', designer: '设计', ops: '运营', marketing: '市场', founder: '创始人' };

export const roleName = (role = '') => ROLES[role] ?? role;

export const pendingOf = ({ pending }: RunSummary): number => (Array.isArray(pending) ? pending.length : Number(pending) || 0);

export const isAwaiting = (run: RunSummary) => (run.pending === undefined ? run.status === 'awaiting_approval' : pendingOf(run) > 0);
