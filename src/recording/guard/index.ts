import { html, nothing } from 'lit-html';
import { activeView, announce, App, fmtPosition, on, publish, telemetry, toast } from '../../core';
import { isSafe, UPLOAD_LIMITS } from '../../pipeline';
import { injected } from '../../shell';
import { currentRecording } from '../current';
import { notices } from '../notices';
import type { RecordingSession } from '../session';
import { freeStorage, LOW_STORAGE, warnOnOtherViews } from '../warnings';
import { bannerFor, micQualityState, storageLevel, unsavedBanner, type Banner } from './rules';
import { SignalWatch } from './signal-watch';
import './guard.css';

const POLL_MS = 3000;
/** 16 kHz, 16 bits, mono: what the shell's recorder writes. */
const BYTES_PER_SEC = 32_000;
const NOTICE = 'od-rec-guard';
/** Warns a quarter of an hour before the recording is too long or too large for the service. */
const LONG_SEC = Math.min(UPLOAD_LIMITS.maxSec, UPLOAD_LIMITS.maxBytes / BYTES_PER_SEC) - 900;
const LONG = 'kx-long';

/** Checks a recording's length, storage and microphone regularly. Storage and microphone share one banner. */
class Guard {
  private readonly microphone = new SignalWatch();
  private shown: Banner['kind'] | null = null;
  private hasPaused = false;
  private readonly timer = setInterval(() => void this.poll(), POLL_MS);

  constructor(readonly session: RecordingSession) {}

  end(): void {
    clearInterval(this.timer);
  }

  private async poll(): Promise<void> {
    const { session } = this;
    const { recorder } = session;
    if (recorder.state !== 'recording') {
      this.microphone.reset();
      // A laptop that woke up may have seemed to record all night, until its microphone ended.
      if (recorder.hasEnded) notices.hide(LONG);
      // The stop banner explains the pause, and stays. The others say that the recording continues, and go.
      if (this.shown !== 'stop' || recorder.hasEnded) this.show(isSafe(session.kept) ? null : unsavedBanner(session.kept));
      return;
    }
    if (session.seconds() > LONG_SEC && !notices.has(LONG)) {
      notices.show(LONG, '录音快到单条上限 · 请点「完成」保存，再开始新的录音');
      warnOnOtherViews(session);
    }
    // While the page records, shells still report the level of their own recorder, which is idle.
    const microphone = session.kind === 'native' ? this.microphone.poll() : 'normal';
    const storage = storageLevel(await freeStorage(), BYTES_PER_SEC);
    if (session !== guard?.session || recorder.state !== 'recording') return;
    const { kept } = session;
    this.show(storage === 'stop' || isSafe(kept) ? bannerFor(storage, microphone, kept.savedSec) : unsavedBanner(kept));
    if (storage === 'stop' && !this.hasPaused) {
      this.hasPaused = true;
      telemetry('rec_storage_pause', 'warn', 'paused by storage guard');
      await recorder.request('paused');
      if (recorder.isPaused) warnOnOtherViews(session);
    }
  }

  /** A banner of the same kind stays unchanged, with the saved length that it first named. */
  private show(banner: Banner | null): void {
    if (this.shown === (banner?.kind ?? null)) return;
    this.shown = banner?.kind ?? null;
    if (banner) {
      notices.show(NOTICE, template(banner), ['stop', 'unsaved'].includes(banner.kind) ? 'danger' : 'warn');
      announce(`${banner.title} ${banner.desc}`);
    } else {
      notices.hide(NOTICE);
    }
    // The storage warning from the start of the recording is out of date.
    if (banner && ['stop', 'unsaved', 'warn'].includes(banner.kind)) notices.hide(LOW_STORAGE);
    if (banner?.kind === 'unsaved' && activeView() !== 'transcript') toast(banner.desc, 8000);
  }
}

const template = ({ kind, title, desc, actions: [finish, clean] }: Banner) => html`
  <div role="group" aria-label=${title} data-kind=${kind}>
    <strong>${title}</strong>
    <span>${desc}</span>
    ${finish
      ? html`<div class="od-rg-acts">
          <button type="button" class="button danger" data-od-rg="stop" @click=${() => App._stopRecord()}>${finish}</button>
          <button type="button" class="button" data-od-rg="clean" @click=${openSettings}>${clean}</button>
        </div>`
      : nothing}
  </div>
`;

function openSettings(): void {
  if (injected.has('openAppSettings')) injected.tell('openAppSettings');
  else toast('请到系统设置 › 存储中清理后继续');
}

let guard: Guard | null = null;

declare global {
  interface Window {
    __odRecGuard: {
      storageLevel: typeof storageLevel;
      micQualityState: typeof micQualityState;
      bannerFor: typeof bannerFor;
      stamp: typeof fmtPosition;
    };
  }
}

export function installGuard(): void {
  publish({ __odRecGuard: { storageLevel, micQualityState, bannerFor, stamp: fmtPosition } });
  const watch = (session: RecordingSession | null) => {
    if (session === (guard?.session ?? null)) return;
    guard?.end();
    guard = session && new Guard(session);
  };
  on('recording-changed', ({ session }) => watch(session));
  watch(currentRecording());
}
