import { emit, toast } from '../../core';
import { API, send, streamEvents, whenUserLeaves } from '../../net';
import { briefing } from '../briefing';
import { fold, nothingYet } from '../runs/progress';
import { load, reasonOf, shown } from './approvals';

let work = new AbortController();

/** How many steps the drafting of a recording's actions has made, while it goes on. */
export const drafting = new Map<string, number>();

const DRAFT_ALL =
  '请仔细阅读本次会议的纪要与待办，找出所有需要对外发送 / 不可逆的高风险动作'
  + '（给外部客户或供应商发邮件、预约外部会议、给同事发 IM 消息等），'
  + '逐一用对应工具起草成草稿提交给我确认（draft_external_email / schedule_external_meeting / draft_im_message）。'
  + '注意：只起草、提交待批，不要直接发送。若确无对外动作，请说明原因。';

/** Has the assistant draft a recording's outward actions. `anew`: those too that the user has refused before. */
export async function draftActions(recordId: string, anew = false): Promise<void> {
  if (drafting.has(recordId)) return;
  const { signal } = work;
  const show = (steps: number) => {
    drafting.set(recordId, steps);
    emit('approvals-changed');
  };
  show(0);
  try {
    if (anew) await send('POST', API.recordClearRejected(recordId)).catch(() => undefined);
    let run = nothingYet;
    for await (const event of streamEvents(API.agentRunStream, { record_id: recordId, role: 'founder', prompt: DRAFT_ALL, outcome: '起草对外高风险动作' }, { signal })) {
      run = fold(run, event);
      show(run.steps.length + run.steps.filter(({ output }) => output !== undefined).length);
    }
  } catch (error) {
    if (signal.aborted) return;
    toast(`起草失败：${reasonOf(error)}`);
  }
  drafting.delete(recordId);
  emit('approvals-changed');
  void briefing.refreshRuns();
  if (shown.recordId === recordId) await load(recordId);
}

/** The next user hears nothing of it. */
whenUserLeaves(() => {
  work.abort();
  work = new AbortController();
  drafting.clear();
});
