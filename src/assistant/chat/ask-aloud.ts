import { askAssistant } from '../../core/answers/ask-controls';

/** The chat shows its visitor where to speak. */
export const hint = { isWanted: false };

export function askAloud(): void {
  hint.isWanted = true;
  askAssistant();
}
