/*
 * Clicks real buttons and compares what reaches sendChat, which is defined only after the first
 * click.
 */
import { html, render } from 'lit-html';
import { expect, test } from 'vitest';
import { define } from '../app';
import { installAskControls } from './ask-controls';

/**
 * A timer runs after the pending promise callbacks, so their effects are visible once this
 * resolves.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test('a question asked before the assistant is loaded is asked once it is', async () => {
  render(
    html`<button data-kx-ask="列出所有待办，标注负责人" data-kx-return="memory">提取待办</button>
      <button data-kx-ask="总结昨天的会">总结昨天的会</button>
      <button data-kx-ask="">打开对话</button>`,
    document.body,
  );
  installAskControls();
  const [ask, plain, open] = [...document.querySelectorAll('button')];
  ask!.click();
  expect(window.__kxChatReturn).toBe('memory');
  await settled();

  const asked: unknown[] = [];
  define({ sendChat: (...question) => asked.push(question) });
  await settled();
  plain!.click();
  open!.click();
  await settled();
  expect(window.__kxChatReturn).toBe('');
  // The second question equals its label, so it has no display text; the empty one asks nothing.
  expect(asked).toEqual([['列出所有待办，标注负责人', { display: '提取待办' }], ['总结昨天的会', undefined]]);
});
