import { hasMinutes, recordings, reprocess, toast, type Recording } from '../../core';
import { isWorthMinutes, pending, transcribeAgain } from '../../pipeline';
import { tellFailure } from '../failure-text';
import { isUnfinished } from '../keep-fresh';
import { repaint } from '../shown';

/** Recordings that the user has ordered to be processed again. */
export const remaking = new Set<string>();

const NO_SPEECH = /transcript too short|可用转写内容过短|转写内容为空|no speech|empty\s+transcript|transcript\s+empty/i;

const NOTHING_MADE = '这次没有整理出纪要，录音和已有内容都还在';

/** Has the service make the minutes again, or the transcript too, and reports the result. */
export async function remake({ id }: Recording, what: 'minutes' | 'everything', nothingMade = NOTHING_MADE): Promise<void> {
  if (remaking.has(id)) return;
  remaking.add(id);
  repaint();
  try {
    const made = await (what === 'everything' ? transcribeAgain(id) : reprocess(id, what));
    // The queue requests minutes that are missing beside a transcript.
    const isUnderWay = !hasMinutes(made) && (isUnfinished(made) || (what === 'everything' && isWorthMinutes(made)));
    // The queue also reports the result after the user has left this screen.
    if (isUnderWay) pending.enqueue(made);
    if (hasMinutes(made) || isUnderWay) await recordings.refresh(id);
    if (isUnderWay) toast(what === 'everything' ? '正在重试转写…' : '正在重试生成…');
    else if (!hasMinutes(made)) toast(nothingMade);
    else toast(what === 'everything' ? '转写和纪要已更新' : '纪要已重新生成');
  } catch (error) {
    await tellFailure(id, NO_SPEECH.test(String(error)) ? '还没有足够的转写文字，可以先回听' : '这次没有处理完成，录音和已有内容都还在');
  } finally {
    remaking.delete(id);
    repaint();
  }
}
