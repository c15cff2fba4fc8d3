import { requestReprocess, type Recording } from '../core';

/** Has the service make a recording's minutes again, or with `everything` its transcript too. */
export function reprocess(id: string, what: 'minutes' | 'everything'): Promise<Recording> {
  return requestReprocess(id, what === 'minutes' ? { summary_only: true } : {});
}
