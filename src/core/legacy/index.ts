import { fetchAhead } from '../../net/fetch-ahead';
import type { Screen, Visit } from '../places/views';

// Legacy surfaces are kept for those who still show them with styles of their own. The page's styles hide them all, and
// nobody pays for what they don't see: an legacy surface is fetched, drawn and asks the service only while it is displayed.

export interface LegacySurface {
  /** The id of its container. */
  id: string;
  /** Selects the element that the container is added to, or stands beside. */
  place: string;
  /** Where to put it; without it, it is shown at the end of that element. */
  where?: InsertPosition;
  /** The same as a screen: entered each time the container is displayed, and left when it no longer is. */
  part: () => Promise<Screen>;
}

interface Container {
  part: () => Promise<Screen>;
  visit?: AbortController;
}

const containers = new Map<Element, Container>();

/** Speaks up only for what is laid out, so hidden containers cost nothing. */
let sizes: ResizeObserver | undefined;

export function addLegacy({ id, place, where, part }: LegacySurface): void {
  const view = document.createElement('section');
  view.className = 'legacy';
  view.id = id;
  const host = document.querySelector(place);
  if (where) host?.insertAdjacentElement(where, view);
  else if (host) {
    // A screen that draws something else clears all that follows its beginning: only what stands before it is safe.
    const first = [...host.childNodes].find((node) => !(node instanceof Element && node.matches('.legacy')));
    host.insertBefore(view, first ?? null);
    view.style.order = '1';
  }
  containers.set(view, { part });
  sizes ??= new ResizeObserver((changes) => changes.forEach(({ target }) => follow(target as HTMLElement)));
  sizes.observe(view);
}

function follow(view: HTMLElement): void {
  const container = containers.get(view)!;
  const isDisplayed = view.getClientRects().length > 0;
  if (isDisplayed === Boolean(container.visit)) return;
  container.visit?.abort();
  container.visit = isDisplayed ? new AbortController() : undefined;
  if (container.visit) void enter(container.part, { view, signal: container.visit.signal }).catch(reportError);
}

/** Draws a surface anew, with what the service knows now; nothing while it isn't displayed. */
export function redrawLegacy(id: string): void {
  for (const [view, container] of containers) {
    if (view.id !== id || !container.visit) continue;
    container.visit.abort();
    container.visit = undefined;
    follow(view as HTMLElement);
  }
}

async function enter(part: () => Promise<Screen>, visit: Visit): Promise<void> {
  // Nobody has asked for it: what can't be had without a network leaves its place empty.
  const screen = await fetchAhead(part);
  if (screen && !visit.signal.aborted) await screen.enter(visit);
}

/** An operation whose code is fetched when it is called. */
export function fetched<Args extends unknown[], Result>(load: () => Promise<(...args: Args) => Result | Promise<Result>>): (...args: Args) => Promise<Result> {
  return async (...args) => (await load())(...args);
}

type Fetched<Module> = { [Name in keyof Module]: Module[Name] extends (...args: infer Args) => infer Result ? (...args: Args) => Promise<Awaited<Result>> : never };

/** Several operations of one module, by their names. */
export function fetchedAll<Module extends object, Name extends keyof Module & string>(load: () => Promise<Module>, ...names: Name[]): Pick<Fetched<Module>, Name> {
  return Object.fromEntries(names.map((name) => [name, fetched(async () => (await load())[name] as () => unknown)])) as Pick<Fetched<Module>, Name>;
}
