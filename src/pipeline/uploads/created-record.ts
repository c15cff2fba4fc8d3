import type { Recording } from '../../core';
import { wellFormed } from '../../core/records/well-formed';
import { dataOf, ServiceError, type ApiEnvelope } from '../../net';

/** The answer to an upload, by the page or by the shell; status 0 without a network. */
export interface UploadReply {
  status: number;
  body?: string;
}

/** The record of an accepted upload. Throws a ServiceError that distinguishes the service's own refusal from a gateway's page. */
export function createdRecord({ status, body = '' }: UploadReply): Recording {
  let record: Recording;
  try {
    record = wellFormed(dataOf<Recording>(status, body, true));
  } catch (error) {
    throw refusalOf(error as ServiceError, status);
  }
  if (record.id) return record;
  throw new ServiceError(`HTTP ${status}`, status);
}

/** Messages for a gateway's refusals. With any other status, a gateway's page only means that the service is unreachable. */
const GATEWAY_MESSAGES: { [status: number]: string } = { 413: '服务器限制了文件大小', 429: '请求过于频繁' };

function refusalOf({ code, cause }: ServiceError, status: number): ServiceError {
  const { ok, error } = (cause ?? {}) as ApiEnvelope;
  // Gateways reply in JSON, too, but not in this form. A recording must never be given up because of one.
  if (ok !== false || typeof error !== 'object' || !(error.message || error.code))
    return new ServiceError(GATEWAY_MESSAGES[status] ?? `HTTP ${status}`, status);
  const pause = error.retryAfter === undefined ? '' : ` (retry-after: ${error.retryAfter})`;
  return new ServiceError(`${error.message || code}${pause}`, status, code, { cause });
}
