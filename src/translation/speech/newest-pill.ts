import { html, nothing, type TemplateResult } from 'lit-html';
import { iconInText } from '../../core';
import { followNewest } from '../../core/ui/follow-newest';

/** Keeps the end of a growing list in sight, and counts the new entries for a reader further up. */
export class NewestPill {
  private pane: HTMLElement | undefined;
  private follow: () => void = () => undefined;
  private following = true;
  /** The number of entries when the reader left the end. */
  private seen = 0;
  private count = 0;

  constructor(private readonly changed: () => void) {}

  /** To be called after each change of the list. */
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

  /** `count`: the entries that this drawing shows. */
  button(id: string, count: number): TemplateResult | typeof nothing {
    const unseen = this.following ? 0 : count - this.seen;
    if (unseen <= 0) return nothing;
    const showEnd = () => (this.pane!.scrollTop = this.pane!.scrollHeight);
    return html`<button type="button" id=${id} class="od-newpill" @click=${showEnd}>${iconInText('down')} 最新 · +${unseen} 段</button>`;
  }
}
