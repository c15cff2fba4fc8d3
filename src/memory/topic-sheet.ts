/*
 * Fills a drill-down sheet for one topic. openTopicSheet hands openDrill a provisional title and a
 * loader, which reads the topic and returns the final title, a subtitle of counts and the content.
 */
import { html, nothing } from 'lit-html';
import { fmtWhen } from '../core';
import { API, listOf, read, textsOf } from '../net';
import { chips, link, openDrill, rows } from './drill';

interface Topic {
  name?: string;
  meetings?: number;
  people_involved?: string[];
  decisions_count?: number;
  timeline?: { id?: string; title?: string; created_at?: string | number; summary?: string; decisions?: string[] }[];
}

/**
 * Limits the chips only: the subtitle counts everybody involved.
 */
const MOST_PEOPLE = 12;
const MOST_DECISIONS = 2;
const DECISION_LENGTH = 30;

/** The people involved in a topic, and its development from recording to recording. */
export const openTopicSheet = (name: string): Promise<void> =>
  openDrill(`◆ ${name}`, async () => {
    const topic = await read<Topic>(API.aggTopic(name), { timeoutMs: 15_000 });
    const people = textsOf(topic.people_involved);
    return {
      title: `◆ ${topic.name || name}`,
      sub: `${topic.meetings ?? 0} 次会议涉及 · ${people.length} 人参与 · ${topic.decisions_count ?? 0} 个决策`,
      content: html`<div class="drill">
        <h3>参与者</h3>
        ${chips(people.slice(0, MOST_PEOPLE))}
        <h3>时间轴（演化）</h3>
        ${rows(listOf(topic.timeline), '', ({ id, title, created_at, summary, decisions }, index) =>
          link(id, html`<b class="step">${index + 1}</b>${title || '录音'}`, [fmtWhen(created_at)], {
            more: html`${summary ? html`<span class="why">${summary}</span>` : nothing}${decided(textsOf(decisions))}`,
          }),
        )}
      </div>`,
    };
  });

/**
 * Array.from splits by code point, so the cut can't halve a surrogate pair such as an emoji. A
 * text of 40 characters keeps its first 30, without an ellipsis.
 */
const decisionChip = (text: string) => html`<span class="chip">${Array.from(text).slice(0, DECISION_LENGTH).join('')}</span>`;

/**
 * Of five decisions the first two are shown. Without any, the label disappears too.
 */
const decided = (decisions: string[]) =>
  decisions.length
    ? html`<span class="chips">决策：${decisions.slice(0, MOST_DECISIONS).map(decisionChip)}</span>`
    : nothing;
