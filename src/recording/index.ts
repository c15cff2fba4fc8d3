import { $, App, activeView, define, fmtClock, navigateTo, on, toast } from '../core';
import { API, readEnvelope } from '../net';
import type { Record } from '../core';
import { startCapture, type Capture } from './capture';
import { installCaptions } from './captions';
import './recording.css';

declare module '../core/app' {
  interface AppOperations {
    _startRecord(): Promise<void>;
    _stopRecord(): Promise<void>;
    toggleRecord(): Promise<void>;
  }
}

let current: Capture | null = null;

async function start(): Promise<void> {
  if (App.recording) return navigateTo('transcript');
  App.recording = true;
  try {
    current = await startCapture();
  } catch {
    App.recording = false;
    toast('无法使用麦克风，请检查权限');
    return;
  }
  document.documentElement.classList.add('is-recording');
  navigateTo('transcript');
  tick();
}

function tick(): void {
  if (!current) return;
  $('.phone-rectimer')!.textContent = fmtClock((Date.now() - current.startedAt) / 1000);
  setTimeout(tick, 250);
}

async function stop(): Promise<void> {
  const capture = current;
  if (!capture) return;
  current = null;
  App.recording = false;
  document.documentElement.classList.remove('is-recording');
  navigateTo('rec');
  const seconds = (Date.now() - capture.startedAt) / 1000;
  await upload(await capture.stop(), seconds);
}

async function upload(audio: Blob, seconds: number): Promise<void> {
  const form = new FormData();
  form.append('client_ref', crypto.randomUUID());
  form.append('audio', audio, 'rec.webm');
  form.append('format', 'webm');
  form.append('duration_sec', String(seconds));
  form.append('metadata', JSON.stringify({ marks: [], capture_engine: 'media_recorder' }));
  form.append('language', 'zh');
  const reply = await readEnvelope<Record>(await fetch(API.records, { method: 'POST', body: form }));
  toast(reply.ok ? '已上传 · 正在转写' : '上传失败');
  await App.loadList();
}

export function installRecording(): void {
  installCaptions();
  define({ _startRecord: start, _stopRecord: stop, toggleRecord: start });
  $('.phone-recbtn')!.addEventListener('click', (event) => {
    event.stopPropagation();
    void App.toggleRecord();
  });
  document.addEventListener('click', (event) => {
    if ((event.target as Element).closest('[data-kx-rec-act="done"]')) void App._stopRecord();
  });
  on('view-entered', ({ view }) => {
    if (view === 'transcript' && !App.recording && activeView() === view) navigateTo('rec');
  });
}
