import { draftOf, legible, type Approval } from '../../core/drafts/draft';

const NAMES: { [argument: string]: string } = {
  to: '收件人', recipient: '收件人', person: '收件人', with_who: '参与人', subject: '主题', title: '标题', body: '正文', content: '正文', text: '正文', message: '正文',
  when: '时间', time: '时间', date: '日期', duration_min: '时长（分钟）', location: '地点', email: '邮箱', cc: '抄送', bcc: '密送', attachments: '附件', filename: '附件',
};

const plain = (words: string) => words.replace(/\s+/g, ' ').trim();

/**
 * Everything else that an action was called with (an address behind a name, a time, documents), whatever its kind: nothing
 * goes out that the user hasn't seen. `said`: the words that stand on the card already.
 */
export function furtherDetails({ args = {} }: Approval, said: string[]): [name: string, words: string][] {
  const known = ['', ...said.map((words) => plain(legible(words)))];
  return Object.entries(args).flatMap(([name, value]) => {
    const words = legible(value).trim();
    return known.includes(plain(words)) ? [] : [[NAMES[name] ?? name, words]];
  });
}

/** All that can be read of an action before it goes out. */
export const shownOf = (approval: Approval) => JSON.stringify([draftOf(approval), furtherDetails(approval, [])]);
