/*
 * Turns an import's task and its file into a form and posts it under the task's owner.
 */
import { postRecording, type UploadReply } from '../pipeline';
import type { ImportTask } from './task';

/** Uploads the file of an import. */
export function sendFile(task: ImportTask, file: File, onProgress: (sent: number) => void, signal: AbortSignal): Promise<UploadReply> {
  const { clientRef, owner } = task;
  // The reference goes into the header and the form; a repeated upload of the same task carries
  // the same key.
  return postRecording(formOf(task, file), { owner, signal, onProgress, headers: { 'Idempotency-Key': clientRef } });
}

function formOf(task: ImportTask, file: File): FormData {
  const form = new FormData();
  form.append('audio', file, task.name);
  form.append('original_extension', task.fmt);
  form.append('duration_sec', String(task.dur));
  // Only the title is cut; the file keeps its full name.
  form.append('title', task.name.slice(0, 80));
  form.append('source_app', 'import');
  form.append('client_ref', task.clientRef);
  form.append('language', task.language);
  form.append('generate_summary', String(task.generateSummary));
  return form;
}
