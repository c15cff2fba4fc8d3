import { withoutNulls } from '../shell/without-nulls';
import { ServiceError } from './service-error';

/** The body of a reply. Some leave out `ok`, and those of the sign-in endpoints have their data beside it. */
export interface ApiEnvelope<Data = unknown> {
  ok?: boolean;
  data?: Data;
  error?: { code?: string; message?: string; retryable?: boolean; retryAfter?: number } | string;
  message?: string;
}

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;

/**
 * The data of a reply, with its nulls. Throws a ServiceError for a refusal, and for a body that isn't the service's: one that
 * broke off, or the page of a proxy or of a hotel's Wi-Fi. An accepted change may have no data, a read may not.
 */
export function dataOf<Data extends object>(status: number, body: string, isChange = false): Data {
  const isSuccess = status >= 200 && status < 300;
  const reply = parsed(body);
  if (isObject(reply)) {
    const { ok, error, ...rest } = (Array.isArray(reply) ? { data: reply } : reply) as ApiEnvelope<Data>;
    if (!isSuccess || !(ok ?? !(error || (status === 200 && isMessageAlone(rest))))) throw refusalIn(reply, status);
    const data = 'data' in rest ? rest.data : Object.keys(rest).length > 0 && rest;
    if (isObject(data)) return data as Data;
  }
  if (isSuccess && isChange && reply !== undefined) return {} as Data;
  throw new ServiceError(`HTTP ${status}`, isSuccess ? 0 : status);
}

/** Some refusals have status 200 and neither `ok` nor `error`: only a message, perhaps with a code. */
const isMessageAlone = ({ message, code: _, ...others }: { message?: string; code?: unknown }): boolean =>
  Boolean(message) && Object.values(others).every((value) => value === null);

/** Null for an empty body, undefined for one that is no JSON. */
function parsed(body: string): unknown {
  try {
    return JSON.parse(body.trim() || 'null');
  } catch {
    return undefined;
  }
}

function refusalIn(reply: ApiEnvelope, status: number): ServiceError {
  const { ok, error, message } = withoutNulls(reply);
  const said = typeof error === 'object' ? error : { message: error };
  const { code = '' } = said;
  // Gateways reply in JSON, too, but in other words.
  const isRefusal = ok === false || error !== undefined || message !== undefined;
  const reason = message || said.message || (isRefusal ? '' : `HTTP ${status}`);
  return new ServiceError(reason, status, isRefusal ? code : undefined, { cause: reply });
}
