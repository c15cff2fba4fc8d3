/*
 * Ties the chat about a recording to the detail screen and puts its exchanges into words.
 * `answerText` gives what has been said and `problemOf` why a whole answer is missing; `chatAbout`
 * passes the latter to the chat, along with a reply that joins both. Changes in the chat lead to
 * paced repaints.
 */
import { on } from '../../core';
import { BrokenOff } from '../../core/answers/answer-to';
import { chatOf, type Chat, type Exchange } from '../../core/answers/chat';
import { drawingPaced } from '../../core/ui/drawing-paced';
import { typed } from '../../core/ui/typed';
import { StreamRefused } from '../../net/event-stream';
import { isShown, repaint } from '../shown';

/** The stored name of a question that is typed and not sent yet. */
export const questionKey = (recordId: string) => `ask:${recordId}`;

const repaintSoon = drawingPaced(repaint);
// A change in a chat without a recording, or about one that isn't shown, needs no repaint here.
on('chat-changed', ({ recordId }) => recordId && isShown(recordId) && repaintSoon());
on('sent-elsewhere', repaint);
on('record-deleted', ({ id }) => typed.forget(questionKey(id)));

export const chatAbout = (recordId: string): Chat => chatOf({ replyOf, problemOf }, recordId);

const replyOf = (exchange: Exchange) => [answerText(exchange), problemOf(exchange)].filter(Boolean).join('\n\n');

const SILENCE = '（没有返回内容，请换个问法再试）';
const complaintIn = ([first]: string[]) => `出错：${first || '请稍后再试'}`;
const toRetry = (problem: string) => `${problem}（点此重试）`;

/** The answer so far. */
export function answerText({ state, answer: { text, warnings } }: Exchange): string {
  if (text) return text;
  if (state === 'answered') return SILENCE;
  // Warnings stand in for the text only while the answer is coming. Afterwards `problemOf` reports
  // them, so they don't appear twice.
  return state === 'answering' && warnings.length > 0 ? complaintIn(warnings) : '';
}

/** Why there is no whole answer. */
export function problemOf({ state, error, answer: { text, warnings } }: Exchange): string {
  if (state !== 'unanswered') return '';
  if (error instanceof StreamRefused) return toRetry(`出错：chat ${error.status}`);
  // The browser's message for a lost connection is in English.
  if (error instanceof TypeError) return toRetry('出错：网络不稳');
  // A stream that broke off before any text isn't caught here: it goes on to the last line, where
  // a warning can explain it.
  if (!error || (error instanceof BrokenOff && text)) return toRetry('出错：回答中断');
  if (!(error instanceof BrokenOff)) return toRetry(`出错：${(error as Error).message}`);
  // Only a `BrokenOff` without text gets this far. Its first warning is the reason, and without
  // warnings the user is asked to reword the question.
  return warnings.length > 0 ? toRetry(complaintIn(warnings)) : SILENCE;
}
