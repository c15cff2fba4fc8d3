import { emit, toast } from '../../core';
import { fold, nothingYet } from '../../core/answers/progress';
import { API, send, userSignal, whenUserLeaves } from '../../net';
import { streamEvents } from '../../net/event-stream';
import { reasonOf } from '../runs/reason';
import { load, shown } from './approvals';

/** By recording: the number of steps made so far, while its actions are being drafted. */
export const drafting = new Map<string, number>();

/** By recording: the run that this page has started last. */
export const startedRuns = new Map<string, string>();

const DRAFT_ALL =
  '请仔细阅读本次会议的纪要与待办，找出所有需要对外发送 / 不可逆的高风险动作'
  + '（给外部客户或供应商发邮件、预约外部会议、给同事发 IM 消息等），'
  + '逐一用对应工具起草成草稿提交给我确认（draft_external_email / schedule_external_meeting / draft_im_message）。'
  + '注意：只起草、提交待批，不要直接发送。若确无对外动作，请说明原因。';

/** Lets the assistant draft a recording's outward actions. `anew`: also those that the user has refused earlier. */
export async function draftActions(recordId: string, anew = false): Promise<void> {
  if (drafting.has(recordId)) return;
  const signal = userSignal();
  const show = (steps: number) => {
    drafting.set(recordId, steps);
    emit('approvals-changed');
  };
  show(0);
  let run = nothingYet;
  try {
    if (anew) await send('POST', API.recordClearRejected(recordId)).catch(() => undefined);
    const order = { record_id: recordId, role: 'founder', prompt: DRAFT_ALL, outcome: '起草对外高风险动作' };
    for await (const event of streamEvents(API.agentRunStream, order, { signal })) {
      run = fold(run, event);
      if (run.id) startedRuns.set(recordId, run.id);
      show(run.steps.length + run.steps.filter(({ output }) => output !== undefined).length);
    }
  } catch (error) {
    if (signal.aborted) return;
    // A run that has begun goes on at the service when the stream breaks.
    if (!run.id) toast(`起草失败：${reasonOf(error)}`);
  }
  emit('drafts-changed');
  // First the runs: the button that starts a run must not be back while this one goes on.
  if (shown.recordId === recordId) await load(recordId);
  drafting.delete(recordId);
  emit('approvals-changed');
}

whenUserLeaves(() => {
  drafting.clear();
  startedRuns.clear();
});
