import { Directive, directive } from 'lit-html/directive.js';
import { announce } from './announce';

/** Text in a template that is also announced to screen readers, when it appears and when it changes. */
export const told = directive(
  class extends Directive {
    private last = '';

    render(text: string): string {
      if (text !== this.last) announce((this.last = text));
      return text;
    }
  },
);
