/*
 * Shows a sheet on which the user picks a format and content, has the service make the file, and
 * then shares or saves it. One state value drives the sheet: `show` stores it and draws the
 * matching view, whose buttons lead to the next state. `make` checks the choice, moves to working
 * and shows the state that `requestFile` resolves to: a file, a background job, or a failure,
 * which returns to the choices with a retry button. The choices live in one `prefs` object that
 * the buttons change in place.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { $, icon, toast, type Recording } from '../../core';
import { segments } from '../../core/ui/segments';
import { openSheet } from '../../core/ui/sheet';
import { track } from '../../core/telemetry/track';
import { told } from '../../core/ui/told';
import { API, ServiceError } from '../../net';
import { failureText } from '../failure-text';
import { saveLanguage } from '../language/languages';
import { keepFile, shareFile } from './hand-over';
import { fileName, FORMATS, loadPrefs, savePrefs, sectionsFor, sizeText, SUBTITLES } from './prefs';
import type { Format, Subtitles } from './prefs';
import { readFile, readNamedFile } from './read-file';
import './export.css';

type State =
  | { is: 'choosing' | 'working' }
  | { is: 'failed'; why: string }
  /** The service makes a long document in the background; the message centre announces it. */
  | { is: 'background' }
  | { is: 'done'; file: File; format: Format; isBusy?: boolean; isRefused?: boolean };

