import { API, userSignal } from '../../net';
import { streamEvents } from '../../net/event-stream';
import { emit } from '../events';
import { unanswered } from '../service-data/unanswered';
import { conclude, fold, nothingYet, withLastWord, type RunProgress } from './progress';

// What every talk with the assistant has in common, in the chat or about a recording.

export interface Turn {
  role: 'user' | 'assistant';
  text: string;
  /** Of a question. */
  client_request_id?: string;
}

export interface Question {
  message: string;
  /** What was said before, the latest last. */
  prior_messages: Turn[];
  /** The recording that it is about. */
  record_id?: string;
  retry_attempt?: number;
}

interface Asking {
  /** The talk that the question belongs to. */
  talk: string;
  /** Names the question in every try, so that the service works on it once. */
  key: string;
  /** What the user sees as their question, where that differs. */
  label?: string;
  /** Hears how the answer grows. */
  grown: (answer: RunProgress) => void;
}

/** The stream ended like a whole one, but without an answer. */
export class BrokenOff extends Error {}

const EARLIER_TURNS = 10;

/** The keys of questions whose answers nobody has looked at yet. */
const unseen = new Set<string>();

/** The answers of a talk are before the user's eyes. Until then its questions outlive the page, which may be killed in the background. */
export function noteSeen(talk: string): void {
  if (unseen.size === 0) return;
  for (const { wish, key } of unanswered.of(talk)) if (unseen.delete(key)) unanswered.forget(talk, wish);
}

/** Asks the assistant. Gives the whole answer, and rejects when it broke off before that or the user has left. */
export async function answerTo(question: Question, { talk, key, label, grown }: Asking): Promise<RunProgress> {
  const signal = userSignal();
  unanswered.tell(talk, question.message, { key, label });
  const asked = { ...question, prior_messages: question.prior_messages.slice(-EARLIER_TURNS), role: 'founder', client_request_id: key };
  let answer = nothingYet;
  try {
    for await (const event of streamEvents(API.agentChat, asked, { idempotencyKey: key, signal })) {
      grown((answer = fold(answer, event)));
    }
  } catch (error) {
    // What comes after the final answer isn't missed when the connection breaks.
    if (signal.aborted || !answer.isFinal) throw error;
  } finally {
    if (!signal.aborted && answer.steps.length > 0) emit('assistant-worked');
    if (!signal.aborted && answer.steps.some(({ isPending }) => isPending)) emit('drafts-changed');
  }
  const whole = conclude(question.record_id ? withLastWord(answer) : answer);
  if (!whole) throw new BrokenOff();
  unseen.add(key);
  return whole;
}

/**
 * What the same words ask again: a question that has failed. Once another one has been answered since, they ("go on")
 * ask for something else.
 */
export function askedBefore<Asked extends { question: string }>(asked: Asked[], question: string, isAnswered: (one: Asked) => boolean): Asked | undefined {
  const since = asked.slice(asked.map(isAnswered).lastIndexOf(true) + 1);
  return since.filter((one) => one.question === question).at(-1);
}
