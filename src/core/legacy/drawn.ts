import { render, type TemplateResult, type nothing } from 'lit-html';
import type { DirectiveResult } from 'lit-html/directive.js';
import { on, type AppEvents } from '../events';
import type { Visit } from '../places/views';

/** Draws a surface now and after each of these events, while it is displayed. */
export function keepDrawn(
  { view, signal }: Visit,
  content: () => TemplateResult | DirectiveResult | typeof nothing,
  ...news: (keyof AppEvents)[]
): () => void {
  const draw = () => {
    if (!signal.aborted) render(content(), view);
  };
  for (const name of news) on(name, draw, signal);
  draw();
  return draw;
}
