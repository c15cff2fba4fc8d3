import { App } from '../app';
import { onShortcut } from './shortcuts';

const isTyping = ({ target }: Event) => Boolean((target as Element).closest?.('input, textarea, [contenteditable]'));

/** "?" opens the help, unless it is typed into a field. */
export function installHelpKey(): void {
  onShortcut((event) => event.key === '?' && !isTyping(event), () => App.showHelp());
}
