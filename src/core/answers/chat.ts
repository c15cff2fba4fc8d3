import { userSignal, whenUserLeaves } from '../../net';
import { perUser } from '../../net/per-user';
import { keepFromRenewal } from '../../net/unrepeatable';
import { emit, on } from '../events';
import { unanswered } from '../service-data/unanswered';
import { announce } from '../ui/announce';
import { answerTo } from './answer-to';
import { nothingYet, type RunProgress } from './progress';

// Questions to the assistant and their answers: the general chat, and one about each recording. A chat is kept for as
// long as the page lives, and its answers go on growing while another screen is shown.

declare module '../events' {
  interface AppEvents {
    /** The chat about this recording has changed; without an id, the general one. */
    'chat-changed': { recordId?: string };
  }
}

export interface Exchange {
  /** The same in every try, so that the service works on the question once. */
  readonly key: string;
  readonly question: string;
  /** Shown as the question. */
  readonly label: string;
  askedAt: number;
  tries: number;
  state: 'unanswered' | 'answering' | 'answered';
  /** The answer so far. */
  answer: RunProgress;
  /** Why there is no whole answer; unknown after a reload of the page. */
  error?: unknown;
}

/** How the screen of a chat words an exchange that has ended. */
interface Wording {
  /** The assistant's turn. An exchange without one is left out of the history that later questions are sent with. */
  replyOf(exchange: Exchange): string;
  problemOf(exchange: Exchange): string;
}

export const MOST_TRIES = 3;
const EARLIER_TURNS = 10;
/** A question that failed so recently is the same one when it is typed again: what the assistant drafts for it is there once. */
const SAME_MS = 10 * 60_000;
const DOUBLE_TAP_MS = 600;

const ageOf = ({ askedAt }: Exchange) => Math.abs(Date.now() - askedAt);

export class Chat {
  exchanges: readonly Exchange[];
  /** In the order in which they ended. */
  private ended: readonly Exchange[];
  /** Keys of questions whose answers haven't been on screen yet. */
  private readonly unseen = new Set<string>();

  constructor(private readonly name: string, private readonly wording: Wording, private readonly recordId?: string) {
    this.exchanges = this.ended = unanswered.of(name).map(({ key, wish: question, label = question, toldAt: askedAt }) =>
      ({ key, question, label, askedAt, tries: 1, state: 'unanswered', answer: nothingYet }));
  }

  get isAnswering(): boolean {
    return this.exchanges.some(({ state }) => state === 'answering');
  }

  /** Resolves once the exchange has ended. Undefined for a double tap, and while the same question is being answered. */
  ask(question: string, label = question): Promise<void> | undefined {
    const alike = this.exchanges.filter((one) => one.question === question);
    if (alike.some((one) => one.state === 'answering' || ageOf(one) < DOUBLE_TAP_MS)) return undefined;
    // After another answer, the same text ("go on") asks for something else.
    const lastAnswer = this.exchanges.map(({ state }) => state).lastIndexOf('answered');
    const again = alike.filter((one) => this.exchanges.indexOf(one) > lastAnswer && ageOf(one) < SAME_MS).at(-1);
    const key = `chat-${Date.now()}-${Math.random().toString(16).slice(2)}`;
    return this.answerLast(again ?? { key, question, label, askedAt: 0, tries: 0, state: 'unanswered', answer: nothingYet });
  }

  /** Has a question answered at the end of the chat. */
  answerLast(exchange: Exchange): Promise<void> {
    this.exchanges = [...this.exchanges.filter((one) => one !== exchange), exchange];
    return this.answer(exchange);
  }

  /** Has a question answered where it stands. */
  async answer(exchange: Exchange): Promise<void> {
    if (exchange.state !== 'unanswered') return;
    const { key, question, label, tries, answer: earlier } = exchange;
    Object.assign(exchange, { askedAt: Date.now(), tries: (tries % MOST_TRIES) + 1, state: 'answering' });
    this.ended = this.ended.filter((one) => one !== exchange);
    const show = (answer: RunProgress) => {
      exchange.answer = answer;
      emit('chat-changed', { recordId: this.recordId });
    };
    show(nothingYet);
    const signal = userSignal();
    unanswered.add(this.name, question, { key, label });
    const request = {
      message: question,
      prior_messages: this.ended.flatMap((one) => this.turnsOf(one)).slice(-EARLIER_TURNS),
      client_request_id: key,
      retry_attempt: exchange.tries - 1,
      record_id: this.recordId,
    };
    try {
      const answer = await answerTo(request, show);
      this.unseen.add(key);
      Object.assign(exchange, { answer, state: 'answered' });
    } catch (error) {
      // A try that got less far takes nothing away.
      const answer = exchange.answer.text.length < earlier.text.length ? earlier : exchange.answer;
      Object.assign(exchange, { answer, error, state: 'unanswered' });
    }
    this.ended = [...this.ended, exchange];
    if (!signal.aborted) this.announceEnd(exchange);
    show(exchange.answer);
  }

  /** The answers are on screen. Until then their questions are stored, for the page may be killed in the background. */
  noteSeen(): void {
    if (this.unseen.size === 0) return;
    for (const { wish, key } of unanswered.of(this.name)) if (this.unseen.delete(key)) unanswered.forget(this.name, wish);
  }

  private turnsOf(exchange: Exchange): object[] {
    const text = this.wording.replyOf(exchange);
    const question = { role: 'user', text: exchange.question, client_request_id: this.recordId ? undefined : exchange.key };
    return text ? [question, { role: 'assistant', text }] : [];
  }

  private announceEnd(exchange: Exchange): void {
    const { replyOf, problemOf } = this.wording;
    const withoutMarkup = (text: string) => text.replace(/\]\([^)]*\)|[[*#`|~]+/g, '');
    announce(exchange.state === 'answered' ? `回答：${withoutMarkup(replyOf(exchange))}` : problemOf(exchange));
  }
}

const chats = perUser(() => new Map<string, Chat>());
keepFromRenewal(() => [...chats().values()].some(({ exchanges }) => exchanges.some(({ answer }) => answer !== nothingYet)));
whenUserLeaves(() => emit('chat-changed', {}));

/** The chat about a recording; without an id, the general one. */
export function chatOf(wording: Wording, recordId?: string): Chat {
  const name = recordId ?? 'chat';
  const chat = chats().get(name) ?? new Chat(name, wording, recordId);
  chats().set(name, chat);
  return chat;
}

on('record-deleted', ({ id }) => {
  unanswered.forget(id);
  chats().delete(id);
});
