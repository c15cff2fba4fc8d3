import { announce } from '../ui/announce';
import './loader-bar.css';

// A thin bar that confirms a tap. It disappears during long loads, and never appears while recording.

const SHOWN_MS = 1500;

/** Keys of the loads under way. */
const loads = new Set<string>();
let hideTimer = 0;

const text = document.createElement('span');
text.className = 'lcap';
const bar = document.createElement('div');
bar.id = 'kxLoader';
bar.append(text);
// From the start: the delay in its style doesn't apply to an element that has just been added.
document.body.append(bar);

function show(caption: string): void {
  text.textContent = caption;
  bar.classList.add('on');
  announce(caption);
  clearTimeout(hideTimer);
  hideTimer = window.setTimeout(hide, SHOWN_MS);
}

function hide(): void {
  clearTimeout(hideTimer);
  bar.classList.remove('on');
}

function done(key: string): void {
  loads.delete(key);
  if (loads.size === 0) hide();
}

export const kxLoader = {
  start(key: string, { label = '' }: { label?: string } = {}): void {
    loads.add(key);
    show(label);
  },
  done,
  fail: done,
};

let count = 0;

/** Shows the loader bar with a caption while `work` runs; brief work shows nothing. */
export async function withLoaderBar<T>(caption: string, work: Promise<T>): Promise<T> {
  const key = `load-${++count}`;
  kxLoader.start(key, { label: caption });
  try {
    return await work;
  } finally {
    done(key);
  }
}
