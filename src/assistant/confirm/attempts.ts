import { activeView, App, emit, toast } from '../../core';
import { whenUserLeaves } from '../../net';

// The user's attempts at deciding on drafts: under way, or failed.

declare module '../../core/app' {
  interface AppState {
    /** Why `_approve` failed last, as a text for the user. */
    _lastApproveError?: string;
  }
}

/** Under way until it has a problem. */
interface Attempt {
  approved: boolean;
  problem?: string;
  /** The same decision may succeed the next time. */
  mayRetry?: boolean;
}

const attempts = new Map<string, Attempt>();
whenUserLeaves(() => attempts.clear());

export const attemptOn = (id: string): Attempt | undefined => attempts.get(id);

export const isBeingDecided = (id: string): boolean => attempts.has(id) && !attemptOn(id)?.problem;

export function setAttempt(id: string, attempt?: Attempt): void {
  if (attempt) attempts.set(id, attempt);
  else attempts.delete(id);
  emit('approvals-changed');
}

/** Names the draft unless its recording is open: the text must not seem to be about a draft of another one. */
export function toastAbout(recordId: string, subject: string, text: string, isHere = App.activeId === recordId): void {
  toast(isHere ? text : `「${subject || '待确认'}」${text}`);
}

/** The card of the draft shows the problem. On any other screen, a toast does. */
export function showFailure(recordId: string, id: string, subject: string, attempt: Attempt & { problem: string }): void {
  App._lastApproveError = attempt.problem;
  setAttempt(id, attempt);
  if (activeView() !== 'confirm' || App.activeId !== recordId) toastAbout(recordId, subject, attempt.problem, false);
}
