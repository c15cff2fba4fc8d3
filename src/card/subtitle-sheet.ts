import { openChoiceSheet, type ChoiceItem } from '../core/ui/choice-sheet';
import { languages } from '../core/ui/languages';
import { live } from './live';
import { settings } from './settings';

/** Most people need one of these. */
const COMMON = ['zh', 'en', 'ja'];

export function chooseSubtitles(): void {
  const current = settings.subtitles();
  const offered = languages.filter(({ enabled }) => enabled);
  const firstCell = offered.find(({ code }) => !COMMON.includes(code));
  const items = offered.map((language): ChoiceItem<string> => {
    const { code, nativeName, zhName } = language;
    const isCommon = COMMON.includes(code);
    const common = code === 'zh' ? '出中文字幕（推荐）' : `出${zhName}字幕`;
    return {
      v: code,
      nm: nativeName,
      sub: isCommon ? common : zhName,
      on: code === current,
      cell: !isCommon,
      sec: language === offered[0] ? '常用' : language === firstCell ? `全部语言（${offered.length}）` : undefined,
    };
  });
  openChoiceSheet({
    icon: 'interpret',
    title: '实时翻译',
    sub: '自动识别对方语言',
    items: [{ v: '', nm: '关', sub: '只出原文转写', on: !current }, ...items],
    onPick: live.setSubtitles,
  });
}
