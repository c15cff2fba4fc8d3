import { html, nothing, type TemplateResult } from 'lit-html';
import { iconInText } from '../../core';
import { followNewest } from '../../core/ui/follow-newest';

/** Keeps the newest of a growing list in sight and counts what a reader further up hasn't seen yet. */
export class NewestPill {
  private pane: HTMLElement | undefined;
  private follow: () => void = () => undefined;
  private following = true;
  /** How many there were when the reader left the end. */
  private seen = 0;
  private count = 0;

  constructor(private readonly changed: () => void) {}

  /** Call it after each change of the list. */
  update(pane: HTMLElement, count: number): void {
    this.count = count;
    if (this.pane !== pane) {
      this.pane = pane;
      this.follow = followNewest(pane, (following) => {
        this.following = following;
        this.seen = this.count;
        this.changed();
      });
    }
    this.follow();
  }

  /** Takes the number of the list's entries that is about to be shown. */
  button(id: string, count: number): TemplateResult | typeof nothing {
    const unseen = this.following ? 0 : count - this.seen;
    if (unseen <= 0) return nothing;
    return html`<button type="button" id=${id} class="od-newpill" @click=${() => (this.pane!.scrollTop = this.pane!.scrollHeight)}>${iconInText('down')} 最新 · +${unseen} 段</button>`;
  }
}
