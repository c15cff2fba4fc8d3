/*
 * Shows the service's figures on recordings, extracted meaning and assistant runs as three cards.
 * `listScreen` reads them, `content` sorts them under their labels, and `figures` draws each card.
 */
import { html } from 'lit-html';
import { define, fmtDur } from '../../core';
import { API } from '../../net';
import { listScreen, readAnew } from './list-screen';

/** The service omits figures that it doesn't know yet. */
const known = (figure?: string | number) => figure ?? '-';

/**
 * Makes each named figure an optional number.
 */
type Figures<Name extends string> = { [name in Name]?: number };

/**
 * The three groups themselves are required: if one is missing, `content` throws and `listScreen`
 * shows its failure state.
 */
interface Health {
  records: Figures<'total' | 'indexed' | 'indexed_pct' | 'total_seconds' | 'with_audio' | 'with_links'>;
  meaning: Figures<'decisions' | 'todos' | 'l2_todos' | 'avg_decisions_per_record'>;
  agent: Figures<'total_runs' | 'done' | 'pending' | 'error' | 'artifacts'>;
}

export const enter = listScreen<Health>({
  id: 'kx-health-list',
  loading: '正在体检',
  address: () => API.wsHealth,
  // An unknown total length counts as 0 seconds, while an unknown index reads "- (-%)".
  content: ({ records, meaning, agent }) => html`
    ${figures('录音', {
      总数: records.total,
      已索引: `${known(records.indexed)} (${known(records.indexed_pct)}%)`,
      总时长: fmtDur(records.total_seconds ?? 0),
      含音频: records.with_audio,
      含关联: records.with_links,
    })}
    ${figures('结构化', { 决策点: meaning.decisions, 待办总数: meaning.todos, 重要操作: meaning.l2_todos, '均决策/条': meaning.avg_decisions_per_record })}
    ${figures('AI 任务闭环', { 总任务: agent.total_runs, 完成: agent.done, 待确认: agent.pending, '错误/中止': agent.error, artifacts: agent.artifacts })}`,
});

define({ loadHealth: () => readAnew('health', enter) });

/**
 * Absent values become a dash here; a 0 stays a 0, because `known` replaces just null and
 * undefined.
 */
function figures(title: string, cells: { [label: string]: string | number | undefined }) {
  return html`<section class="card">
    <h3>${title}</h3>
    <dl>${Object.entries(cells).map(([label, value]) => html`<div><dd>${known(value)}</dd><dt>${label}</dt></div>`)}</dl>
  </section>`;
}
