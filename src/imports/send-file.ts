import { API } from '../net';
import type { ImportTask } from './task';

/** For the whole request, with what the service does in it. */
const UPLOAD_MS = 120_000;

/**
 * Posts a file, which the browser reads from the disk piece by piece. Only the platform's older request object tells
 * how far an upload has come. Rejects with a text for the user, or with the signal's reason.
 */
export function sendFile(task: ImportTask, file: File, onProgress: (sent: number) => void, signal: AbortSignal): Promise<Response> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open('POST', API.records);
    request.setRequestHeader('Idempotency-Key', task.clientRef);
    request.timeout = UPLOAD_MS;
    request.upload.onprogress = ({ loaded, total }) => total > 0 && onProgress(loaded / total);
    request.onload = () => resolve(new Response(request.responseText || null, { status: request.status }));
    request.onerror = () => reject(new Error('网络错误'));
    request.ontimeout = () => reject(new Error('上传超时'));
    request.onabort = () => reject(signal.reason);
    signal.addEventListener('abort', () => request.abort(), { once: true });
    request.send(formOf(task, file));
  });
}

function formOf(task: ImportTask, file: File): FormData {
  const form = new FormData();
  form.append('audio', file, task.name);
  form.append('original_extension', task.fmt);
  form.append('duration_sec', String(task.dur));
  form.append('title', task.name.slice(0, 80));
  form.append('source_app', 'import');
  form.append('client_ref', task.clientRef);
  form.append('language', task.language);
  form.append('generate_summary', String(task.generateSummary));
  return form;
}
