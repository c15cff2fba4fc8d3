import { joined, type Correction } from './merge-corrections';
import { kxConfirmDialog } from '../ui/confirm-dialog';

const SHOWN = 50;
const LEAD = 12;

/** The words from shortly before the place where they differ, and how many are at stake when there are more. */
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
 * The text to save: a correction together with whatever was changed elsewhere meanwhile. Where both changed the same
 * words, the user says which stay; undefined when they would rather go on writing.
 */
export function withChangesElsewhere(correction: Correction, now: string): Promise<string | undefined> {
  const { mine, theirs, clashes } = joined(correction, now);
  const [first] = clashes;
  if (!first) return Promise.resolve(mine);
  return new Promise((resolve) =>
    kxConfirmDialog({
      title: '这里在别处也改过',
      body: `${clashes.length > 1 ? `共有 ${clashes.length} 处。` : ''}要保留哪边的文字？`,
      choices: [`我的：${differing(first.mine, first.theirs)}`, `别处的：${differing(first.theirs, first.mine)}`],
      okLabel: '保存',
      cancelLabel: '继续编辑',
      onOk: (choice) => resolve(choice === 1 ? theirs : mine),
      onCancel: () => resolve(undefined),
    }),
  );
}
