import { workOf } from '../local/service/agent';
import type { Account } from '../local/service/store';

/** How many there are so far: the ids of drafts count them. */
export let drafts = 0;

/** A drafted mail; several copies are what several roles make of the same action. */
export function drafted(account: Account, record_id: string, subject: string, copies = 1): void {
  for (let copy = 0; copy < copies; copy++) {
    const id = `${++drafts}`;
    const details = { to: '王总', subject: copy ? `关于${subject}` : subject, preview: `${subject}：原文` };
    workOf(account).runs.push({
      id: `run ${id}`, record_id, status: 'awaiting_approval', role: 'founder',
      created_at: Date.now(), updated_at: Number(id), tool_calls: 1, documents: [], decided: {},
      pending_approvals: [{
        id: `appr_${id}`, tool_name: 'draft_external_email', risk: 'L2', args: { ...details, body: details.preview }, preview: { details },
      }],
    });
  }
}
