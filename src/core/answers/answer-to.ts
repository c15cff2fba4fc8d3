import { API, userSignal } from '../../net';
import { streamEvents } from '../../net/event-stream';
import { emit } from '../events';
import { conclude, fold, nothingYet, withLastTextFinal, type RunProgress } from './progress';

/** The body of a request, without the role. */
interface Question {
  message: string;
  prior_messages: object[];
  /** The same in every try, so that the service works on the question once. */
  client_request_id: string;
  record_id?: string;
  retry_attempt?: number;
}

/** The stream ended without an answer. */
export class BrokenOff extends Error {}

/** Gives the whole answer, and `show` each state before. Rejects when the stream broke off, or the user has left. */
export async function answerTo(question: Question, show: (answer: RunProgress) => void): Promise<RunProgress> {
  const signal = userSignal();
  const options = { idempotencyKey: question.client_request_id, signal };
  let answer = nothingYet;
  try {
    for await (const event of streamEvents(API.agentChat, { role: 'founder', ...question }, options)) show((answer = fold(answer, event)));
  } catch (error) {
    // A connection that breaks after the final answer costs nothing.
    if (signal.aborted || !answer.isFinal) throw error;
  } finally {
    if (!signal.aborted && answer.steps.length > 0) emit('assistant-worked');
    if (!signal.aborted && answer.steps.some(({ isPending }) => isPending)) emit('drafts-changed');
  }
  const whole = conclude(question.record_id ? withLastTextFinal(answer) : answer);
  if (!whole) throw new BrokenOff();
  return whole;
}
