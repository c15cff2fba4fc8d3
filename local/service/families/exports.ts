/*
 * Turns a recording into a document on request. Shorter recordings and formats other than PDF are
 * rendered within the request itself, while a PDF of a long one becomes a job in the account's
 * list. There, background reuses or creates the job, start puts it to work and sets a timer, and
 * finish settles its state and sends a notification. The job object is shared by all these steps
 * and changed in place, so the download, refresh and retry routes see its current state.
 */
import { randomUUID } from 'node:crypto';
import type { LocalService } from '..';
import { wellFormed } from '../../../src/core/records/well-formed';
import { API_PREFIX } from '../../api-prefix';
import { documentOf } from '../documents';
import { notFound, type Call, type Family } from '../http';
import { notify } from '../notifications';
import { newId, shelf, type Account } from '../store';

interface Job {
  id: string;
  record_id: string;
  sections: string;
  state: 'working' | 'done' | 'failed';
  /** The start of the work, in ms since the epoch. */
  since: number;
  /** The random name in the file's address. A refreshed export gets a new one. */
  file?: string;
}

/** The PDF of a longer recording is made in the background. */
const LONG_SEC = 3600;

/** The export of recordings as files, at once or in the background. */
export function exports(service: LocalService): Family {
  const { store } = service;
  const jobs = (account: Account) => shelf<Job[]>(account, 'exports', () => []);
  // An unknown id gives undefined, which routes turn into notFound and finish turns into a failed
  // job.
  const recordOf = ({ records }: Account, id: string) => {
    const record = records.find(({ final }) => final.id === id)?.final;
    return record && wellFormed(record);
  };

  // Also restarts an existing job. Clearing file makes the old address stop matching at once,
  // before the new name exists.
  const start = (account: Account, job: Job) => {
    Object.assign(job, { state: 'working', since: Date.now(), file: undefined });
    store.changed();
    setTimeout(() => finish(account, job), service.stepMs);
    return job;
  };

  // Looks the record up only now, since it may have been deleted during the wait; the job then
  // fails.
  const finish = (account: Account, job: Job) => {
    const record = recordOf(account, job.record_id);
    if (job.state !== 'working') return;
    job.state = record ? 'done' : 'failed';
    job.file = randomUUID();
    const payload = { job_id: job.id, record_id: job.record_id };
    if (record) {
      const ready = { ...payload, url: `${API_PREFIX}exports/${job.id}/${job.file}`, filename: `${record.title}.pdf` };
      notify(account, { category: 'export_ready', title: 'PDF 已生成', body: record.title, payload: ready });
    } else notify(account, { category: 'export_failed', title: 'PDF 没有生成', payload });
    store.changed();
  };

  const background = (account: Account, recordId: string, sections: string) => {
    const known = jobs(account).find((job) => job.record_id === recordId && job.sections === sections && job.state !== 'failed');
    const job = known ?? start(account, { id: newId(), record_id: recordId, sections, state: 'working', since: 0 });
    if (!known) jobs(account).push(job);
    const data = { job_id: job.id, ...(job.state === 'done' && { download_url: `${API_PREFIX}exports/${job.id}/${job.file}` }) };
    return Response.json({ ok: true, data }, { status: 202 });
  };

  // Takes the state a job must be in. A job still working fits neither route and gets notFound, so
  // it never has a second timer running.
  const again = (from: Job['state']) => ({ account, params }: Call) => {
    const job = jobs(account).find(({ id, state }) => id === params.job && state === from);
    return job ? { job: start(account, job) } : notFound();
  };

  return {
    'GET records/:id/export': ({ account, params, query }) => {
      const record = recordOf(account, params.id!);
      if (!record) return notFound();
      const format = query.get('format') ?? 'md';
      const sections = query.get('sections') ?? 'summary,todos,transcript';
      // Exactly 3600 seconds is still answered directly, 3601 is not. A missing duration counts as
      // 0.
      if (format === 'pdf' && (record.duration_sec ?? 0) > LONG_SEC) return background(account, record.id, sections);
      return documentOf(record, format, sections.split(','), query.get('sub_lang') ?? undefined);
    },
    'GET exports/:job/:file': ({ account, params }) => {
      // The job stores no PDF: the document is rendered from the record as it is at the time of
      // the download.
      const job = jobs(account).find(({ id, file }) => id === params.job && file === params.file);
      const record = job && recordOf(account, job.record_id);
      return record ? documentOf(record, 'pdf', job.sections.split(',')) : notFound();
    },
    'POST exports/:job/refresh': again('done'),
    'POST exports/:job/retry': again('failed'),
  };
}
