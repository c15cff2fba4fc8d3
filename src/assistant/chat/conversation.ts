import { announce, define, emit } from '../../core';
import { unanswered } from '../../core/service-data/unanswered';
import { answerTo, askedBefore, type Turn } from '../../core/answers/answer-to';
import { nothingYet, saidBy, type RunProgress } from '../../core/answers/progress';
import { tellAnswer } from '../../core/answers/tell-answer';
import { whenUserLeaves } from '../../net';
import { perUser } from '../../net/per-user';
import { keepFromRenewal } from '../../net/unrepeatable';
import { readDocument } from '../workspace/document-sheet';

// The talk with the assistant. It lives as long as the page; answers go on coming while another screen is shown.

declare module '../../core/events' {
  interface AppEvents {
    'chat-changed': void;
  }
}

interface Asked {
  /** Names the question in every try, so that the service works on it once. */
  key: string;
  question: string;
  /** What the user sees as their question. */
  label: string;
  askedAt: number;
}

export interface Exchange extends Asked {
  attempt: number;
  state: 'answering' | 'answered' | 'failed';
  answer: RunProgress;
  /** The texts of the documents written for the answer; null for one that couldn't be had. */
  documents: Map<string, string | null | undefined>;
}

/** The name of this talk among all that the user has with the assistant. */
export const CHAT = 'chat';

const begin = (asked: Asked): Exchange => ({ ...asked, attempt: 0, state: 'answering', answer: nothingYet, documents: new Map() });

const talk = perUser(() => ({
  exchanges: unanswered.of(CHAT).map(
    ({ key, wish, label = wish, toldAt }): Exchange => ({ ...begin({ key, question: wish, label, askedAt: toldAt }), state: 'failed' }),
  ),
  /** What has been asked and answered, in the order of the answers. */
  history: [] as Turn[],
}));
export const exchangesNow = () => talk().exchanges;
keepFromRenewal(() => exchangesNow().some(({ state, answer }) => state === 'answering' || answer !== nothingYet));

export const BROKEN_OFF = '回复中断，问题和当前内容已保留。';

const MOST_TRIES = 3;
/** Asked again so soon after its answer broke off or the page was killed, it is the same question: what the assistant enters or drafts for it is there once. */
const SAME_MS = 10 * 60_000;
/** A hasty hand taps twice; nobody means to ask the same again so soon. */
const DOUBLE_TAP_MS = 600;

export function sendChat(question: string, { display = question }: { display?: string } = {}): Promise<void> {
  const exchanges = exchangesNow();
  const ageOf = ({ askedAt }: Exchange) => Math.abs(Date.now() - askedAt);
  // On a slow line an impatient hand asks once more: everything would be entered and drafted twice.
  if (exchanges.some((one) => one.question === question && (one.state === 'answering' || ageOf(one) < DOUBLE_TAP_MS))) return Promise.resolve();
  const failed = askedBefore(exchanges, question, ({ state }) => state === 'answered');
  if (failed && ageOf(failed) < SAME_MS) {
    exchanges.push(...exchanges.splice(exchanges.indexOf(failed), 1));
    // Asked once more by hand, it has all its tries again.
    return askAgain(failed, canRetry(failed) ? failed.attempt + 1 : 0);
  }
  const exchange = begin({ key: newKey(), question, label: display, askedAt: Date.now() });
  exchanges.push(exchange);
  return answer(exchange);
}

function newKey(): string {
  const random = crypto.getRandomValues(new Uint32Array(2)).reduce((text, number) => text + number.toString(16), '');
  return `chat-${Date.now()}-${random}`;
}

export const canRetry = ({ state, attempt }: Exchange) => state === 'failed' && attempt + 1 < MOST_TRIES;

export async function retry(exchange: Exchange): Promise<void> {
  if (canRetry(exchange)) await askAgain(exchange, exchange.attempt + 1);
}

function askAgain(exchange: Exchange, attempt: number): Promise<void> {
  Object.assign(exchange, { askedAt: Date.now(), attempt, state: 'answering', documents: new Map() });
  return answer(exchange);
}

async function answer(exchange: Exchange): Promise<void> {
  const { key, question, label, attempt, answer: earlier } = exchange;
  const { history } = talk();
  exchange.answer = nothingYet;
  emit('chat-changed');
  const grown = (answer: RunProgress) => {
    exchange.answer = answer;
    loadDocuments(exchange);
    emit('chat-changed');
  };
  const asked = { message: question, prior_messages: history, retry_attempt: attempt };
  const whole = await answerTo(asked, { talk: CHAT, key, label, grown }).catch(() => undefined);
  exchange.state = whole ? 'answered' : 'failed';
  if (whole) {
    exchange.answer = whole;
    history.push({ role: 'user', text: question, client_request_id: key }, { role: 'assistant', text: saidBy(whole) });
  } else if (exchange.answer.text.length < earlier.text.length) {
    // A try that didn't get as far takes nothing away.
    exchange.answer = earlier;
  }
  if (whole) tellAnswer(saidBy(whole));
  else if (exchangesNow().includes(exchange)) announce(BROKEN_OFF);
  emit('chat-changed');
}

export const isReadable = (path: string) => /\.(md|txt)$/i.test(path);

function loadDocuments({ answer: { steps }, documents }: Exchange): void {
  for (const { path } of steps) {
    if (!path || !isReadable(path) || documents.has(path)) continue;
    documents.set(path, undefined);
    void readDocument(path)
      .then((text) => documents.set(path, text), () => documents.set(path, null))
      .then(() => emit('chat-changed'));
  }
}

whenUserLeaves(() => emit('chat-changed'));

define({ sendChat });
