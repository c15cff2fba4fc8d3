import { html, render, type TemplateResult } from 'lit-html';
import { App, type Visit } from '../../core';

/** Links to the memory's other screens. Scripts that know the counts fill in the badges. */
export function enter({ view }: Visit): void {
  render(
    html`<h2>我的记忆 · 用得越久越懂你</h2>
      <nav class="kx-agx-quicknav">
        ${way('initiatives', html`承诺跟进 <b id="kx-pill-init-badge" hidden></b>`)}
        ${way('insight', '智能洞察')}
        ${way('graph', '关系图谱')}
        ${way('conflicts', html`同名合并 <b id="kx-pill-conf-badge" hidden></b>`)}
      </nav>`,
    view,
  );
  void App._prefetchBadges();
}

const way = (view: string, label: TemplateResult | string) =>
  html`<button type="button" class="chip" data-proto-go=${view}>${label}</button>`;
