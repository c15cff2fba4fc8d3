/*
 * Shows a page with facts about audio capture, the network and the device, and a switch for raw
 * capture. The page is painted at once with placeholders and again when `capture` has answered, so
 * a slow shell doesn't hold it up. `engine` and `format` carry the answer into `paint`, which
 * reads the network state and the switch afresh each time.
 */
import { html } from 'lit-html';
import { toast } from '../../core';
import { openPage } from '../../core/ui/page';
import { loadItem, saveItem } from '../../net';
import { injected, plugin, type NativeRecordingStatus } from '../../shell';
import { factRow, switchRow } from '../rows';

const RAW_CAPTURE = 'kx_raw_capture';
const MAX_DEVICE = 180;

/** Technical details that support needs for problems with recordings. */
export function openDiagnostics(): void {
  let engine = '正在读取…';
  let format = '等待原生状态';
  const page = openPage({ title: '录音诊断', sub: '用于排查设备采集问题' });

  // An absent entry counts as off, so the first tap stores '1'. Saving must precede `paint`, which
  // takes the switch's state from storage.
  const switchRaw = () => {
    const value = loadItem(RAW_CAPTURE) === '1' ? '0' : '1';
    saveItem(RAW_CAPTURE, value);
    plugin('KestroNative').tell('setRawCapture', { value });
    toast(value === '1' ? '原始采集已开启 · 下段录音生效' : '原始采集已关闭');
    paint();
  };
  const paint = () =>
    page.update(html`
      <div class="rows">
        ${factRow({ id: 'engine', title: '采集引擎', note: engine })}
        ${factRow({ id: 'format', title: '音频参数', note: format })}
        ${factRow({ id: 'network', title: '网络状态', note: `${navigator.onLine ? '在线' : '离线'} · ${location.origin}` })}
      </div>
      <h3 class="rows-title">兼容参数</h3>
      <div class="rows">
        ${switchRow({ id: 'diag-raw', title: '原始采集', note: '仅在支持人员建议时开启 · 下段录音生效' }, loadItem(RAW_CAPTURE) === '1', switchRaw)}
      </div>
      <p class="rows-note">设备：${navigator.userAgent.slice(0, MAX_DEVICE)}</p>
    `);
  paint();

  void capture().then((found) => {
    engine = found.engine;
    // A failed query returns no format, so the placeholder stays.
    format = found.format ?? format;
    paint();
  });
}

async function capture(): Promise<{ engine: string; format?: string }> {
  if (!injected.has('getRecordingStatus')) return { engine: 'MediaRecorder（浏览器降级）', format: '由当前浏览器决定编码与采样率' };
  try {
    const status = (await injected.ask('getRecordingStatus')) ?? {};
    return { engine: `Android AudioRecord · ${doing(status)}`, format: formatOf(status) };
  } catch {
    return { engine: '原生状态读取失败 · 当前使用 H5 降级' };
  }
}

const doing = ({ recording, paused }: NativeRecordingStatus) => (recording ? (paused ? '已暂停' : '录音中') : '空闲');

function formatOf({ session }: NativeRecordingStatus): string {
  // Without a session the preferred format is shown. A session with sampleRate 48000 and no
  // channels gives "48000 Hz · 1 声道".
  if (!session) return '16 kHz 优先 · 单声道 · 16 bit PCM/WAV';
  return `${session.sampleRate ?? '—'} Hz · ${session.channels ?? 1} 声道 · 16 bit PCM/WAV`;
}
