import type { Account } from './store';

const MINUTE_MS = 60_000;

/** Limits the requests of an account in any minute. */
export class RateLimit {
  /** No limit by default. */
  perMinute = Infinity;

  private readonly recent = new Map<Account, number[]>();

  /** The refusal of a call over the limit; undefined for an allowed one. */
  refuse(account: Account, now = Date.now()): Response | undefined {
    const calls = (this.recent.get(account) ?? []).filter((at) => at > now - MINUTE_MS);
    this.recent.set(account, calls);
    if (calls.length < this.perMinute) {
      calls.push(now);
      return undefined;
    }
    const retryAfter = Math.ceil((calls[0]! + MINUTE_MS - now) / 1000);
    const error = { code: 'QUOTA_RATE_LIMITED', message: `exceeded ${this.perMinute} req/min`, retryable: true, retryAfter };
    return Response.json({ ok: false, error }, { status: 429, headers: { 'Retry-After': String(retryAfter) } });
  }
}
