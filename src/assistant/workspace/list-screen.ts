import { html, render, type TemplateResult } from 'lit-html';
import { icon, latest, viewElement, withLoaderBar, type IconName, type Visit } from '../../core';
import { onReturn } from '../../core/moments/on-return';
import { longList } from '../../core/lists/long-list';
import { awaited, unread } from '../../core/ui/state';
import { read } from '../../net';
import '../../core/ui/desk.css';
import './workspace.css';

declare module '../../core/app' {
  interface AppOperations {
    loadProjects(): Promise<void>;
    loadCalendar(): Promise<void>;
    loadArtifacts(category?: string): Promise<void>;
    loadRuns(): Promise<void>;
    loadTimeline(): Promise<void>;
    loadHealth(): Promise<void>;
  }
}

interface Empty {
  icon: IconName;
  title: string;
  lines: string[];
}

/** A read-only list of the service, read at each visit. */
export interface ListScreen<Data extends object> {
  id: string;
  /** Shown in the loader bar. */
  loading: string;
  address(): string;
  /** Undefined when there is nothing to show. Throws for a malformed answer. `renew` reads the list again. */
  content(data: Data, renew: () => void): TemplateResult | undefined;
  empty?: Empty;
  above?(load: () => void): TemplateResult;
}

type Enter = (visit: Visit) => Promise<void>;

export function listScreen<Data extends object>({ id, loading, address, content, empty, above }: ListScreen<Data>): Enter {
  const newest = latest();
  return async (visit) => {
    const { view, signal } = visit;
    const returnToPlace = longList(visit);
    const show = (body: TemplateResult) => {
      if (signal.aborted) return;
      render(html`${above?.(() => void load())}<div id=${id} class="workspace-list desk-column">${body}</div>`, view);
    };
    let hasFailed = false;
    const load = () => {
      show(awaited());
      return renew();
    };
    /** Reads the list again. The old one stays until the reply, and with it the reading position. */
    const renew = async () => {
      // A save may end after the visit. The next visit would then ignore the reply to its own request, and wait for good.
      if (signal.aborted) return;
      const isNewest = newest.begin();
      const body = await withLoaderBar(loading, read<Data>(address(), { retries: 2 }))
        .then((data) => content(data, () => void renew()) ?? emptyState(empty))
        .catch(() => failed);
      if (!isNewest()) return;
      hasFailed = body === failed;
      show(body);
      if (!hasFailed) returnToPlace();
    };
    const failed = unread(load);
    onReturn(() => hasFailed && load(), signal);
    await load();
  };
}

/** Reads a list again without a visit to its view. */
export const readAnew = (view: string, enter: Enter) =>
  enter({ view: viewElement(view), signal: new AbortController().signal });

export function emptyState({ icon: name, title, lines }: Empty = { icon: 'list', title: '', lines: [] }): TemplateResult {
  return html`<div class="state">${icon(name)}<strong>${title}</strong>${lines.map((line) => html`<span>${line}</span>`)}</div>`;
}

/** Draws a list; undefined for an empty one. */
export const listed = <Entry>(all: Entry[], draw: (all: Entry[]) => TemplateResult) => (all.length ? draw(all) : undefined);
