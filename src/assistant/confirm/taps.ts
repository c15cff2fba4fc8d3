import { activeView, App, emit, toast } from '../../core';
import { whenUserLeaves } from '../../net';

// The user's taps on drafts that wait, and what they hear of them.

declare module '../../core/app' {
  interface AppState {
    /** Why `_approve` failed last, in words for the user. */
    _lastApproveError?: string;
  }
}

/** It is seen to, or there is a reason why it was of no use. */
interface Tap {
  approved: boolean;
  problem?: string;
  /** The same may go well the next time. */
  mayRetry?: boolean;
}

const taps = new Map<string, Tap>();
whenUserLeaves(() => taps.clear());

export const tapOn = (id: string): Tap | undefined => taps.get(id);

export const isSeenTo = (id: string): boolean => taps.has(id) && !tapOn(id)?.problem;

/** Without a tap, nothing is left to say of it. */
export function setTap(id: string, tap?: Tap): void {
  if (tap) taps.set(id, tap);
  else taps.delete(id);
  emit('approvals-changed');
}

/** Whoever has gone on to another recording's actions must not think that one of those went out. */
export function say(recordId: string, subject: string, said: string, isHere = App.activeId === recordId): void {
  toast(isHere ? said : `「${subject || '待确认'}」${said}`);
}

/** The draft's card says why; whoever has gone on must not believe that it is done. */
export function fail(recordId: string, id: string, subject: string, tap: Tap & { problem: string }): void {
  App._lastApproveError = tap.problem;
  setTap(id, tap);
  if (activeView() !== 'confirm' || App.activeId !== recordId) say(recordId, subject, tap.problem, false);
}
