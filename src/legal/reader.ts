import { html, render } from 'lit-html';
import { $, icon, LAYER, openOverlay, type Overlay } from '../core';
import { LEGAL_DOCUMENTS, type LegalKind } from './documents';
import './reader.css';

let open: Overlay | undefined;

/** Shows a legal page over the app; anything unknown shows the user agreement. */
export function showLegalReader(kind: LegalKind): void {
  open ??= openReader();
  show(open, kind);
}

function openReader(): Overlay {
  const overlay = openOverlay({
    name: 'od-legal',
    layer: $('#kx-entry-gate, #od-consent') ? LAYER.readerOverGate : LAYER.reader,
    label: '',
    // However it was closed, the reader's entry leaves the history with it.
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
  // A link may have led on to another page.
  const nameShown = ({ currentTarget }: Event) => {
    const { pathname } = (currentTarget as HTMLIFrameElement).contentWindow!.location;
    const shown = Object.values(LEGAL_DOCUMENTS).find(([page]) => pathname.endsWith(`/${page}`));
    if (shown) $('h2', element)!.textContent = shown[1];
  };
  render(
    html`<div class="legal-reader">
      <header>
        <button type="button" class="icon-button" aria-label="返回" @click=${close}>${icon('back')}</button>
        <h2>${title}</h2>
      </header>
      <iframe src=${new URL(`legal/${page}?embed=1`, document.baseURI).href} title=${title} @load=${nameShown}></iframe>
    </div>`,
    element,
  );
}
