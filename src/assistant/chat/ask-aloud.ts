import { askAssistant } from '../../core/answers/ask-controls';

/** Whether the chat points out its microphone when it opens next. */
export const hint = { isWanted: false };

export function askAloud(): void {
  hint.isWanted = true;
  askAssistant();
}
