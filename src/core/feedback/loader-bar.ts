import { announce } from '../ui/announce';
import './loader-bar.css';

// A thin bar that confirms a tap. It disappears during long loads, and never appears while recording.

const SHOWN_MS = 1500;

/** Keys of the loads under way. */
const loads = new Set<unknown>();
let hideTimer = 0;

/** True while the user waits for something that they have tapped. */
export const isLoading = () => loads.size > 0;

const text = document.createElement('span');
text.className = 'lcap';
const bar = document.createElement('div');
bar.id = 'kxLoader';
bar.append(text);
// From the start: the delay in its style doesn't apply to an element that has just been added.
document.body.append(bar);
// After the delay.
bar.addEventListener('transitionstart', ({ propertyName }) => {
  if (propertyName === 'opacity' && bar.matches('.on')) announce(text.textContent);
});

function show(caption: string): void {
  text.textContent = caption;
  bar.classList.add('on');
  clearTimeout(hideTimer);
  hideTimer = window.setTimeout(hide, SHOWN_MS);
}

const hide = () => bar.classList.remove('on');

function done(key: unknown): void {
  loads.delete(key);
  if (loads.size === 0) hide();
}

export const kxLoader = {
  start(key: unknown, { label = '' }: { label?: string } = {}): void {
    loads.add(key);
    show(label);
  },
  done,
  fail: done,
};

/** Shows the loader bar with a caption while `work` runs; brief work shows nothing. */
export function withLoaderBar<T>(caption: string, work: Promise<T>): Promise<T> {
  kxLoader.start(work, { label: caption });
  return work.finally(() => done(work));
}
