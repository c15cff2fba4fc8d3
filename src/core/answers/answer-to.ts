import { API, userSignal } from '../../net';
import { streamEvents } from '../../net/event-stream';
import { emit } from '../events';
import { conclude, fold, nothingYet, type RunProgress } from './progress';

interface Turn {
  role: 'user' | 'assistant';
  text: string;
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
  /** Names the question in every try, so that the service works on it once. */
  key: string;
  /** Hears how the answer grows. */
  grown: (answer: RunProgress) => void;
}

/** The stream ended like a whole one, but without an answer. */
export class BrokenOff extends Error {}

/** Asks the assistant. Gives the whole answer, and rejects when it broke off before that or the user has left. */
export async function answerTo(question: Question, { key, grown }: Asking): Promise<RunProgress> {
  const signal = userSignal();
  let answer = nothingYet;
  try {
    for await (const event of streamEvents(API.agentChat, { ...question, role: 'founder', client_request_id: key }, { idempotencyKey: key, signal })) {
      grown((answer = fold(answer, event)));
    }
  } catch (error) {
    // What comes after the final answer isn't missed when the connection breaks.
    if (signal.aborted || !answer.isFinal) throw error;
  } finally {
    if (!signal.aborted && answer.steps.length > 0) emit('assistant-worked');
    if (!signal.aborted && answer.steps.some(({ isPending }) => isPending)) emit('drafts-changed');
  }
  const whole = conclude(answer);
  if (!whole) throw new BrokenOff();
  return whole;
}
