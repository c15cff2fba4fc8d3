import { announce, on } from '../../core';
import { answerTo, askedBefore, BrokenOff } from '../../core/answers/answer-to';
import { nothingYet, type RunProgress } from '../../core/answers/progress';
import { tellAnswer } from '../../core/answers/tell-answer';
import { typed } from '../../core/ui/typed';
import { drawingPaced } from '../../core/ui/drawing-paced';
import { unanswered } from '../../core/service-data/unanswered';
import { newKey, whenUserLeaves } from '../../net';
import { StreamRefused } from '../../net/event-stream';
import { keepFromRenewal } from '../../net/unrepeatable';
import { repaint } from '../shown';

// Questions about one recording and their answers, kept for as long as the page lives. An answer belongs to its
// recording's conversation, so it goes on growing there while another one is on screen.

export interface Exchange {
  question: string;
  /** Names the question in every try, so that the service works on it once. */
  key: string;
  /** As far as it has come. */
  answer: RunProgress;
  /** Why there is no whole answer: a tap asks again. */
  problem?: string;
}

export interface Conversation {
  exchanges: Exchange[];
  isAnswering: boolean;
}

const conversations = new Map<string, Conversation>();
keepFromRenewal(() => [...conversations.values()].some(({ exchanges }) => exchanges.length > 0));
whenUserLeaves(() => conversations.clear());

export function conversationOf(recordId: string): Conversation {
  let conversation = conversations.get(recordId);
  if (!conversation) conversations.set(recordId, (conversation = { exchanges: interrupted(recordId), isAnswering: false }));
  return conversation;
}

const begin = (question: string, key = newKey()): Exchange => ({ question, key, answer: nothingYet });

/** Questions whose answers an earlier page didn't live to see. */
const interrupted = (recordId: string): Exchange[] => unanswered.of(recordId).map(({ wish, key }) => ({ ...begin(wish, key), problem: failure(BROKEN_OFF) }));

const BROKEN_OFF = '回答中断';
const failure = (reason: string) => `出错：${reason}（点此重试）`;

/** Under this name a question that isn't sent yet is kept, also when the page is killed. */
export const draftOf = (recordId: string) => `ask:${recordId}`;

on('sent-elsewhere', repaint);

on('record-deleted', ({ id }) => {
  typed.forget(draftOf(id));
  unanswered.forget(id);
  conversations.delete(id);
});

const turnsOf = (exchange: Exchange) => [
  { role: 'user' as const, text: exchange.question },
  { role: 'assistant' as const, text: [saidIn(exchange), exchange.problem].filter(Boolean).join('\n\n') },
];

/** Asks, or has what `failed` answered after all. False when the question has to wait: an answer is still coming. */
export function ask(recordId: string, question: string, failed?: Exchange): boolean {
  const conversation = conversationOf(recordId);
  if (conversation.isAnswering || !question) return false;
  const again = failed ?? askedBefore(conversation.exchanges, question, ({ problem }) => !problem);
  // Asked again, it stands where its answer will.
  const earlier = conversation.exchanges.filter((one) => one !== again);
  const exchange = begin(question, again?.key);
  Object.assign(conversation, { exchanges: [...earlier, exchange], isAnswering: true });
  repaint();
  void receive(recordId, exchange, earlier).finally(() => {
    conversation.isAnswering = false;
    repaint();
  });
  return true;
}

const repaintSoon = drawingPaced(repaint);

async function receive(recordId: string, exchange: Exchange, earlier: Exchange[]): Promise<void> {
  const { question, key } = exchange;
  const asked = { message: question, prior_messages: earlier.flatMap(turnsOf), record_id: recordId };
  const grown = (answer: RunProgress) => {
    exchange.answer = answer;
    repaintSoon();
  };
  try {
    const whole = await answerTo(asked, { talk: recordId, key, grown });
    exchange.answer = { ...whole, text: whole.text || SILENCE };
    tellAnswer(saidIn(exchange));
  } catch (error) {
    exchange.problem = problemOf(error, exchange.answer);
    if (conversations.get(recordId)?.exchanges.includes(exchange)) announce(exchange.problem);
  }
}

const SILENCE = '（没有返回内容，请换个问法再试）';

function problemOf(error: unknown, { text, warnings }: RunProgress): string {
  if (error instanceof StreamRefused) return failure(`chat ${error.status}`);
  // The browser words a lost connection in English.
  if (error instanceof TypeError) return failure('网络不稳');
  if (!(error instanceof BrokenOff)) return failure((error as Error).message);
  if (text) return failure(BROKEN_OFF);
  return warnings.length ? failure(complaintIn(warnings)) : SILENCE;
}

const complaintIn = ([first]: string[]) => first || '请稍后再试';

/** What the assistant says so far. */
export const saidIn = ({ answer: { text, warnings }, problem }: Exchange) => text || (warnings.length && !problem ? `出错：${complaintIn(warnings)}` : '');
