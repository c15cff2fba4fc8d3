import { holdReload } from '../../net';

/** Blocks planned reloads while a file picker is open: a reload would close it and lose the choice. */
export function installFileChoice(): void {
  document.addEventListener('click', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || target.type !== 'file') return;
    const release = holdReload('file choice');
    // Older browsers have no `cancel` event. A touch on the page also means that the picker is closed.
    for (const answer of ['change', 'cancel', 'pointerdown']) addEventListener(answer, release, { capture: true, once: true });
  }, { capture: true });
}
