import { define, emit } from '../../core';
import { typed } from '../../core/typed';
import { API, whenUserLeaves } from '../../net';
import { streamEvents } from '../../net/event-stream';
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

/** What has been asked and answered, in the order of the answers. */
let history: Turn[] = [];
let talk = new AbortController();

const EARLIER_TURNS = 10;
export const MOST_TRIES = 3;
/** The question that the user has written last, while it has no answer: a killed page doesn't lose it. */
export const UNANSWERED = 'unanswered question';
/** A hasty hand taps twice; nobody means to ask the same again so soon. */
const DOUBLE_TAP_MS = 600;

export function sendChat(question: string, { display = question }: { display?: string } = {}): Promise<void> {
  const newest = exchanges.at(-1);
  if (newest?.question === question && Date.now() - newest.askedAt < DOUBLE_TAP_MS) return Promise.resolve();
  const random = crypto.getRandomValues(new Uint32Array(2)).reduce((text, number) => text + number.toString(16), '');
  const exchange: Exchange = { key: `chat-${Date.now()}-${random}`, question, label: display, askedAt: Date.now(), attempt: 0, state: 'answering', answer: nothingYet, documents: new Map() };
  exchanges.push(exchange);
  return answer(exchange);
}

export function retry(exchange: Exchange): void {
  if (exchange.state !== 'failed' || exchange.attempt + 1 >= MOST_TRIES) return;
  Object.assign(exchange, { attempt: exchange.attempt + 1, state: 'answering', answer: nothingYet });
  void answer(exchange);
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
  if (concluded) {
    exchange.answer = concluded;
    if (typed.text(UNANSWERED) === question) typed.forget(UNANSWERED);
    history.push({ role: 'user', text: question, client_request_id: key }, { role: 'assistant', text: saidBy(concluded) });
  }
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

/** The next user sees nothing of this talk, and no late answer joins theirs. */
whenUserLeaves(() => {
  talk.abort();
  talk = new AbortController();
  exchanges.length = 0;
  history = [];
  emit('chat-changed');
});

define({ sendChat });
