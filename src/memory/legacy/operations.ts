/*
 * Forwards a set of named operations to the application's own mechanisms. Data for the memory
 * screens goes out as a 'memory-told' event that carries just the parts a call was given, so a
 * receiver must cope with partial details. The loaders fetch nothing themselves and instead
 * navigate again to a view that is already open.
 */
import { activeView, emit, navigateTo, type AppOperations } from '../../core';
import { redrawLegacy } from '../../core/legacy';
import { openCommitment } from '../commitment-sheet';
import type { Commitment, Group } from '../commitments';
import { openPreferenceEditor } from '../preference-editor';

// Published operations of the legacy surfaces.

export { openSidePanel as _openPersonSidePanel } from './people-card';
export { openTimeTravel as _openTimeTravel } from './time-travel';

/**
 * Takes the arguments from the declaration in AppOperations, so a changed signature there shows up
 * here as a type error.
 */
type Operation<Name extends keyof AppOperations> = (...args: Parameters<AppOperations[Name]>) => void;

export const _renderMemPeople: Operation<'_renderMemPeople'> = (data) => emit('memory-told', { people: data?.people ?? [] });
export const _renderMemDigest: Operation<'_renderMemDigest'> = (digest) => emit('memory-told', { digest: digest ?? undefined });
export const _renderMemPortrait: Operation<'_renderMemPortrait'> = (portrait) => emit('memory-told', { portrait: portrait ?? undefined });
export const _renderMemTopics: Operation<'_renderMemTopics'> = (data) => emit('memory-told', { topics: data?.topics ?? [] });
/**
 * Without a digest the key is absent, whereas _renderMemDigest sends the key even when its value
 * is undefined.
 */
export const _renderMemThreads: Operation<'_renderMemThreads'> = (data, digest) =>
  emit('memory-told', { threads: data?.threads ?? [], ...(digest && { digest }) });
export const _renderMemInline = () => redrawLegacy('kx-mem-inline-host');

/**
 * The active view is compared when the returned function is called, not when it is made. A call
 * that arrives after the user has moved on does nothing instead of pulling them back.
 */
const renewView = (view: string) => () => {
  if (activeView() === view) navigateTo(view);
};
export const loadInsight = renewView('insight');
export const loadInitiatives = renewView('initiatives');
export { loadInitiatives as _renderCommitmentRing };
export const loadConflicts = renewView('conflicts');
export const loadPreferences = renewView('preferences');
export const __kxGraphLoad = renewView('graph');

/**
 * Of the two callbacks, the first does nothing and the second renews the initiatives view if it is
 * still active.
 */
export const _openCommitSheet = (commitment: Commitment, group: Group) =>
  openCommitment(commitment, group, () => undefined, loadInitiatives);
export const _openPreferenceAddModal = () => openPreferenceEditor(loadPreferences);
