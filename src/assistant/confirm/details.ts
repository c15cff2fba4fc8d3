import { draftOf, legible, type Approval, type Draft } from '../../core/drafts/draft';

const NAMES: { [argument: string]: string } = {
  to: '收件人', recipient: '收件人', person: '收件人', with_who: '参与人', email: '邮箱', cc: '抄送', bcc: '密送',
  subject: '主题', title: '标题', body: '正文', content: '正文', text: '正文', message: '正文', attachments: '附件', filename: '附件',
  when: '时间', time: '时间', date: '日期', duration_min: '时长（分钟）', location: '地点',
};

/** Arguments that a card may show as a part of the draft. Others have their own line even with the same words, such as a copy. */
const PARTS: { [argument: string]: keyof Draft } = {
  to: 'to', with_who: 'to', recipient: 'to', person: 'to', email: 'to', subject: 'subject', title: 'subject', name: 'subject',
  preview: 'body', body: 'body', content: 'body', text: 'body', message: 'body', owner: 'owner',
};

/** Models may repeat the drafted text under any name, such as `agenda`. Under an unknown one, a shorter text may be a recipient. */
const SURELY_TEXT = 40;

const plain = (text: unknown) => legible(text).replace(/\s+/g, ' ').trim();

/**
 * All arguments of an action that the card doesn't show otherwise, such as an address behind a name, or a time: nothing may
 * be sent that the user hasn't seen. `shown`: the parts of the draft on the card.
 */
export function furtherDetails({ args = {} }: Approval, shown: Partial<Draft>): [name: string, text: string][] {
  return Object.entries(args).flatMap(([name, value]) => {
    const text = legible(value).trim();
    const part = PARTS[name] ?? (NAMES[name] || text.length < SURELY_TEXT ? undefined : 'body');
    return !text || plain(text) === plain(shown[part!]) ? [] : [[NAMES[name] ?? name, text]];
  });
}

/** Everything that the card shows of an action. */
export const visibleTextOf = (approval: Approval) => JSON.stringify([draftOf(approval), furtherDetails(approval, {})]);
