const RULES: [pattern: RegExp, text: string][] = [
  [/没识别到|没有识别到|empty\s+transcript|no speech|asr.*empty/is, '没有识别到清晰语音 · 请重新说一次'],
  [/permission|notallowed|麦克风|权限/i, '需要麦克风权限 · 请在系统设置中允许'],
  [/http\s\d|fetch|network|timeout|连接|网络|超时/i, '网络暂时不可用 · 已译内容已保留，恢复后自动继续'],
];

/** The text that is shown for an error message of the translation service. */
export function friendlyStreamError(raw: string): string {
  return RULES.find(([pattern]) => pattern.test(raw))?.[1] ?? '翻译服务暂时不可用 · 已译内容已保留，请稍后重试';
}
