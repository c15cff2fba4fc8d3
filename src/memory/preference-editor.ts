import { html, nothing } from 'lit-html';
import { toast } from '../core';
import { openSheet, type Sheet } from '../core/ui/sheet';
import { API, listOf, read, ServiceError } from '../net';
import { create } from '../net/create';
import './memory.css';
import { typed } from '../core/ui/typed';

export const PREFERENCE_KINDS: [kind: string, name: string][] = [
  ['critic_rule', '评审规则'],
  ['priority_topic', '重点话题'],
  ['communication_style', '沟通风格'],
  ['risk_tolerance', '风险容忍'],
  ['person_attitude', '人物态度'],
  ['reflection_belief', '反思信念'],
];

const KIND = 'new preference kind';
const STATEMENT = 'new preference';
const RATIONALE = 'new preference why';
/** The key of a preference that was sent without a confirmation. The service may have stored it. */
const SENT = 'new preference sent';

let sheet: Sheet;
/** True during a request, even if the sheet is closed and reopened: a second one would store the preference twice. */
let isSaving = false;

/** The reason to reject the text before it is sent. */
function objection({ length }: string): string | undefined {
  if (length < 4) return '偏好内容至少 4 个字,请写得具体一些';
  return length > 240 ? '偏好内容太长了(上限 240 字)' : undefined;
}

async function isKnown(statement: string): Promise<boolean> {
  const { preferences } = await read<{ preferences?: { statement?: string }[] }>(API.prefList('all', true));
  return listOf(preferences).some((preference) => preference.statement === statement);
}

/** Saves the preference. Resolves to a message unless it has certainly been stored. */
async function add(kind: string, statement: string, rationale: string): Promise<string | undefined> {
  const isUnsure = typed.text(SENT) === statement;
  typed.set(SENT, statement);
  try {
    if (!isUnsure || !(await isKnown(statement)))
      await create(API.prefCreate, { kind, statement, ...(rationale && { rationale }) });
    return undefined;
  } catch (error) {
    const { status, isRefusal, message } = error as ServiceError;
    return `保存失败：${status === 0 ? '网络异常，请重试' : isRefusal && message ? message : `保存失败(${status})`}`;
  }
}

/** A form for a new preference. The typed text is kept until it is saved or cancelled. */
export function openPreferenceEditor(added: (kind: string) => void): void {
  let failure: string | undefined;
  const save = async (event: Event) => {
    event.preventDefault();
    const statement = typed.text(STATEMENT).trim();
    failure = objection(statement);
    if (failure) return paint();
    isSaving = true;
    paint();
    const kind = typed.text(KIND, PREFERENCE_KINDS[0]![0]);
    failure = await add(kind, statement, typed.text(RATIONALE).trim());
    isSaving = false;
    if (failure) return sheet.signal.aborted ? toast(failure) : paint();
    finish();
    toast('已添加偏好');
    added(kind);
  };
  const finish = () => {
    typed.forget(KIND, STATEMENT, RATIONALE, SENT);
    sheet.close();
  };
  const paint = () =>
    sheet.update(html`<form class="sheet-form" ?inert=${isSaving} aria-busy=${isSaving} @submit=${save}>
      <label>类型
        <select class="field" @change=${typed.keep(KIND)}>
          ${PREFERENCE_KINDS.map(([kind, name]) => html`<option value=${kind} ?selected=${kind === typed.text(KIND)}>${name}</option>`)}
        </select>
      </label>
      <label>偏好内容
        <textarea
          class="field"
          rows="3"
          placeholder='例如：评审"AI 营销"项目时优先看转化漏斗，而不是 brand 调性'
          .value=${typed.text(STATEMENT)}
          @input=${typed.keep(STATEMENT)}
        ></textarea>
      </label>
      <label>为什么（可选）
        <textarea
          class="field"
          rows="2"
          placeholder="背景或原因，帮 agent 理解"
          .value=${typed.text(RATIONALE)}
          @input=${typed.keep(RATIONALE)}
        ></textarea>
      </label>
      <div class="sheet-buttons">
        ${failure ? html`<p class="failure" role="alert">${failure}</p>` : nothing}
        <button type="button" class="button quiet" @click=${finish}>取消</button>
        <button class="button primary">${isSaving ? '保存中…' : '保存'}</button>
      </div>
    </form>`);
  sheet = openSheet({ title: '手动添加偏好', name: 'kx-pref-modal' });
  paint();
}
