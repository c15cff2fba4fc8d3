import { emit } from '../../core';
import { draftOf } from '../../core/drafts/draft';
import { afterRead, isOpen, type Listed, type Word } from '../../core/drafts/word';
import { placeOf, wordOn, wordsOn } from '../../core/drafts/words';
import { typed } from '../../core/ui/typed';
import { loadJson, newKey, saveJson } from '../../net';
import { own } from '../../net/own';
import type { AgentRun } from '../runs/agent-run';
import { deedOf, idOf, waitingIn, type Waiting } from './groups';
import { editOf } from './text';

// Keeps the user's words on drafts. They outlive the page, and hold in every window.

declare module '../../core/events' {
  interface AppEvents {
    'approvals-changed': void;
  }
}

const KEPT_MS = 90 * 86_400_000;

/** What a list of runs has told of a draft. */
export interface News {
  id: string;
  before: Word;
  now?: Word;
}

/** Without a word the draft waits. False when the device has no room for it. */
export function keepWord(recordId: string, id: string, word?: Word): boolean {
  const isKept = own.set(placeOf(recordId, id), word);
  // What the user has written has been sent by now, or stands in the word.
  if (isKept && word && !isOpen(word)) typed.forget(editOf(id));
  return isKept;
}

export const newWord = (draft: Waiting, approved: boolean, more: Partial<Word> = {}): Word =>
  ({ state: 'going', approved, deed: deedOf(draft), subject: draftOf(draft.approval).subject, key: newKey(), toldAt: Date.now(), ...more });

/** Learns from a recording's runs what became of its drafts. `readAt` is when they were asked for. */
export function learn(recordId: string, runs: AgentRun[], readAt: number): News[] {
  takeOver(recordId, runs);
  keepUnsent(recordId, runs);
  return wordsOn(recordId).flatMap(({ id, word: before }) => {
    const isOld = Math.abs(readAt - before.toldAt) > KEPT_MS;
    const now = isOld ? undefined : afterRead(before, listedIn(runs, id), readAt);
    if (now === before) return [];
    // Only what the user has written themselves is kept for them.
    if (now?.isGuess && !typed.has(editOf(id))) now.body = undefined;
    keepWord(recordId, id, now);
    return isOld || now?.state === before.state ? [] : { id, before, now };
  });
}

const runOf = (runs: AgentRun[], id: string) => runs.find((run) => id.startsWith(`${run.id} `));

function listedIn(runs: AgentRun[], id: string): Listed {
  if (waitingIn(runs).some((draft) => idOf(draft) === id)) return 'waits';
  const run = runOf(runs, id);
  return !run || run.status === 'aborted' || run.status === 'error' ? 'ended' : 'decided';
}

/** A draft may expire while its user is still writing: their text stays, to copy. */
function keepUnsent(recordId: string, runs: AgentRun[]): void {
  for (const id of typed.names(editOf('')).map((name) => name.slice(editOf('').length))) {
    if (!runOf(runs, id) || listedIn(runs, id) === 'waits' || wordOn(recordId, id)) continue;
    const body = typed.text(editOf(id));
    keepWord(recordId, id, { state: 'gone', approved: false, deed: '', subject: '', body, key: '', toldAt: Date.now() });
  }
  // A run that goes on may list none of its drafts for a while.
  for (const { id, word: { state, approved, body } } of wordsOn(recordId)) {
    if (state !== 'gone' || approved || body === undefined || listedIn(runs, id) !== 'waits') continue;
    keepWord(recordId, id);
    typed.set(editOf(id), body);
  }
}

/** What earlier versions stored: which drafts were let go, and which copies the service still had to drop. */
function takeOver(recordId: string, runs: AgentRun[]): void {
  const sent = loadJson<{ recordId: string; deed: string; id: string }[]>('kx_sent_drafts') ?? [];
  const copies = loadJson<string[]>('kx_undropped_drafts') ?? [];
  const waiting = waitingIn(runs);
  const ofThis = sent.filter((one) => one.recordId === recordId);
  for (const { id, deed } of ofThis) {
    // One that still waits may have been on its way only when it was stored.
    const state = waiting.some((draft) => idOf(draft) === id) ? 'unknown' : 'sent';
    keepWord(recordId, id, { state, approved: true, deed, subject: '', key: '', toldAt: Date.now() });
  }
  const undropped = waiting.filter((draft) => copies.includes(idOf(draft)));
  for (const draft of undropped) keepWord(recordId, idOf(draft), newWord(draft, false, { state: 'unknown', isCopy: true }));
  if (ofThis.length) saveJson('kx_sent_drafts', sent.filter((one) => !ofThis.includes(one)));
  if (undropped.length) saveJson('kx_undropped_drafts', copies.filter((id) => !undropped.some((draft) => idOf(draft) === id)));
}

// Another window has told the service something, or learnt what became of it.
addEventListener('storage', ({ key }) => key?.includes(': draft ') && emit('approvals-changed'));
