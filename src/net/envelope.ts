import { withoutNulls } from '../shell/without-nulls';

/** The body of every JSON reply of the API, except the flat replies of the sign-in endpoints. */
export interface ApiEnvelope<Data = unknown> {
  ok: boolean;
  data?: Data;
  error?: { code?: string; message?: string; retryable?: boolean; retryAfter?: number };
}

/**
 * Reads a reply as an envelope. An accepted change needs no body. Any other body that is no JSON object gives a refusal
 * of code BAD_REPLY rather than an exception, so that a gateway's error page reads like any other refusal.
 */
export async function readEnvelope<Data>(response: Response, isChange = false): Promise<ApiEnvelope<Data>> {
  try {
    const text = await response.text();
    if (isChange && response.ok && !text.trim()) return { ok: true };
    const body = withoutNulls(JSON.parse(text)) as Partial<ApiEnvelope<Data>> | null;
    if (body && typeof body === 'object' && !Array.isArray(body)) return { ...body, ok: body.ok ?? (response.ok && !body.error) };
  } catch {
    // falls through to the refusal
  }
  return { ok: false, error: { code: 'BAD_REPLY', message: `HTTP ${response.status}` } };
}
