import { html } from 'lit-html';
import { $$, activeView, fmtDur, isInOverlay, latest, openRecord } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { ignoreTaps } from '../../core/ui/steady-taps';
import { API, read, type ServiceError } from '../../net';
import { openText } from '../text/open';
import { textPair } from '../text/pair';
import { archiveSession } from './archive';
import { languagesOf, linesOf, whenTranslated, type TranslateSession } from './session';

export interface SessionEvents {
  changed(): void;
  remove(): void;
}

const openings = latest();

/** Opens the recording of an archived session, a text in the text screen, or the actions for any other session. */
export function openSession(session: TranslateSession, events: SessionEvents): void {
  const { kind, title, archived, record_id, created_at, duration_sec } = session;
  const isNewest = openings.begin();
  if (archived && record_id) return void openArchived(session, record_id, events, isNewest);
  if (kind === 'text') {
    // It is shown and read aloud in its own language.
    [textPair.sl, textPair.tl] = languagesOf(session);
    return openText(linesOf(session, 'src'), linesOf(session, 'dst'));
  }

  const sheet = openSheet(
    {
      title: title || (kind === 'listen' ? '同传' : '对话'),
      sub: `${whenTranslated(created_at)} · ${duration_sec ? `${fmtDur(duration_sec)} · ` : ''}未存档 · 保留 7 天，存档后长期保留`,
    },
    html`<div class="od-acts">
      <button type="button" class="button primary wide" @click=${async () => {
        sheet.close();
        if (await archiveSession(session)) events.changed();
      }}>存档</button>
      <button type="button" class="button wide od-delete" @click=${() => {
        sheet.close();
        events.remove();
      }}>删除</button>
    </div>`,
  );
}

/** When the recording has been deleted, the session is shown as not archived. */
async function openArchived(session: TranslateSession, recordId: string, events: SessionEvents, isNewest: () => boolean): Promise<void> {
  const from = activeView();
  if (await openRecord(recordId)) return;
  const isGone = await read(API.record(recordId)).then(() => false, ({ code }: ServiceError) => code === 'NOT_FOUND');
  // The user may have gone on to another session meanwhile.
  if (!isGone || activeView() !== from || isInOverlay() || !isNewest()) return;
  openSession({ ...session, archived: false }, events);
  // It opens late: a tap that was meant for the list could delete the session.
  const keys = $$('.od-acts').at(-1);
  if (keys) ignoreTaps(keys);
}
