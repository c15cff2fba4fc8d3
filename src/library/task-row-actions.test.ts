/*
 * Runs 'remove' on import rows and checks which tasks reach imports.act. Only a task from the card
 * without a recId should ask first; the other two must pass without a dialog.
 */
import { html, render } from 'lit-html';
import { expect, test, vi } from 'vitest';
import { imports, type ImportTaskView } from '../imports';
import { runTaskAction } from './task-row-actions';
import { importRow } from './task-rows';

test('a recording from the card that the service doesn’t have is deleted only after a confirmation', async () => {
  // The question is asked only while activeView() is 'rec'; otherwise it counts as declined.
  render(html`<section class="phone-view active" data-proto-state="rec"></section>`, document.body);
  const act = vi.spyOn(imports, 'act').mockResolvedValue(undefined);
  const remove = (tid: string, task: Partial<ImportTaskView>) =>
    runTaskAction(
      importRow({
        tid,
        name: '卡片.wav',
        state: '',
        userState: 'failed',
        pct: 0,
        err: '',
        retryable: true,
        recId: '',
        sourceKind: 'pen',
        ...task,
      }),
      'remove',
    );
  await remove('a file', { sourceKind: 'file' });
  await remove('with the service', { recId: 'r' });
  // The selector also serves as the tid, so the expected calls show that only the confirmed
  // removal went through.
  for (const answer of ['.kx-cfm-cancel', '.kx-cfm-ok']) {
    const removal = remove(answer, {});
    await vi.waitFor(() => document.querySelector<HTMLElement>(`[data-kx-overlay="confirm"] ${answer}`)!.click());
    await removal;
  }
  expect(act.mock.calls.map(([tid]) => tid)).toEqual(['a file', 'with the service', '.kx-cfm-ok']);
});
