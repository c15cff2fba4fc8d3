import { html } from 'lit-html';
import { fmtDur, fmtWhen, openRecord, openSheet, toast } from '../../core';
import { API, send } from '../../net';
import { openText } from '../text/open';
import { archiveSession } from './archive';
import type { TranslateSession } from './session';

/** What a tap on a saved translation opens. `changed` runs when it has been archived or deleted. */
export function openSession(session: TranslateSession, changed: () => void): void {
  const { kind, title, archived, record_id, segments, created_at, duration_sec } = session;
  if (archived && record_id) return void openRecord(record_id);
  if (kind === 'text') return openText(segments?.[0]?.src, segments?.[0]?.dst);

  const sheet = openSheet(
    {
      title: title || (kind === 'listen' ? '同传' : '对话'),
      sub: `${fmtWhen(created_at)} · ${fmtDur(duration_sec)} · 未存档 · 保留 7 天，存档后长期保留`,
    },
    html`<div class="od-acts">
      <button type="button" class="button primary wide" @click=${async () => {
        sheet.close();
        if (await archiveSession(session)) changed();
      }}>存档</button>
      <button type="button" class="button wide od-delete" @click=${async () => {
        sheet.close();
        try {
          await send('DELETE', API.translateSession(session.id));
          toast('已删除');
          changed();
        } catch {
          toast('删除失败，请重试');
        }
      }}>删除</button>
    </div>`,
  );
}
