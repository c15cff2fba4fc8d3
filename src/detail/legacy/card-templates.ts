import { beginningOf, fmtDur, fmtTime, fmtWeekday, parseTime, type Recording } from '../../core';
import { decisionsIn, todosIn } from './newest-minutes';

// The content of a recording's card, by type of talk.

export interface Section {
  title: string;
  lines: string[];
  /** Shown when `lines` is empty. */
  none: string;
  /** Tags or a quotation in place of a list. */
  as?: 'chips' | 'quote';
}

export interface Card {
  label: string;
  title: string;
  /**
   * Names the parts of `facts` in their order. Empty parts are left out of `facts`, so that line
   * can be shorter than this one.
   */
  about: string;
  facts: string;
  sections: [Section, Section];
  action: string;
}

/**
 * Drops empty parts together with their separator: `joined('A', false, 'B')` gives 'A · B'.
 */
const joined = (...parts: (string | undefined | false)[]) => parts.filter(Boolean).join(' · ');
/** The first list that isn't empty. */
const firstOf = (...lists: string[][]) => lists.find((list) => list.length > 0) ?? [];

export function cardOf(record: Recording): Card {
  // Missing lists become empty ones, so the slices and counts below need no checks.
  const { title, summary = '', people = [], topics = [], tags = [] } = record;
  const decisions = decisionsIn(record);
  const todos = todosIn(record);
  // With both details a line reads 'text (owner · due)', with one of them 'text (due)', and
  // without them just 'text'.
  const todoLines = todos.map(({ title: text, owner, due }) => (owner || due ? `${text} (${joined(owner, due)})` : text));
  const made = parseTime(record.created_at);
  // Months count from 0 in a Date. Without a usable creation time this stays empty, and `joined`
  // leaves it out.
  const time = made ? `${made.getMonth() + 1}/${made.getDate()} ${fmtTime(made)} · ${fmtWeekday(made)}` : '';
  const length = fmtDur(record.duration_sec);

  switch (record.record_type) {
    // The first person stands for the other side, then the title, then a general word. Without
    // decisions, the beginning of the summary fills the first section.
    case 'one_on_one':
      return {
        label: 'ONE-ON-ONE', title: '一对一沟通', about: '对象 · 时间 · 时长', facts: joined(people[0] || title || '对方', time, length), action: '记入档案',
        sections: [
          {
            title: '反馈 / 期望',
            lines: firstOf(decisions.slice(0, 3), summary ? [beginningOf(summary, 110)] : []),
            none: '对方表态较平稳',
          },
          {
            title: '承诺 / 下次跟进',
            lines: todos.slice(0, 3).map(({ title: text, due }) => (due ? `${text} (· ${due})` : text)),
            none: '未约定具体跟进项',
          },
        ],
      };
    // The number of people is shown even when it is 0, unlike on the meeting card. The tags
    // section has an empty `none`, so without tags only its heading remains.
    case 'brainstorm':
      return {
        label: 'BRAINSTORM',
        title: '头脑风暴',
        about: '主题 · 参与 · 时长',
        facts: joined(title || '创意发散', `${people.length}人`, length),
        action: '收入灵感库',
        sections: [
          { title: '抛出的 idea', lines: firstOf(topics.slice(0, 5), decisions.slice(0, 4)), none: '本场未沉淀 idea' },
          { title: '收敛标签', lines: tags.slice(0, 8), none: '', as: 'chips' },
        ],
      };
    // Topics replace missing decisions and get a prefix that marks them as such. The quotation is
    // the beginning of the summary, not a passage from the transcript.
    case 'interview':
      return {
        label: 'INTERVIEW',
        title: '客户访谈',
        about: '受访 · 时间 · 主题',
        facts: joined(people[0] || '受访者', time, topics[0] || title),
        action: '归入用研',
        sections: [
          { title: '痛点 / 需求', lines: firstOf(decisions.slice(0, 3), topics.slice(0, 3).map((topic) => `关注：${topic}`)), none: '需求未充分暴露' },
          { title: '原话引用', lines: summary ? [beginningOf(summary, 140)] : [], none: '未捕捉到关键原话', as: 'quote' },
        ],
      };
    // Without tags the last fact is undefined rather than a lone '#', and is dropped.
    case 'learning':
      return {
        label: 'LEARNING',
        title: '学习笔记',
        about: '主题 · 时长 · 标签',
        facts: joined(title || '学习内容', length, tags[0] && `#${tags[0]}`),
        action: '加入复习',
        sections: [
          { title: '关键概念', lines: firstOf(topics.slice(0, 4), decisions.slice(0, 3)), none: '主要为流程演示' },
          { title: '待深掘问题', lines: todos.slice(0, 3).map(({ title: text }) => text), none: '暂无遗留疑问' },
        ],
      };
    default: {
      const risky = todos.filter(({ risk_level }) => risk_level?.toUpperCase() === 'L2').slice(0, 2);
      return {
        label: 'MEETING',
        title: '会议纪要',
        about: '主题 · 时间 · 参会',
        facts: joined(title || '未命名会议', time, people.length > 0 && `${people.length}人`),
        action: '抽卡即出',
        sections: [
          { title: '决策 / 待办', lines: [...decisions.slice(0, 3), ...todoLines].slice(0, 4), none: '本场无强决策项' },
          {
            title: '遗留 / 风险',
            lines: firstOf(
              risky.map(({ title: text }) => `高风险：${text}`),
              tags.length ? [`议题集中在 #${tags.slice(0, 3).join(' / #')}`] : [],
            ),
            none: '暂无明显遗留',
          },
        ],
      };
    }
  }
}
