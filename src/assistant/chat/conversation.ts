import { define, emit } from '../../core';
import { typed } from '../../core/typed';
import { API, whenUserLeaves } from '../../net';
import { streamEvents } from '../../net/event-stream';
import { keepFromRenewal } from '../../net/unrepeatable';
import { conclude, fold, nothingYet, saidBy, type RunProgress } from '../runs/progress';
import { readDocument } from '../workspace/document-sheet';

// The talk with the assistant. It lives as long as the page; answers go on coming while another screen is shown.

declare module '../../core/events' {
  interface AppEvents {
    'chat-changed': void;
  }
}

export interface Exchange {
  /** Names the question in every try, so that the service works on it once. */
  key: string;
  question: string;
  /** What the user sees as their question. */
  label: string;
  askedAt: number;
  attempt: number;
  state: 'answering' | 'answered' | 'failed';
  answer: RunProgress;
  /** The texts of the documents written for the answer; null for one that couldn't be had. */
  documents: Map<string, string | null | undefined>;
}

interface Turn {
  role: 'user' | 'assistant';
  text: string;
  client_request_id?: string;
}

export const exchanges: Exchange[] = [];
keepFromRenewal(() => exchanges.length > 0);

/** What has been asked and answered, in the order of the answers. */
let history: Turn[] = [];
let talk = new AbortController();

const EARLIER_TURNS = 10;
const MOST_TRIES = 3;
/** The question that the user has written last, while it has no answer: a killed page doesn't lose it. */
export const UNANSWERED = 'unanswered question';
/** The key of the question asked last, then the question, while it has no answer. */
const ASKED = 'asked question';
/** Asked again so soon after its answer broke off or the page was killed, it is the same question: what the assistant enters or drafts for it is there once. */
const SAME_MS = 10 * 60_000;
/** A hasty hand taps twice; nobody means to ask the same again so soon. */
const DOUBLE_TAP_MS = 600;

export function sendChat(question: string, { display = question }: { display?: string } = {}): Promise<void> {
  const newest = exchanges.at(-1);
  if (newest?.question === question && Date.now() - newest.askedAt < DOUBLE_TAP_MS) return Promise.resolve();
  // On a slow line an impatient hand asks once more: everything would be entered and drafted twice.
  if (exchanges.some((one) => one.question === question && one.state === 'answering')) return Promise.resolve();
  if (newest?.question === question && canRetry(newest) && Date.now() - newest.askedAt < SAME_MS) return retry(newest);
  const earlier = interruptedKey(question);
  const key = earlier ?? newKey();
  const exchange: Exchange = { key, question, label: display, askedAt: Date.now(), attempt: earlier ? 1 : 0, state: 'answering', answer: nothingYet, documents: new Map() };
  exchanges.push(exchange);
  typed.set(ASKED, `${key} ${question}`);
  return answer(exchange);
}

function newKey(): string {
  const random = crypto.getRandomValues(new Uint32Array(2)).reduce((text, number) => text + number.toString(16), '');
  return `chat-${Date.now()}-${random}`;
}

function interruptedKey(question: string): string | undefined {
  const [key = ''] = typed.text(ASKED).split(' ', 1);
  const isSame = typed.text(ASKED) === `${key} ${question}` && Date.now() - Number(key.split('-')[1]) < SAME_MS;
  return isSame && !exchanges.some((exchange) => exchange.key === key) ? key : undefined;
}

export const canRetry = ({ state, attempt }: Exchange) => state === 'failed' && attempt + 1 < MOST_TRIES;

export async function retry(exchange: Exchange): Promise<void> {
  if (!canRetry(exchange)) return;
  Object.assign(exchange, { askedAt: Date.now(), attempt: exchange.attempt + 1, state: 'answering', answer: nothingYet });
  await answer(exchange);
}

async function answer(exchange: Exchange): Promise<void> {
  const { key, question, attempt } = exchange;
  const { signal } = talk;
  emit('chat-changed');
  const request = { message: question, role: 'founder', prior_messages: history.slice(-EARLIER_TURNS), client_request_id: key, retry_attempt: attempt };
  let isWhole = true;
  try {
    for await (const event of streamEvents(API.agentChat, request, { idempotencyKey: key, signal })) {
      exchange.answer = fold(exchange.answer, event);
      loadDocuments(exchange);
      emit('chat-changed');
    }
  } catch {
    isWhole = false;
  }
  if (signal.aborted) return;
  // What comes after the final answer isn't missed when the connection breaks.
  const concluded = isWhole || exchange.answer.isFinal ? conclude(exchange.answer) : undefined;
  exchange.state = concluded ? 'answered' : 'failed';
  // After the last try, whoever asks again begins anew.
  if ((concluded || attempt + 1 >= MOST_TRIES) && typed.text(ASKED) === `${key} ${question}`) typed.forget(ASKED);
  if (concluded) {
    exchange.answer = concluded;
    if (typed.text(UNANSWERED) === question) typed.forget(UNANSWERED);
    history.push({ role: 'user', text: question, client_request_id: key }, { role: 'assistant', text: saidBy(concluded) });
  }
  emit('chat-changed');
  if (exchange.answer.steps.some(({ isPending }) => isPending)) emit('drafts-changed');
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

/** The next user sees nothing of this talk, and no late answer joins theirs. */
whenUserLeaves(() => {
  talk.abort();
  talk = new AbortController();
  exchanges.length = 0;
  history = [];
  emit('chat-changed');
});

define({ sendChat });
