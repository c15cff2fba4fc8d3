import { dataOwner } from '../../net';
import { App } from '../app';
import { viewOf } from './views';

// A place is a view and its subject (a recording, a person). Each history entry stores its place: so it belongs to one tab,
// survives a reload, and "back" leads to the same recording again.

export interface Place {
  view: string;
  /** The view's subject: a recording's id or a person's name. */
  of?: string;
}

/** State of a history entry. Entries without `kxNav` belong to overlays, which close themselves. */
interface Entry {
  kxNav: string;
  kxOf?: string;
  kxDepth: number;
  /** The user at that time. Other users never return to this entry. */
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

/** The shown place: the same object until the user navigates. */
export const here = () => shown;

export function arriveAt(place: Place): void {
  if (!isSame(place, shown)) shown = place;
}

/** Id of the recording that is the shown view's subject. */
export const recordingHere = () => (viewOf(shown.view)?.ofRecording ? shown.of : undefined);

/** A view of a recording that is entered without one shows the open recording. */
export function placeOf(view: string, of?: string): Place {
  return { view, of: of ?? ((viewOf(view)?.ofRecording && App.activeId) || undefined) };
}

/** Replaces the subject of the shown place, because it was deleted or renamed. */
export function changeSubject(of: string | undefined): void {
  shown = { ...shown, of };
  const entry = entryShown();
  if (entry?.kxNav === shown.view) history.replaceState(entryOf(shown, entry.kxDepth ?? 0), '');
}
