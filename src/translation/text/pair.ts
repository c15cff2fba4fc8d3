import { pickLanguage } from '../pickers';
import { textScreen } from './open';

/** The languages of typed and photographed text. The source may be "auto". */
export const textPair = { sl: 'zh', tl: 'en' };

/** Asks for both languages. The source is changed, and has to be painted, even if the second question is dismissed. */
export function pickTextPair(sub: string, paint: () => void, onDone = paint): void {
  pickLanguage({ title: '原文语言', sub, current: textPair.sl, auto: true }, (sl) => {
    textPair.sl = sl;
    paint();
    pickLanguage({ title: '目标语言', current: textPair.tl }, (tl) => {
      // The text screen would show it under the name of the new language.
      if (tl !== textPair.tl) textScreen.translation = '';
      textPair.tl = tl;
      onDone();
    });
  });
}
