import { html, render } from 'lit-html';
import { viewElement } from './dom';
import { icon } from './ui/icons';

/** Views that the frame leads to and that have no feature yet. A feature that fills one takes it off this list. */
const COMING = [
  'talk', 'talk-live', 'talk-listen', 'talk-text', 'talk-records', 'agent', 'chat', 'confirm', 'memory', 'person', 'weekly', 'todos',
  'insight', 'initiatives', 'conflicts', 'preferences', 'projects', 'calendar', 'artifacts', 'runs', 'timeline', 'health',
];

/** An empty screen would look broken; it says instead that there is nothing yet. */
export function fillComingViews(): void {
  for (const view of COMING) {
    render(
      html`<div class="state">${icon('clock')}<strong>这个页面还没有开放</strong><span>录音和纪要已经可以使用。</span></div>`,
      viewElement(view),
    );
  }
}
