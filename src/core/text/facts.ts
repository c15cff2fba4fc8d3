import { html } from 'lit-html';

/** Joins the facts that aren't empty with dots. */
export const dotted = (...facts: unknown[]) => facts.filter(Boolean).flatMap((fact, index) => (index > 0 ? [' · ', fact] : [fact]));

/** A duration, styled differently from a time of day: "11:44" could be either. */
export const markedLength = (length: string) => length && html`<span class="length">${length}</span>`;
