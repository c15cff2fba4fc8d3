import { Directive, directive } from 'lit-html/directive.js';
import { announce } from './announce';

/** A text in a template that is also told to whoever listens to the page: when it appears, and when it has changed. */
export const told = directive(
  class extends Directive {
    private last = '';

    render(text: string): string {
      if (text !== this.last) announce((this.last = text));
      return text;
    }
  },
);