/** Exports a recording as a file to share or save. */
export function openExportSheet(record: Recording): void {
  const prefs = loadPrefs();
  let state: State = { is: 'choosing' };
  const sheet = openSheet({ title: '导出纪要', sub: '结构化成稿 · 语言跟随当前查看语言', icon: 'upload', name: 'exportsheet' }, nothing);
  track('export', 'open', { rec: record.id });

  // The state is stored before drawing because `choiceView` reads it for its message, its label
  // and whether the button is disabled.
  const show = (now: State) => {
    state = now;
    if (now.is === 'background') {
      const parts = sectionsFor(record, prefs).wanted.map(({ short }) => short);
      sheet.update(backgroundView(), { sub: `PDF · ${parts.join(' / ')}` });
    } else if (now.is === 'done') sheet.update(doneView(now), { title: '导出完成', sub: '可分享给同事或保存到本地' });
    else sheet.update(choiceView());
  };
  // Wraps a change of the choices as a click handler: the value is changed first, then saved, then
  // drawn. Drawing the same state again keeps a running export or a failure on screen.
  const change = (now: () => void) => () => {
    now();
    savePrefs(prefs);
    show(state);
  };

  // The default takes the message from a failed state. `make` passes its own text without storing
  // it in the state, so the next redraw drops that text.
  function choiceView(problem = state.is === 'failed' ? state.why : ''): TemplateResult {
    const { rows, chosen } = sectionsFor(record, prefs);
    const isWorking = state.is === 'working';
    const idleLabel = state.is === 'failed' ? '重试' : '导出并分享';
    const workingLabel = prefs.format === 'pdf' ? '正在生成…' : '正在导出…';
    const formatButton = (format: Format) => {
      const isOn = format === prefs.format;
      const choose = change(() => (prefs.format = format));
      return html`<button
        type="button"
        role="radio"
        class="kx-exp-fmt ${isOn ? 'on' : ''}"
        data-fmt=${format}
        aria-checked=${isOn}
        @click=${choose}
      >
        ${FORMATS[format].name}
      </button>`;
    };
    const sectionButton = ({ id, name, text }: (typeof rows)[number]) => {
      const isOn = chosen[id] === true;
      return html`<button
        type="button"
        role="checkbox"
        class="kx-lsrow ${isOn ? 'on' : ''}"
        data-sec=${id}
        aria-checked=${isOn}
        @click=${change(() => (chosen[id] = !isOn))}
      >
        <span class="kx-lsname">${name}<small>${text}</small></span>
        <span class="kx-lscheck">${isOn ? icon('check') : nothing}</span>
      </button>`;
    };
    const subtitles = Object.entries(SUBTITLES) as [Subtitles, string][];
    // `change` returns a handler, whereas this callback receives the chosen value, so the handler
    // is called at once.
    const chooseSubtitles = (language: Subtitles) => change(() => (prefs.subLang = language))();
    return html`
      <div class="kx-exp-fmts" role="radiogroup" aria-label="格式">${(Object.keys(FORMATS) as Format[]).map(formatButton)}</div>
      ${prefs.format === 'srt'
        ? html`<div class="kx-exp-srt">
            <span>字幕语言</span>
            <div class="kx-exp-sublang">${segments('字幕语言', subtitles, prefs.subLang, chooseSubtitles)}</div>
          </div>`
        : html`<div class="kx-exp-body">
            ${rows.map(sectionButton)}
          </div>`}
      <p class="kx-exp-err" role="alert">${problem}</p>
      <p class="kx-lsnote">长录音转后台生成 · 完成后消息中心取件</p>
      <div class="sheet-buttons">
        <button type="button" class="button primary kx-exp-btn" ?disabled=${isWorking} @click=${() => make().then(showProblem)}>
          ${isWorking ? workingLabel : idleLabel}
        </button>
      </div>
    `;
  }

  function backgroundView(): TemplateResult {
    return html`
      <div class="kx-exp-done working">
        ${icon('retry')}
        <p><b>${told('正在生成 PDF…')}</b><small>本条录音较长，已转后台生成 · 完成后消息中心通知取件</small></p>
      </div>
      <p class="kx-lsnote">可先离开本页；生成完成前重复点「导出」复用同一任务不重复计算。Markdown 始终即点即得。</p>
      <div class="sheet-buttons">
        <button type="button" class="button kx-exp-btn" data-close="1" @click=${sheet.close}>知道了 · 后台继续</button>
      </div>
    `;
  }

  function doneView({ file, format, isBusy = false, isRefused = false }: Extract<State, { is: 'done' }>): TemplateResult {
    const isSubtitles = format === 'srt';
    const deliver = (act: 'share' | 'save') => async () => {
      track('export', 'deliver', { format, act });
      // Busy disables the buttons, so a second tap can't deliver the file twice. Leaving out
      // `isRefused` also clears an earlier refusal.
      show({ is: 'done', file, format, isBusy: true });
      // Cancelling the system's share panel also resolves to true and closes the sheet. False
      // means that saving failed, be it chosen directly or tried in place of sharing.
      const isDelivered = await (act === 'share' ? shareFile : keepFile)(file);
      // The sheet stays open while the page alone has the file.
      if (isDelivered) sheet.close();
      else show({ is: 'done', file, format, isRefused: true });
    };
    const button = (act: 'share' | 'save', label: string, isPrimary: boolean) =>
      html`<button type="button" class="button ${isPrimary ? 'primary' : ''}" data-act=${act} ?disabled=${isBusy} @click=${deliver(act)}>
        ${label}
      </button>`;
    return html`
      <div class="kx-exp-done">
        ${icon('document')}
        <p><b>${file.name}</b><small>${FORMATS[format].kind} · ${sizeText(file.size)}</small></p>
      </div>
      <p class="kx-lsnote">${isSubtitles ? '字幕文件建议存到本地，再导入播放器使用。' : '分享走系统面板，可直接发给指定的人。'}</p>
      <p class="kx-exp-err" role="alert">${isRefused ? '手机没能保存这个文件，可以再试一次' : nothing}</p>
      <div class="sheet-buttons kx-exp-acts">
        ${button('save', '保存', isSubtitles)} ${isSubtitles ? nothing : button('share', '分享', true)}
      </div>
    `;
  }

  async function make(): Promise<void> {
    // Copied because the choices can still be changed while the request runs; the file must be
    // named and tracked as what was asked for.
    const { format, subLang } = prefs;
    // Subtitles have one fixed section, so the check for an empty choice concerns the other
    // formats only.
    const sections = format === 'srt' ? 'transcript' : sectionsFor(record, prefs).wanted.map(({ id }) => id).join(',');
    if (!sections) return sheet.update(choiceView('请至少勾选一个内容块'));
    savePrefs(prefs);
    show({ is: 'working' });
    track('export', 'start', { format, sections });
    const result = await requestFile(format, sections, subLang);
    // `requestFile` isn't given the sheet's signal: it runs on after an abort, and its result is
    // dropped here.
    if (!sheet.signal.aborted) show(result);
  }

  /** On a low screen, the button would hide the message. */
  function showProblem(): void {
    $('.kx-exp-err', sheet.element)?.scrollIntoView({ block: 'nearest' });
  }

  async function requestFile(format: Format, sections: string, subLang: Subtitles): Promise<State> {
    const fail = (why: string, status = 0): State => {
      track('export', 'fail', { format, status });
      return { is: 'failed', why };
    };
    // `as` sets the extension, the MIME type and the tracked format together, so these can't
    // disagree.
    const done = (body: Blob, as: Format, mode: string): State => {
      track('export', 'done', { format: as, mode });
      return { is: 'done', format: as, file: new File([body], fileName(record.title, as), { type: FORMATS[as].type }) };
    };
    // The service writes the file in the display language that it has stored.
    if (!(await saveLanguage(record.id))) toast('显示语言没能同步，文件可能是原来的语言', 5000);
    // Spreading `false` adds nothing, so `sub_lang` is sent for `srt` only.
    const address = API.recordFile(record.id, { format, sections, ...(format === 'srt' && { sub_lang: subLang }) });
    // A rejection becomes a value here, so that it ends as a failed state with a reason and the
    // button can be used again.
    const answer = await readFile(address).catch((error: Error) => error);
    if (answer instanceof Error) return fail((answer instanceof ServiceError && answer.message) || '网络不稳，导出没成功，请重试');
    const { status, body } = answer;
    if (status === 202) {
      const job = await jobOf(body);
      // A 202 can name a file that is ready already. If fetching it fails, or it is empty, the job
      // counts as still running rather than as failed.
      const finished = job.download_url ? await readNamedFile(job.download_url).catch(() => undefined) : undefined;
      if (finished?.status === 200 && finished.body.size) return done(finished.body, 'pdf', 'job-cached');
      track('export', 'queued', { job_id: job.job_id ?? '' });
      return { is: 'background' };
    }
    if (status === 401 || status === 403) return fail('请先登录后再导出', status);
    // A 200 with an empty body is no file: it passes on to the failure below, with 200 as its
    // status.
    if (status === 200 && body.size) return done(body, format, 'sync');
    return fail(await failureText(record.id, `服务暂时不可用（${status}），请重试`), status);
  }

  show(state);
}

/**
 * Text that isn't JSON, or the JSON `null`, ends in the catch, and a missing `data` also gives
 * `{}`. The caller then has no address to fetch and shows the background view.
 */
async function jobOf(body: Blob): Promise<{ job_id?: string; download_url?: string }> {
  try {
    return (JSON.parse(await body.text()) as { data?: object }).data ?? {};
  } catch {
    return {};
  }
}
