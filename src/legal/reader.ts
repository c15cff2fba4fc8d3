import { html, render } from 'lit-html';
import { $, icon, LAYER, openOverlay, type Overlay } from '../core';
import { LEGAL_DOCUMENTS, type LegalKind } from './documents';
import './reader.css';

let open: Overlay | undefined;

/** Shows a legal page over the app; anything unknown shows the user agreement. */
export function showLegalReader(kind: LegalKind): void {
  open?.close();
  const [page, title] = LEGAL_DOCUMENTS[kind] ?? LEGAL_DOCUMENTS.terms;
  const reader = openOverlay({
    name: 'od-legal',
    layer: $('#kx-entry-gate, #od-consent') ? LAYER.readerOverGate : LAYER.reader,
    label: title,
    // However it was closed, the reader's entry leaves the history with it.
    onClose: () => {
      open = undefined;
      if ((history.state as { odOverlay?: string } | null)?.odOverlay === 'legal') history.back();
    },
  });
  open = reader;
  history.pushState({ odOverlay: 'legal' }, '');
  addEventListener('popstate', reader.close, { signal: reader.signal });
  render(
    html`<div class="legal-reader">
      <header>
        <button type="button" class="icon-button" aria-label="返回" @click=${reader.close}>${icon('back')}</button>
        <h2>${title}</h2>
      </header>
      <iframe src=${new URL(`legal/${page}?embed=1`, document.baseURI).href} title=${title}></iframe>
    </div>`,
    reader.element,
  );
}
