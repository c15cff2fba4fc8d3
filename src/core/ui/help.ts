/*
 * Shows a sheet with the keyboard shortcuts and an index of functions, generated from one table:
 * each section becomes a heading with a definition list, each row a term and its explanation. It
 * is display only; editing a row changes no shortcut.
 */
import { html, type TemplateResult } from 'lit-html';
import { icon } from './icons';
import { showSheet } from './sheet';
import './guide.css';

/**
 * Index 0 gets no separator, so '⌘K' and 'Ctrl+K' give "⌘K / Ctrl+K".
 */
const keys = (...all: string[]) => html`${all.map((key, index) => html`${index ? ' / ' : ''}<kbd>${key}</kbd>`)}`;
const level = (text: string, tone: string) => html`<span class="chip ${tone}">${text}</span>`;

/**
 * A term may be a template or plain text; an explanation is text only.
 */
const SECTIONS: [title: string, rows: [TemplateResult | string, string][]][] = [
  ['键盘', [
    [keys('⌘K', 'Ctrl+K'), '全局搜索 records / 人物 / 话题'],
    [keys('?'), '本帮助面板'],
    [keys('ESC'), '关闭面板'],
    [keys('Enter'), 'chat/搜索框 提交'],
  ]],
  ['AI 助手 · 触发方式', [
    [html`${icon('globe')}跨录音`, '用最近 10 条录音让 founder 角色找规律'],
    [html`${icon('person')}6 角色并发`, '同一录音同时跑 PM+Dev+设计+运营+市场+创始人'],
    [html`${icon('chat')}对话`, '无需先选录音 · AI 会自动调取你的记忆作为上下文'],
    ['追问输入框', 'final 出来后可让 agent 改'],
  ]],
  ['AI 助手 · 操作安全等级', [
    [level('自动', 'accent'), '自动执行：本地笔记 / 日历 / 归档 / 搜索'],
    [level('确认', 'warn'), '执行前确认：IM 消息 / 建项目'],
    [level('重要', 'danger'), '重要需审批：外部邮件 / 外部预约'],
  ]],
];

export function showHelp(): void {
  showSheet(
    html`${SECTIONS.map(
      ([title, rows]) => html`<section class="guide-help">
        <h3>${title}</h3>
        <dl>${rows.map(([what, does]) => html`<div><dt>${what}</dt><dd>${does}</dd></div>`)}</dl>
      </section>`,
    )}`,
    '键盘快捷键 & 功能索引',
  );
}
