/** Request options with limits for this request. */
export interface KestroInit extends RequestInit {
  __kestroTimeoutMs?: number;
  /** Longest pause within the body. */
  __kestroPauseMs?: number;
  /** The caller repeats the request itself. */
  __kestroOnce?: boolean;
}

export type Input = string | URL | Request;

export function requestUrl(input: Input): string {
  return input instanceof Request ? input.url : String(input);
}

export function requestMethod(input: Input, init?: RequestInit): string {
  return (init?.method ?? (input instanceof Request ? input.method : 'GET')).toUpperCase();
}

const WORK = /\/aggregates\/(personal-insight|monthly-report|weekly-digest|decision-portrait).*[?&]force=1(&|$)/;

/** Reads that start minutes of computation on the service. They are never repeated, because the work would be done twice. */
export const isWork = (url: string): boolean => WORK.test(url);

const RULES: [RegExp, number][] = [
  [/\/stream([/?]|$)/, 45_000],
  [/\/translate\/tts([/?]|$)/, 60_000],
  [/\/ai\/asr([/?]|$)/, 90_000],
  [WORK, 180_000],
];

/** Upload speed of a slow line: photos and hours of translated text have megabytes. */
const LETTERS_PER_MS = 10;

/** Time limit until the response head. */
export function requestTimeoutMs(input: Input, init?: KestroInit): number {
  const own = init?.__kestroTimeoutMs;
  if (typeof own === 'number' && Number.isFinite(own) && own > 0) return Math.max(1000, Math.round(own));
  const url = requestUrl(input);
  const rule = RULES.find(([pattern]) => pattern.test(url));
  if (rule) return rule[1];
  const uploadsRecording = requestMethod(input, init) === 'POST' && /\/records([/?]|$)/.test(url) && init?.body instanceof FormData;
  if (uploadsRecording) return 180_000;
  return 30_000 + (typeof init?.body === 'string' ? Math.floor(init.body.length / LETTERS_PER_MS) : 0);
}

export class KestroTimeoutError extends Error {
  override name = 'TimeoutError';
  code = 'KESTRO_FETCH_TIMEOUT';
  constructor(readonly timeoutMs: number) {
    super(`请求超时（${Math.round(timeoutMs / 1000)} 秒）`);
  }
}
