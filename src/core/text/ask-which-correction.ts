import { joined, type Correction } from './merge-corrections';
import { kxConfirmDialog } from '../ui/confirm-dialog';
import { noteUnasked } from '../ui/double-tap';

const SHOWN = 50;
const LEAD = 12;

/** The text around the first difference, with the length of the whole when it is longer. */
function differing(text: string, other: string): string {
  let same = 0;
  while (same < text.length && text[same] === other[same]) same++;
  const from = Math.max(0, same - LEAD);
  const shown = text.slice(from, from + SHOWN).trim();
  if (!shown) return '删去这里';
  const goesOn = from + SHOWN < text.length;
  return `「${from ? '…' : ''}${shown}${goesOn ? '…' : ''}」${goesOn ? `共 ${text.length} 字` : ''}`;
}

/**
 * Merges a correction with changes made elsewhere since. Asks the user where both changed the same words; undefined when
 * they choose to go on editing. The question names the text, because the user may have left its editor.
 */
export function withChangesElsewhere(correction: Correction, now: string, name: string): Promise<string | undefined> {
  const { mine, theirs, clashes } = joined(correction, now);
  const [first] = clashes;
  if (!first) return Promise.resolve(mine);
  return new Promise((resolve) => {
    // It may come late: a tap that was meant for something else would overwrite the other words.
    noteUnasked(kxConfirmDialog({
      title: `「${name}」在别处也改过`,
      body: `${clashes.length > 1 ? `共有 ${clashes.length} 处。` : ''}要保留哪边的文字？`,
      choices: [`我的：${differing(first.mine, first.theirs)}`, `别处的：${differing(first.theirs, first.mine)}`],
      okLabel: '保存',
      cancelLabel: '继续编辑',
      onOk: (choice) => resolve(choice === 1 ? theirs : mine),
      onCancel: () => resolve(undefined),
    }));
  });
}
