import { html, render, type TemplateResult } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { $, icon, LAYER, openOverlay, type Overlay } from '../core';
import { LEGAL_DOCUMENTS, type LegalKind } from './documents';
import './reader.css';

let open: Overlay | undefined;

/** Undefined for the browser's error page, which scripts can't access. */
function addressOf(frame: HTMLIFrameElement): string | undefined {
  try {
    return frame.contentWindow!.location.pathname;
  } catch {
    return undefined;
  }
}

/** Shows a legal page over the app. An unknown kind shows the user agreement. */
export function showLegalReader(kind: LegalKind): void {
  open ??= openReader();
  show(open, kind);
}

function openReader(): Overlay {
  const overlay = openOverlay({
    name: 'od-legal',
    layer: $('#kx-entry-gate, #od-consent') ? LAYER.readerOverGate : LAYER.reader,
    label: '',
    // The reader's history entry must go, however the reader was closed.
    onClose: () => {
      open = undefined;
      if ((history.state as { odOverlay?: string } | null)?.odOverlay === 'legal') history.back();
    },
  });
  const { kxDepth = 0 } = (history.state ?? {}) as { kxDepth?: number };
  history.pushState({ odOverlay: 'legal', kxDepth: kxDepth + 1 }, '');
  addEventListener('popstate', overlay.close, { signal: overlay.signal });
  return overlay;
}

function show({ element, close }: Overlay, kind: LegalKind): void {
  const [page, title] = LEGAL_DOCUMENTS[kind] ?? LEGAL_DOCUMENTS.terms;
  element.ariaLabel = title;
  const shown = ({ currentTarget }: Event) => {
    const address = addressOf(currentTarget as HTMLIFrameElement);
    if (!address) return paint(unreachable);
    // A link in the page may have led to another document. Some servers add a slash or a file name to its address.
    const document = Object.values(LEGAL_DOCUMENTS).find(([page]) => address.includes(`/${page}`));
    if (document) $('h2', element)!.textContent = document[1];
  };
  const paint = (content: TemplateResult) => {
    const reader = html`<div class="legal-reader">
      <header>
        <button type="button" class="icon-button" aria-label="返回" @click=${close}>${icon('back')}</button>
        <h2>${title}</h2>
      </header>
      ${content}
    </div>`;
    // A new key for each document: otherwise the frame would stay on a page reached by a link.
    render(keyed({}, reader), element);
  };
  const address = new URL(`legal/${page}?embed=1`, document.baseURI).href;
  const read = () => paint(html`<iframe src=${address} title=${title} @load=${shown}></iframe>`);
  const unreachable = html`<button type="button" class="state wide" @click=${read}>
    ${icon('signal')}<strong>页面没能打开</strong><span>联网后点此重试</span>
  </button>`;
  read();
}
