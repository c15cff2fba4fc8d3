import type { ChoiceItem } from './choice-sheet';
import { offeredLanguages, type LanguageEntry } from './languages';

/** The most used languages, shown as full rows above the grid of the others. */
const COMMON = ['zh', 'en', 'ja'];

/** The offered languages as items of a choice sheet, without `except`. */
export function languageItems(
  current: string,
  about: (language: LanguageEntry, isCommon: boolean) => string,
  except?: string,
): ChoiceItem<string>[] {
  const items = offeredLanguages
    .filter(({ code }) => code !== except)
    .map((language): ChoiceItem<string> => {
      const { code, nativeName } = language;
      const isCommon = COMMON.includes(code);
      return { v: code, nm: nativeName, sub: about(language, isCommon), on: code === current, cell: !isCommon };
    });
  items[0]!.sec = '常用';
  items.find(({ cell }) => cell)!.sec = `全部语言（${offeredLanguages.length}）`;
  return items;
}
