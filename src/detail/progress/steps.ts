import { html, type TemplateResult } from 'lit-html';
import { icon, type IconName } from '../../core';
import './steps.css';

const STEPS = ['录音已保存', '上传音频', '生成转写', '生成纪要与待办'];

interface Reached {
  /** The index of the running step. */
  step: number;
  steps?: readonly string[];
  /** The state of the running step in words. */
  note?: string;
  isFailed?: boolean;
}

/** The steps from a recording to its minutes. */
export function stepList({ step, steps = STEPS, note, isFailed = false }: Reached): TemplateResult {
  const stateOf = (index: number): [state: string, mark: IconName, text: string] => {
    if (index < step) return ['done', 'check', '已完成'];
    if (index > step) return ['waiting', 'ring', '排队中'];
    return isFailed ? ['failed', 'alert', '这次还没生成'] : ['running', 'dot', note || '进行中…'];
  };
  return html`<ol class="gen-steps">
    ${steps.map((name, index) => {
      const [state, mark, text] = stateOf(index);
      return html`<li class=${state}><i>${icon(mark)}</i><span>${name}</span><small>${text}</small></li>`;
    })}
  </ol>`;
}
