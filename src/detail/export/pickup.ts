import { openRecord, toast } from '../../core';
import { defineMessageKind, type Notification } from '../../core/message-kinds';
import { here } from '../../core/places/place';
import { track } from '../../core/telemetry/track';
import { API, send, userSignal } from '../../net';
import { handOver } from './hand-over';
import { readNamedFile } from './read-file';

// Long documents are made in the background. The message centre announces them, and its messages fetch them.

/** Messages whose file is being fetched: a second tap is ignored. */
const fetching = new Set<string>();

/** Messages about failed exports that the service has accepted again. */
const resumed = new Set<string>();

export function installPickup(): void {
  defineMessageKind('export_ready', { group: 'summary', icon: 'upload', tag: { text: '取件' }, staysOpen: true, open: pickUp });
  defineMessageKind('export_failed', {
    group: 'summary',
    icon: 'upload',
    tag: ({ id }) => (resumed.has(id) ? { text: '生成中' } : { text: '重试', tone: 'r' }),
    staysOpen: true,
    open: resume,
  });
}

/** The file name from the service, without characters that would make it a path. */
function safeName(name: string | undefined): string {
  return name?.replace(/[/\\\u0000-\u001f\u007f]/g, '_').replace(/^\.+/, '') || 'record.pdf';
}

async function pickUp(message: Notification): Promise<void> {
  if (fetching.has(message.id)) return;
  fetching.add(message.id);
  await download(message).finally(() => fetching.delete(message.id));
}

async function download({ payload: { url, filename, job_id } = {} }: Notification): Promise<void> {
  if (!url) return toast('取件链接缺失，请回到纪要页重新导出');
  toast('正在下载…');
  const answer = await readNamedFile(url).catch(() => undefined);
  if (answer?.status === 404 && job_id) return renew(job_id);
  if (answer?.status !== 200 || !answer.body.size) return toast('下载失败，请稍后重试');
  const file = new File([answer.body], safeName(filename), { type: 'application/pdf' });
  if (!(await handOver(file))) return toast('下载失败，请稍后重试');
  track('export', 'pickup', { job_id: job_id ?? '' });
}

const RENEW_MS = 30_000;

async function renew(job: string): Promise<void> {
  toast('取件链接已过期 · 正在按原参数刷新');
  const options = { key: `export-refresh-${job}`, timeoutMs: RENEW_MS };
  const isAccepted = await send('POST', API.exportAgain(job, 'refresh'), {}, options).then(() => true, () => false);
  toast(isAccepted ? '已刷新导出 · 完成后重新通知取件' : '刷新未完成，请稍后再试');
}

async function resume({ id, payload: { job_id, record_id } = {} }: Notification): Promise<void> {
  if (resumed.has(id)) return;
  resumed.add(id);
  const signal = userSignal();
  const from = here();
  const answer = job_id ? await send<{ job?: object }>('POST', API.exportAgain(job_id, 'retry')).catch(() => undefined) : undefined;
  if (answer?.job) {
    toast('已重新发起导出 · 完成后消息中心通知取件');
    track('export', 'retry', { job_id });
    return;
  }
  resumed.delete(id);
  toast('没能重新发起，请到纪要页重新导出');
  // A user who has gone to another screen in the meantime stays there.
  if (!signal.aborted && from === here()) void openRecord(record_id);
}
