import { workOf } from '../local/service/agent';
import type { Account } from '../local/service/store';

/** Number of drafts so far, which is also the id of the last one. */
export let drafts = 0;

/** Adds a drafted mail that waits for approval. With `copies`, several roles have drafted the same one. */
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
