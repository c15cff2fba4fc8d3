// The user's decision on a draft, and its outcome. A draft without a decision waits for the user.

export interface Decision {
  /** `going`: sent to the service. `unknown`: its answer was lost, or it is to be sent again. `gone`: the draft no longer exists. */
  state: 'going' | 'unknown' | 'sent' | 'refused' | 'gone';
  approved: boolean;
  /** Drafts of the same recording with the same deed are one action. */
  deed: string;
  /** The draft is refused in favour of another one with the same deed, and never offered again. */
  isCopy?: boolean;
  subject: string;
  /** The text that is being sent. Of a draft that is gone, perhaps unsent: the user's own text. */
  body?: string;
  /**
   * The outcome is concluded from the list of runs, not from an answer: the user may have decided otherwise on another device,
   * and some services don't list a draft while they try to send it.
   */
  isGuess?: true;
  /** Why the draft is gone, or may not have been carried out, as the service words it. */
  reason?: string;
  /** The approved action has written a document. */
  hasMade?: boolean;
  /** Idempotency key of the request. */
  key: string;
  toldAt: number;
}

/** `no`: refused, the draft waits as before. `over`: the draft has expired. `lost`: no answer, or one of a gateway. */
export type Answer = 'yes' | 'no' | 'over' | 'lost';

/** State of a draft in the list of runs. `ended`: its run was broken off or deleted, and the draft with it. */
export type Listed = 'waits' | 'decided' | 'ended';

/** The longest time that the service works on a decision. */
const MOST_WORK_MS = 60_000;

/** The longest time that a page waits for the answer to a decision. */
const MOST_WAIT_MS = 30_000;

export const isOutcomeOpen = (decision?: Decision): boolean => decision?.state === 'going' || decision?.state === 'unknown';

/** Whether the outcome is open, or so new a conclusion that it may be taken back. */
export const mayChange = (decision: Decision, now: number): boolean =>
  isOutcomeOpen(decision) || (decision.isGuess === true && now - decision.toldAt < 2 * MOST_WORK_MS);

const carriedOut = (decision: Decision): Decision => ({ ...decision, state: decision.approved ? 'sent' : 'refused' });

/**
 * Whether a decision may be sent to the service. `others` are the decisions on other drafts of the same action: while one
 * of them may be going out, this draft can't be approved. A draft that may be going out itself can't be decided again.
 */
export function mayDecide(approved: boolean, decision: Decision | undefined, others: Decision[]): boolean {
  if (decision) return !approved && !decision.approved && decision.state === 'unknown';
  return !approved || !others.some((other) => other.approved && isOutcomeOpen(other));
}

/** `now` is the stored decision when the answer arrives: another window may have learnt the outcome, or decided again. */
export function afterAnswer(sent: Decision, answer: Answer, now: Decision | undefined): Decision | undefined {
  if (answer === 'yes') return { ...carriedOut(sent), body: undefined };
  if (now?.key !== sent.key || (answer === 'lost' && !isOutcomeOpen(now))) return now;
  // A copy that the service has not dropped is refused again, never offered.
  if (answer === 'lost' || sent.isCopy) return { ...sent, state: 'unknown' };
  return answer === 'over' ? { ...sent, state: 'gone' } : undefined;
}

/** `readAt`: when the list of runs was requested. */
export function afterRead(decision: Decision | undefined, listed: Listed, readAt: number): Decision | undefined {
  if (!decision || !(isOutcomeOpen(decision) || decision.isGuess)) return decision;
  const age = readAt - decision.toldAt;
  const isOlder = age < 0 && age > -MOST_WORK_MS;
  const isBeingAnswered = decision.state === 'going' && Math.abs(age) < MOST_WAIT_MS;
  if (isOlder || isBeingAnswered) return decision;
  if (listed === 'waits') {
    if (Math.abs(age) <= MOST_WORK_MS) return decision;
    // An approval that was not carried out is the user's to repeat; a refusal is sent again.
    return decision.approved ? undefined : { ...decision, state: 'unknown', isGuess: undefined };
  }
  const concluded: Decision = { ...(listed === 'ended' ? { ...decision, state: 'gone' } : carriedOut(decision)), isGuess: true };
  // The run of a sent draft may be deleted later.
  const isKnown = decision.isGuess && (listed === 'ended' || concluded.state === decision.state);
  return isKnown ? decision : concluded;
}
