import { holdReload } from '../../net';

/** A page that starts anew closes the browser's picker, and the choice is lost. */
export function installFileChoice(): void {
  document.addEventListener('click', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || target.type !== 'file') return;
    const release = holdReload('file choice');
    // Older browsers don't tell of a cancelled choice; but whoever touches the page again has left the picker.
    for (const answer of ['change', 'cancel', 'pointerdown']) addEventListener(answer, release, { capture: true, once: true });
  }, { capture: true });
}
