import { expect, test } from 'vitest';
import { afterAnswer, afterRead, isOutcomeOpen, mayDecide, type Answer, type Decision, type Listed } from './decision';

const SECOND = 1000;

/** Random numbers that are the same in each run. */
function dice(seed: number): (sides: number) => number {
  let state = seed + 1;
  return (sides) => (state = (state * 48_271) % 2_147_483_647) % sides;
}

interface Draft {
  listed?: Listed;
  /** The mail is being sent. A refusal is accepted all the same, and doesn't stop it. */
  isAtWork?: boolean;
  timesSent: number;
  decision?: Decision;
}

/**
 * Simulates a user who decides on the drafts of one action, and a slow service whose replies may get lost. Some services take
 * a draft off their list while they send it. When the mail server doesn't answer, they list it again.
 */
function play(seed: number): Draft[] {
  const roll = dice(seed);
  const steps: { at: number; step: () => void }[] = [];
  let now = 0;
  const after = (ms: number, step: () => void) => void steps.push({ at: now + ms, step });
  const some = (seconds: number) => roll(seconds * SECOND);
  const drafts = Array.from({ length: 1 + roll(3) }, (): Draft => ({ timesSent: 0 }));
  const hidesSending = roll(2) === 0;

  const decide = (draft: Draft, approved: boolean, answer: (said: Answer) => void) => {
    if (draft.listed !== 'waits') return answer(draft.listed === 'ended' ? 'over' : 'no');
    if (!approved) return (draft.listed = 'decided'), answer('yes');
    if (draft.isAtWork) return answer('no');
    draft.isAtWork = true;
    if (hidesSending) draft.listed = 'decided';
    after(some(hidesSending ? 90 : 35), () => {
      draft.isAtWork = false;
      if (hidesSending && roll(2)) return (draft.listed = 'waits'), answer('no');
      draft.timesSent++;
      draft.listed = 'decided';
      answer('yes');
    });
  };

  const tell = (draft: Draft, approved: boolean, isCopy?: boolean) => {
    const state = isCopy ? 'unknown' : 'going';
    const told: Decision = { state, approved, isCopy, deed: '', subject: '', key: `${now} ${roll(1e9)}`, toldAt: now };
    draft.decision = told;
    let isHeard = false;
    const hear = (answer: Answer) => {
      if (!isHeard) draft.decision = afterAnswer(told, answer, draft.decision);
      isHeard = true;
    };
    after(30 * SECOND, () => hear('lost'));
    if (roll(4) === 0) return after(some(5), () => hear('lost'));
    after(some(20), () => decide(draft, approved, (said) => after(some(20), () => hear(roll(3) ? said : 'lost'))));
  };

  const read = () => {
    const readAt = now;
    after(some(10), () => {
      const seen = drafts.map(({ listed }) => listed);
      after(some(10), () => drafts.forEach((draft, index) => {
        if (seen[index]) draft.decision = afterRead(draft.decision, seen[index], readAt);
        if (seen[index] === 'waits' && draft.decision && mayDecide(false, draft.decision, [])) tell(draft, false, draft.decision.isCopy);
      }));
    });
  };

  const tap = () => {
    const draft = drafts[roll(drafts.length)]!;
    const others = drafts.filter((other) => other !== draft);
    const decisions = others.flatMap(({ decision }) => decision ?? []);
    const approved = roll(3) > 0;
    // The card warns of an action that has gone out: this user heeds it.
    const isWarned = approved && decisions.some(({ state }) => state === 'sent');
    // The list is read again before a decision is sent.
    if (draft.listed !== 'waits' || isWarned || !mayDecide(approved, draft.decision, decisions)) return;
    for (const other of others) if (other.listed === 'waits' && mayDecide(false, other.decision, [])) tell(other, false, true);
    tell(draft, approved);
  };

  for (const draft of drafts) {
    after(some(60), () => (draft.listed = 'waits'));
    if (roll(3) === 0) after(some(200), () => draft.listed === 'waits' && !draft.isAtWork && (draft.listed = 'ended'));
  }
  for (let taps = 0; taps < 12; taps++) after(some(300), tap);
  for (let reads = 0; reads < 30; reads++) after(some(400), read);
  // Later reads find out every outcome.
  for (let reads = 0; reads < 40; reads++) after((400 + 65 * reads) * SECOND, read);
  while (steps.length) {
    steps.sort((one, other) => one.at - other.at);
    const { at, step } = steps.shift()!;
    now = at;
    step();
  }
  return drafts;
}

test('with late and lost replies, an action goes out at most once, and each draft ends in the state that the service has', () => {
  const ends: { [end: string]: number } = {};
  for (let seed = 0; seed < 8000; seed++) {
    const drafts = play(seed);
    const sent = drafts.reduce((sum, { timesSent }) => sum + timesSent, 0);
    if (sent > 1) expect.fail(`seed ${seed}: ${JSON.stringify(drafts)}`);
    for (const { decision, timesSent, listed } of drafts) {
      const end = decision?.state ?? 'waits';
      ends[end] = (ends[end] ?? 0) + 1;
      const isAsListed = (end !== 'refused' || listed === 'decided') && (end !== 'gone' || listed === 'ended');
      // Listed again and ended between two reads: to the user, the draft may have been sent.
      const mayBeSent = listed === 'ended' && decision?.isGuess;
      const isTrue = !isOutcomeOpen(decision) && (end === 'sent' ? timesSent > 0 || mayBeSent : timesSent === 0) && isAsListed;
      if (!isTrue) expect.fail(`seed ${seed}: ${JSON.stringify(drafts)}`);
    }
  }
  // Each end is met often enough to say something.
  expect(Object.values(ends).filter((times) => times > 100)).toHaveLength(4);
  expect(Object.keys(ends).sort()).toEqual(['gone', 'refused', 'sent', 'waits']);
});
