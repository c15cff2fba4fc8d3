import { plugin, whenAvailable } from '../../shell';
import { navigateBack, parentOf } from './back-stack';
import { closeTopOverlay } from './close-top-overlay';
import { $ } from '../dom';
import { activeView } from './navigation';
import { entryShown } from './place';
import { viewOf } from './views';

/** Steps back over a history entry of an overlay within the view, which closes itself then. */
function leaveInnerEntry(): boolean {
  const entry = entryShown();
  if (!entry || entry.kxNav) return false;
  history.back();
  return true;
}

function goBack(): void {
  if (leaveInnerEntry()) return;
  navigateBack(parentOf(activeView() ?? 'rec'));
}

/** The shell's back key. It never closes the app, because a recording may be running. */
function androidBack(): void {
  if (closeTopOverlay() || leaveInnerEntry()) return;
  const view = activeView() ?? 'rec';
  if (view !== 'rec') return viewOf(view)?.root ? navigateBack('rec') : goBack();
  plugin('App').tell('minimizeApp');
}

/** Handles the back button of the top bar and the phone's back key. */
export function installBackKey(): void {
  $('.kx-navback')!.addEventListener('click', goBack);
  whenAvailable(() => plugin('App').has('addListener'), () => plugin('App').tell('addListener', 'backButton', androidBack));
}
