/*
 * Shows what the assistant has made in three tabs on top of the shared list screen. A table
 * describes each tab: its address, which list of the answer it shows, how that is drawn and what
 * to say if it is empty. The name of the chosen tab is kept in the module, and both the address
 * and the drawing depend on it. Choosing a tab changes the name and then loads again.
 */
import { html, type TemplateResult } from 'lit-html';
import { icon, type IconName } from '../../core';
import '../../core/ui/desk.css';
import { API, listOf } from '../../net';
import type { CalendarEvent } from '../workspace/calendar';
import type { DocumentEntry } from '../workspace/documents';
import { emptyState, listScreen } from '../workspace/list-screen';
import type { Projects } from '../workspace/projects';
import { agenda } from './agenda';
import { documentRow, projectCards } from './output-rows';
import './output-hub.css';

// Documents, projects and events that the assistant has made, in three tabs.

interface Output extends Projects {
  artifacts?: DocumentEntry[];
  events?: CalendarEvent[];
}

interface Tab {
  label: string;
  icon: IconName;
  address: string;
  /** The list of the answer that is shown. */
  list: 'artifacts' | 'projects' | 'events';
  /**
   * Gets the whole answer, not just the list, since projects come with more than their list.
   */
  content(output: Output): TemplateResult | undefined;
  empty: [title: string, line: string];
}

/**
 * A tab's name and its list can differ: "content" shows `artifacts` and "calendar" shows `events`.
 * Counts are stored by list, the choice by name.
 */
const TABS: { [name: string]: Tab } = {
  content: {
    label: '内容',
    icon: 'edit',
    address: API.wsArtifacts('all'),
    list: 'artifacts',
    content: ({ artifacts }) => html`<ul class="desk-rows">${listOf(artifacts).map(documentRow)}</ul>`,
    empty: ['还没有 AI 生成的内容', '让 AI 助手起草笔记 / 邮件 / 消息后，会归档到这里'],
  },
  projects: {
    label: '项目',
    icon: 'flag',
    address: API.wsProjects,
    list: 'projects',
    content: projectCards,
    empty: ['还没有项目', '你在 AI 助手里确认建立的项目会出现在这里'],
  },
  calendar: {
    label: '日历',
    icon: 'clock',
    address: API.wsCalendar,
    list: 'events',
    content: ({ events }) => agenda(listOf(events)),
    empty: ['日历还没有事项', 'AI 从录音里识别出的会议 / 约定会自动加到这里'],
  },
};

/** Kept until the page is reloaded. */
let shown = 'content';
/**
 * Filled as answers arrive, so a tab has no number until its list was read once. Like the choice,
 * the counts outlive a visit.
 */
const counts: { [list: string]: number } = {};

export const enter = listScreen<Output>({
  id: 'kx-oh-list',
  loading: '正在加载产出',
  // A function, so that each load takes the address of the tab chosen by then.
  address: () => TABS[shown]!.address,
  // The name has to change before load is called, as the address is looked up from it; the other
  // way round, the old tab would be read again. A count that is unknown or 0 is left out of the
  // label.
  above: (load) => html`<div id="kx-oh-tabs" class="filters" role="tablist">
    ${Object.entries(TABS).map(([name, { label, icon: sign, list }]) => {
      const choose = () => {
        shown = name;
        load();
      };
      return html`<button type="button" role="tab" class="chip ${name === shown ? 'accent active' : ''}" data-oh-tab=${name}
        aria-selected=${name === shown} @click=${choose}>
        ${icon(sign)}${label}${counts[list] ? ` · ${counts[list]}` : ''}
      </button>`;
    })}
  </div>`,
  content(output) {
    const { list, content, icon: sign, empty: [title, line] } = TABS[shown]!;
    // An answer for a tab that was left lacks the list, and leaves its count as it is.
    const count = listOf<object>(output[list]).length;
    if (list in output) counts[list] = count;
    // The same count decides between list and empty state, so the total at the bottom is at least
    // 1.
    return count ? html`${content(output)}<p class="total">共 ${count} 条</p>` : emptyState({ icon: sign, title, lines: [line] });
  },
});
