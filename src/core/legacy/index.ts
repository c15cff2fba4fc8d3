import { fetchAhead } from '../../net/fetch-ahead';
import type { Screen, Visit } from '../places/views';

// Legacy surfaces are hidden by the page's styles, and kept for scripts that address or display them. A surface is
// fetched, drawn and updated only while it is displayed.

export interface LegacySurface {
  /** The id of its container. */
  id: string;
  /** Selector of the element that the container is put into or beside. */
  place: string;
  /** Position relative to that element; by default at its end. */
  where?: InsertPosition;
  /** A screen that is entered when the container is displayed, and left when it is hidden. */
  part: () => Promise<Screen>;
}

interface Container {
  part: () => Promise<Screen>;
  visit?: AbortController;
}

const containers = new Map<Element, Container>();

/** Watches whether containers are displayed: hidden ones have no size. */
let sizes: ResizeObserver | undefined;

export function addLegacy({ id, place, where, part }: LegacySurface): void {
  const view = document.createElement('section');
  view.className = 'legacy';
  view.id = id;
  const host = document.querySelector(place);
  if (where) host?.insertAdjacentElement(where, view);
  else if (host) {
    // Before the screen's own content: lit clears everything after the beginning of its part.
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

/** Enters a displayed surface again, with current data. */
export function redrawLegacy(id: string): void {
  for (const [view, container] of containers) {
    if (view.id !== id || !container.visit) continue;
    container.visit.abort();
    container.visit = undefined;
    follow(view as HTMLElement);
  }
}

async function enter(part: () => Promise<Screen>, visit: Visit): Promise<void> {
  // A failed import leaves the surface empty, without a message.
  const screen = await fetchAhead(part);
  if (screen && !visit.signal.aborted) await screen.enter(visit);
}

/** An operation whose module is imported on the first call. */
export function fetched<Args extends unknown[], Result>(
  load: () => Promise<(...args: Args) => Result | Promise<Result>>,
): (...args: Args) => Promise<Result> {
  return async (...args) => (await load())(...args);
}

type Fetched<Module> = {
  [Name in keyof Module]: Module[Name] extends (...args: infer Args) => infer Result ? (...args: Args) => Promise<Awaited<Result>> : never;
};

/** `fetched` for several operations of one module. */
export function fetchedAll<Module extends object, Name extends keyof Module & string>(
  load: () => Promise<Module>,
  ...names: Name[]
): Pick<Fetched<Module>, Name> {
  const operations = names.map((name) => [name, fetched(async () => (await load())[name] as () => unknown)]);
  return Object.fromEntries(operations) as Pick<Fetched<Module>, Name>;
}
