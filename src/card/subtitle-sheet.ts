import { openChoiceSheet } from '../core/ui/choice-sheet';
import { languageItems } from '../core/ui/language-items';
import { live } from './live';
import { settings } from './settings';

export function chooseSubtitles(): void {
  const current = settings.subtitles();
  openChoiceSheet({
    icon: 'interpret',
    title: '实时翻译',
    sub: '自动识别对方语言',
    items: [
      { v: '', nm: '关', sub: '只出原文转写', on: !current },
      ...languageItems(current, ({ code, zhName }, isCommon) => (isCommon ? `出${zhName}字幕${code === 'zh' ? '（推荐）' : ''}` : zhName)),
    ],
    onPick: live.setSubtitles,
  });
}
