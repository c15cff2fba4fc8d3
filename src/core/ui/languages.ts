export interface LanguageEntry {
  /** Code used by the service. */
  code: string;
  nativeName: string;
  zhName: string;
  /** The service's quality class; unused here, kept so that the list equals the service's. */
  tier: 'A' | 'B' | 'C';
  simulEngine: 'ast' | 'gummy';
  /** Only enabled languages are offered, in the order of the list. */
  enabled: boolean;
}

const offered = (code: string, nativeName: string, zhName: string): LanguageEntry =>
  ({ code, nativeName, zhName, tier: 'A', simulEngine: 'ast', enabled: true });
const heldBack = (code: string, nativeName: string, zhName: string, tier: 'B' | 'C'): LanguageEntry =>
  ({ code, nativeName, zhName, tier, simulEngine: 'gummy', enabled: false });

/** All languages. */
export const languages: readonly LanguageEntry[] = [
  offered('zh', '中文', '中文'),
  offered('en', 'English', '英语'),
  offered('ja', '日本語', '日语'),
  offered('es', 'Español', '西班牙语'),
  offered('fr', 'Français', '法语'),
  offered('de', 'Deutsch', '德语'),
  offered('pt', 'Português', '葡萄牙语'),
  offered('id', 'Bahasa Indonesia', '印尼语'),
  offered('ko', '한국어', '韩语'),
  offered('ru', 'Русский', '俄语'),
  offered('it', 'Italiano', '意大利语'),
  offered('th', 'ไทย', '泰语'),
  offered('nl', 'Nederlands', '荷兰语'),
  offered('ms', 'Bahasa Melayu', '马来语'),
  offered('vi', 'Tiếng Việt', '越南语'),
  offered('pl', 'Polski', '波兰语'),
  heldBack('da', 'Dansk', '丹麦语', 'B'),
  heldBack('uk', 'Українська', '乌克兰语', 'B'),
  heldBack('sv', 'Svenska', '瑞典语', 'B'),
  heldBack('ar', 'العربية', '阿拉伯语', 'C'),
  heldBack('hi', 'हिन्दी', '印地语', 'C'),
];

export const offeredLanguages = languages.filter(({ enabled }) => enabled);

/** Native name of a language; its code if it isn't offered. */
export const languageName = (code: string): string => offeredLanguages.find((language) => language.code === code)?.nativeName ?? code;
