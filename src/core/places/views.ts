import { $ } from '../dom';

// What the frame knows of each view. A screen is described once; everything else follows from its description.

/** One stay of the user in a view. */
export interface Visit {
  /** The view's element, for the screen to render into. */
  view: HTMLElement;
  /** Ends when the user leaves. Whatever the screen opens (timers, sockets, streams, microphone) ends with it. */
  signal: AbortSignal;
  /** What the view is about, where it is about one thing. */
  of?: string;
  /** The user has come back to where they were. */
  returning?: boolean;
}

export interface Screen {
  /** Runs each time the view is entered. Entering a shown view again ends the old visit and begins a new one. */
  enter(visit: Visit): unknown;
}

export interface ViewDescription {
  name: string;
  /** What the top bar says; without it the texts of the view before stay. */
  title?: string;
  sub?: string;
  /** The screen draws a header of its own; the frame shows none above it. */
  ownHead?: boolean;
  /** One of the tabs at the bottom. */
  root?: boolean;
  /** Where "back" leads when the view was entered from elsewhere. */
  parent?: string;
  /** A reload returns to it. */
  restored?: boolean;
  /** Kept for those who enter it by name; fetched only then. */
  legacy?: boolean;
  /** It is about one recording. */
  ofRecording?: boolean;
  /** Somebody may be reading a recording there: nothing else opens over it by itself. */
  reading?: boolean;
  /** A talk that is open there has the microphone. */
  talking?: boolean;
  /** True once there is nothing left to return to; a step back passes over the view. */
  isOver?: (of?: string) => boolean;
  /** The screen itself, or how it is fetched: ahead of time when the page is idle, at the latest when it is entered. */
  screen?: Screen | (() => Promise<Screen>);
}

const descriptions = new Map<string, ViewDescription>();

/** Describes a view, or adds to its description; its element is made unless the page's markup has it. */
export function defineView(description: ViewDescription): void {
  const { name } = description;
  descriptions.set(name, { ...descriptions.get(name), ...description });
  if ($(`.phone-view[data-proto-state="${CSS.escape(name)}"]`)) return;
  const element = document.createElement('section');
  element.className = 'phone-view';
  element.dataset.protoState = name;
  $('.phone-screen-content')!.append(element);
}

export function viewOf(name: string | null): ViewDescription | undefined {
  return name === null ? undefined : descriptions.get(name);
}

export function allViews(): ViewDescription[] {
  return [...descriptions.values()];
}
