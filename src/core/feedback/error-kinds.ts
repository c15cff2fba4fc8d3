/** The kinds of failures shown to users. */
export type ErrorKind =
  | 'mic-blocked' | 'too-short' | 'silent' | 'asr-empty' | 'asr-failed' | 'summary-no-transcript' | 'summary-failed'
  | 'network' | 'translation-empty' | 'translation-failed' | 'start-fail' | 'stop-fail' | 'no-api' | 'unknown'
  | 'export-fail' | 'stale' | 'refused' | 'sound-lost' | 'rate-limited' | 'throttled';

type Scope = 'recording' | 'translation';

// The first match wins, so the order matters: throttled replies and final refusals both contain "HTTP 429", and the native
// upload reports every refusal as "HTTP", status and body.
const RULES: readonly [kind: ErrorKind, pattern: RegExp, scope?: Scope][] = [
  ['mic-blocked', /permission|notallowed|record_audio|麦克风.*权限|权限.*麦克风/is],
  ['throttled', /QUOTA_RATE_LIMITED|exceeded\s+\d+\s*req\s*\/?\s*min|请求(过于)?频繁|too\s+many\s+requests/i],
  ['rate-limited', /超出系统处理范围|单条时长上限|单条大小上限|quota\s+exceeded|HTTP\s+429|RATE_LIMITED/i],
  ['summary-no-transcript', /summary\s+source\s+transcript\s+(empty|too\s+short)|transcript\s+too\s+short|可用转写内容过短|转写内容为空|没有可生成纪要的文字/i],
  ['summary-failed', /纪要生成失败|摘要生成失败|summary\s+generation\s+failed|summary.*empty|纪要仍在生成|纪要.*为空|这次纪要还没有生成/is],
  ['asr-empty', /没识别到说话|没有识别到.*语音|empty\s+transcript|ASR.*empty|no\s+speech/is],
  ['asr-failed', /转写(服务)?失败|ASR.*failed|transcri(be|ption).*failed|speech.*service.*unavailable/is],
  ['translation-failed', /empty\s+translation|translation.*empty|译文.*为空|没有.*译文/is, 'translation'],
  ['translation-empty', /text\s+required|empty\s+input|输入.*为空|没有可翻译/is, 'translation'],
  ['network', /HTTP\s+\d|fetch|network|timeout|aborted|load\s+failed|connect|socket|ENET|EHOST|网络|超时/i],
  ['network', /unable\s+to\s+resolve\s+host|no\s+address\s+associated/i],
];

/** The kind of a failure by its message. Every value has one. */
export function classifyError(raw: unknown, scope: Scope = 'recording'): ErrorKind {
  const message = String((raw as { message?: unknown } | null | undefined)?.message || raw || '');
  const kind = RULES.find(([, pattern, only]) => (!only || only === scope) && pattern.test(message))?.[0] ?? 'unknown';
  return scope === 'translation' && (kind === 'network' || kind === 'unknown') ? 'translation-failed' : kind;
}

export const TERMINAL: { readonly [kind in ErrorKind]?: 1 } = { 'rate-limited': 1, 'mic-blocked': 1, 'asr-empty': 1 };

/** True for failures that a retry can't resolve. */
export function isTerminalError(kind: ErrorKind): boolean {
  return kind in TERMINAL;
}
