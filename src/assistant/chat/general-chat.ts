/*
 * Supplies the general chat with its reply and failure texts, and offers asking it as the
 * operation `sendChat`.
 */
import { define } from '../../core';
import { chatOf } from '../../core/answers/chat';
import { saidBy } from '../../core/answers/progress';

export const BROKEN_OFF = '回复中断，问题和当前内容已保留。';

/**
 * Until an answer is complete, its reply is empty.
 */
export const generalChat = () =>
  chatOf({ replyOf: ({ state, answer }) => (state === 'answered' ? saidBy(answer) : ''), problemOf: () => BROKEN_OFF });

define({
  async sendChat(question, { display } = {}) {
    await generalChat().ask(question, display);
  },
});
