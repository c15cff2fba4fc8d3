import { dataOwner } from '../../net';
import { App } from '../app';
import { viewOf } from './views';

// What is shown, and whose: a view, and the recording or person that it is about. Each entry of the page's history keeps
// its own place, so it belongs to one tab, survives a reload, and "back" leads to the same recording again.

export interface Place {
  view: string;
  /** What the view is about, where it is about one thing: a recording's id, a person's name. */
  of?: string;
}

/** What this page writes into an entry. Entries without `kxNav` belong to overlays, which close themselves. */
interface Entry {
  kxNav: string;
  kxOf?: string;
  kxDepth: number;
  /** Who was there: it is nobody else's way back. */
  kxUser?: string;
}

export const entryShown = () => history.state as Partial<Entry> | null;

export function placeIn(entry: Partial<Entry> | null): Place | undefined {
  return entry?.kxNav ? { view: entry.kxNav, of: entry.kxOf } : undefined;
}

export const entryOf = ({ view, of }: Place, depth: number): Entry => ({ kxNav: view, kxOf: of, kxDepth: depth, kxUser: dataOwner() });

export const isOwnEntry = (entry: Partial<Entry> | null) => (entry?.kxUser ?? dataOwner()) === dataOwner();

export const isSame = (one: Place, other: Place) => one.view === other.view && one.of === other.of;

let shown: Place = { view: 'rec' };

/** The place that is on screen: the same object until the user goes elsewhere. */
export const here = () => shown;

export function arriveAt(place: Place): void {
  if (!isSame(place, shown)) shown = place;
}

/** The recording that the screen is about. */
export const recordingHere = () => (viewOf(shown.view)?.ofRecording ? shown.of : undefined);

/** A view that is entered by its name alone is about the open recording. */
export function placeOf(view: string, of?: string): Place {
  return { view, of: of ?? ((viewOf(view)?.ofRecording && App.activeId) || undefined) };
}

/** The screen goes on with another recording or person: the one it was about is gone, or known by another name. */
export function changeSubject(of: string | undefined): void {
  shown = { ...shown, of };
  const entry = entryShown();
  if (entry?.kxNav === shown.view) history.replaceState(entryOf(shown, entry.kxDepth ?? 0), '');
}
