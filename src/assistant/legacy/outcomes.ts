/*
 * Offers ready-made orders for a recording as cards in two groups. A table holds the text, role
 * and prompt of each order, and a second one sets their grouping. A click first shows the role
 * concerned and then starts the run; launchOutcome can also start one by its key alone, without a
 * card.
 */
import { html, type TemplateResult } from 'lit-html';
import { icon, type IconName } from '../../core';
import { launchOutcomeRun } from './role-runs';

// Results that a user can order for a recording; each is a prompt for one of the assistant's roles.

interface Outcome {
  icon: IconName;
  title: string;
  /**
   * Only shown on the card; what the assistant is told is the prompt.
   */
  desc: string;
  /**
   * Used both for starting the run and for choosing the pane to show, so the user sees the role
   * that is at work.
   */
  role: string;
  /** Estimated duration. */
  seconds: number;
  /**
   * Handed over unchanged, so it has to name the tools and limits itself.
   */
  prompt: string;
}

/**
 * The keys link this table to the groups below, to the data-oc-key of the cards and to callers of
 * launchOutcome. Renaming one means changing all of these.
 */
const OUTCOMES: { [key: string]: Outcome } = {
  minutes: {
    icon: 'edit',
    title: '整理纪要 + 待办',
    desc: '抽取决策 / 待办 / 人物；待办按"自动执行 / 执行前确认 / 重要"自动归类',
    role: 'pm',
    seconds: 10,
    prompt: '用 meeting_minutes 模板调 write_note 写正式纪要；把会议中的所有待办按风险分级真的调相应工具落地（自动执行加日历 / 归档；L1 起草 IM；L2 起草外部邮件）。',
  },
  archive: {
    icon: 'document',
    title: '归档到知识库',
    desc: '写入向量记忆库，未来跨年份语义检索能召回',
    role: 'founder',
    seconds: 8,
    prompt: '用 archive_summary 把这次会议归档到知识库；再用 search_memory 看是否已有重复主题。',
  },
  recap: {
    icon: 'list',
    title: '3 句话回顾',
    desc: '用一段话告诉我：这次会到底定了什么',
    role: 'pm',
    seconds: 5,
    prompt: '不调任何工具，直接用 3 句话回顾本次会议：(1) 最关键的决定是什么 (2) 谁要做什么 (3) 下一步什么时候。',
  },
  follow_up: {
    icon: 'mail',
    title: '起草外部跟进邮件',
    desc: '给会上提到的外部联系人起草专业邮件（草稿，重要需审批后发送）',
    role: 'pm',
    seconds: 8,
    prompt: '识别会议里所有外部联系人（客户 / 合作方 / 投资人），用 draft_external_email 给每个人起草一封跟进邮件（不超过 3 封）。需 重要需审批认。',
  },
  sync: {
    icon: 'chat',
    title: '同步内部同事',
    desc: '每个相关同事一条 IM 草稿（确认后发送）',
    role: 'pm',
    seconds: 6,
    prompt: '识别会议中谁负责什么，用 draft_im_message 给每个人起草一条简短 IM（直接给他下一步动作 + 截止时间）。',
  },
  calendar: {
    icon: 'clock',
    title: '安排日历',
    desc: '识别下次会议 / deadline / 检查点，全部自动加日历',
    role: 'pm',
    seconds: 5,
    prompt: '识别所有时间节点（下次会议 / deadline / 检查点 / 复盘点），全部用 add_calendar_event 真加到日历。',
  },
};

/**
 * Sets the order of groups and cards. Each key must exist in OUTCOMES: the lookup for the cards is
 * asserted with `!`, so a wrong key would pass the compiler and throw while drawing. An outcome
 * that isn't listed here gets no card but can still be started by its key.
 */
const CATEGORIES = { 整理: ['minutes', 'archive', 'recap'], 沟通: ['follow_up', 'sync', 'calendar'] };

/**
 * An unknown key is ignored without an error.
 */
export async function launchOutcome(key: string): Promise<void> {
  const outcome = OUTCOMES[key];
  if (outcome) await launchOutcomeRun(outcome.role, outcome.title, outcome.prompt);
}

/** `choose` shows the role that the run belongs to. */
export function outcomeCards(choose: (role: string) => void): TemplateResult {
  // The role is chosen before the run starts. For "archive" that means showing "founder" and then
  // launching with that role. The launch isn't awaited, so the click returns at once; the seconds
  // on the card are a fixed estimate and limit nothing.
  return html`<div id="kx-oc-grid">
    ${Object.entries(CATEGORIES).map(([category, keys]) => html`<h3>${category}</h3>
      ${keys.map((key) => {
        const { icon: sign, title, desc, role, seconds } = OUTCOMES[key]!;
        const launch = () => {
          choose(role);
          void launchOutcome(key);
        };
        return html`<button type="button" class="card kx-oc-card" data-oc-key=${key}
          @click=${launch}>${icon(sign)}<b>${title}</b><span>${desc}</span><small>~${seconds}s</small></button>`;
      })}`)}
  </div>`;
}
