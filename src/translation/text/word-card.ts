import { API, streamEvents } from '../../net';

/** The dictionary's entry for a phrase, growing as it is written. */
export async function* explainWord(phrase: string, signal: AbortSignal): AsyncGenerator<string> {
  const message = `请用中文简洁给出「${phrase}」的词义卡:词性、2-3 个常用义项(每项一行,不超过 15 字)、1 条双语例句。只输出这些内容,不要开场白。`;
  let text = '';
  for await (const { data } of streamEvents(API.agentChat, { message, role: 'founder', prior_messages: [] }, { signal })) {
    const piece = data as { type?: string; text?: string; delta?: string };
    text += (piece.type === 'text' ? piece.text : piece.delta) ?? '';
    if (text) yield text;
  }
}
