import { emit, on } from '../../core';
import { typed } from '../../core/typed';
import { unanswered } from '../../core/unanswered';
import { API, listOf, whenUserLeaves } from '../../net';
import { streamEvents, StreamRefused } from '../../net/event-stream';
import { keepFromRenewal } from '../../net/unrepeatable';
import { repaint } from '../shown';

// Questions about one recording and their answers, kept for as long as the page lives. An answer belongs to its
// recording's conversation, so it goes on growing there while another one is on screen.

export interface Source {
  id: string;
  title?: string;
}

export interface Entry {
  role: 'user' | 'assistant';
  text: string;
  sources?: Source[];
  /** The question of an answer that failed: a tap asks again. */
  retry?: string;
}

export interface Conversation {
  entries: Entry[];
  isAnswering: boolean;
}

const conversations = new Map<string, Conversation>();
keepFromRenewal(() => [...conversations.values()].some(({ entries }) => entries.length > 0));
whenUserLeaves(() => conversations.clear());

export function conversationOf(recordId: string): Conversation {
  let conversation = conversations.get(recordId);
  if (!conversation) conversations.set(recordId, (conversation = { entries: interrupted(recordId), isAnswering: false }));
  return conversation;
}

/** Questions whose answers an earlier page didn't live to see. */
const interrupted = (recordId: string): Entry[] =>
  unanswered.of(recordId).flatMap(({ wish }) => [{ role: 'user', text: wish }, { role: 'assistant', text: failure('回答中断'), retry: wish }]);

const failure = (reason: string) => `出错：${reason}（点此重试）`;

/** Under this name a question that isn't sent yet is kept, also when the page is killed. */
export const draftOf = (recordId: string) => `ask:${recordId}`;

on('record-deleted', ({ id }) => {
  typed.forget(draftOf(id));
  unanswered.forget(id);
  conversations.delete(id);
});

const EARLIER_TURNS = 10;

/** False when the question has to wait: an answer is still coming. */
export function ask(recordId: string, question: string): boolean {
  const conversation = conversationOf(recordId);
  if (conversation.isAnswering || !question) return false;
  const earlier = conversation.entries.slice(-EARLIER_TURNS).map(({ role, text }) => ({ role, text }));
  const key = unanswered.tell(recordId, question);
  const answer: Entry = { role: 'assistant', text: '', sources: [] };
  conversation.entries.push({ role: 'user', text: question }, answer);
  conversation.isAnswering = true;
  repaint();
  void receive(answer, { message: question, role: 'founder', prior_messages: earlier, record_id: recordId, client_request_id: key }).finally(() => {
    conversation.isAnswering = false;
    if (!answer.retry && conversations.get(recordId) === conversation) unanswered.forget(recordId, question);
    repaint();
  });
  return true;
}

async function receive(answer: Entry, request: { message: string; client_request_id: string; [field: string]: unknown }): Promise<void> {
  let hasDrafted = false;
  try {
    for await (const { name, data } of streamEvents(API.agentChat, request, { idempotencyKey: request.client_request_id })) {
      if (name === 'tool_result' && data.pending) hasDrafted = true;
      if (name === 'text_delta' && data.delta) answer.text += data.delta;
      else if (name === 'tool_result' && data.sources) answer.sources!.push(...listOf(data.sources));
      else if (name === 'error' && !answer.text) answer.text = `出错：${data.message || '请稍后再试'}`;
      else continue;
      repaint();
    }
    answer.text ||= '（没有返回内容，请换个问法再试）';
  } catch (error) {
    answer.text = failure(reasonOf(error));
    answer.retry = request.message;
  }
  if (hasDrafted) emit('drafts-changed');
}

function reasonOf(error: unknown): string {
  if (error instanceof StreamRefused) return `chat ${error.status}`;
  // The browser words a lost connection in English.
  return error instanceof TypeError ? '网络不稳' : (error as Error).message;
}
