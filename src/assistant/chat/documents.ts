import { emit } from '../../core';
import type { Step } from '../../core/answers/progress';
import { isText, readDocument } from '../workspace/document-sheet';

/** By the first step that wrote the document; null for one that can't be read. */
const texts = new WeakMap<Step, string | null | undefined>();

/** The text of the document that a step of an answer has written. Undefined while it loads: `chat-changed` follows. */
export function documentOf({ path }: Step, steps: Step[]): string | null | undefined {
  const step = steps.find((one) => one.path === path)!;
  if (path && isText(path) && !texts.has(step)) {
    texts.set(step, undefined);
    void readDocument(path)
      .then((text) => texts.set(step, text), () => texts.set(step, null))
      .then(() => emit('chat-changed', {}));
  }
  return texts.get(step);
}
