import { html } from 'lit-html';

/** What there is to say, with dots between. */
export const dotted = (...facts: unknown[]) => facts.filter(Boolean).flatMap((fact, index) => (index > 0 ? [' · ', fact] : [fact]));

/** How long something is: beside a day or an hour, 11:44 would be taken for a time of day. */
export const markedLength = (length: string) => length && html`<span class="length">${length}</span>`;
