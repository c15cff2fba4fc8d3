/*
 * Streams a word's entry from the chat service into `text` and reports each step through
 * `changed`. Each `explain` aborts the one before and keeps its own signal, so that pieces of an
 * older stream can't overwrite a newer entry.
 */
import { API } from '../../net';
import { streamEvents } from '../../net/event-stream';

/** The dictionary entry of a word. It grows while it is streamed. */
export class WordCard {
  /** Undefined without an entry, empty while loading. */
  text: string | undefined;
  private own = new AbortController();

  constructor(private readonly changed: () => void) {}

  clear(): void {
    // `changed` isn't called here: the caller has to repaint.
    this.own.abort();
    this.text = undefined;
  }

  async explain(phrase: string): Promise<void> {
    this.clear();
    const { signal } = (this.own = new AbortController());
    const say = (text?: string) => {
      if (signal.aborted) return;
      this.text = text;
      this.changed();
    };
    say('');
    try {
      for await (const text of entryOf(phrase, signal)) say(text);
    } catch {
      return say();
    }
    // A stream that ended without words would otherwise look like loading for good.
    if (!this.text) say();
  }
}

async function* entryOf(phrase: string, signal: AbortSignal): AsyncGenerator<string> {
  const message = `请用中文简洁给出「${phrase}」的词义卡:词性、2-3 个常用义项(每项一行,不超过 15 字)、1 条双语例句。只输出这些内容,不要开场白。`;
  let text = '';
  for await (const { data } of streamEvents(API.agentChat, { message, role: 'founder', prior_messages: [] }, { signal })) {
    const piece = data as { type?: string; text?: string; delta?: string };
    // Pieces add up: "ab", then "c" yields "ab", then "abc".
    text += (piece.type === 'text' ? piece.text : piece.delta) ?? '';
    if (text) yield text;
  }
}
