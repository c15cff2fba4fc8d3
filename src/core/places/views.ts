import { $ } from '../dom';

// Descriptions of all views. The frame derives titles, tabs, "back" and reloads from them.

/** One visit of the user to a view. */
export interface Visit {
  /** The view's element, for the screen to render into. */
  view: HTMLElement;
  /** Aborts when the user leaves the view. Pass it to everything that the screen opens: timers, sockets, streams, microphone. */
  signal: AbortSignal;
  /** The view's subject, if it has one. */
  of?: string;
  /** True when the user has gone back to this view. */
  returning?: boolean;
}

export interface Screen {
  /** Runs each time the view is entered. Entering a shown view again ends the old visit and begins a new one. */
  enter(visit: Visit): unknown;
}

export interface ViewDescription {
  name: string;
  /** Title in the top bar. Without one, the previous view's title stays. */
  title?: string;
  sub?: string;
  /** The screen draws its own header; the frame's is hidden. */
  ownHead?: boolean;
  /** One of the tabs at the bottom. */
  root?: boolean;
  /** Target of "back" without history. */
  parent?: string;
  /** Shown again after a reload. */
  restored?: boolean;
  /** Reachable by name only, and fetched only then. */
  legacy?: boolean;
  /** The subject is a recording. */
  ofRecording?: boolean;
  /** The user may be reading a recording here: nothing opens over it automatically. */
  reading?: boolean;
  /** A conversation in this view uses the microphone. */
  talking?: boolean;
  /** True when there is nothing left to show; steps back skip the view then. */
  isOver?: (of?: string) => boolean;
  /** The screen, or the import that fetches it: when the page is idle, at the latest when the view is entered. */
  screen?: Screen | (() => Promise<Screen>);
}

const descriptions = new Map<string, ViewDescription>();

/** Defines a view, or extends its description. Creates its element unless the page's markup has one. */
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
