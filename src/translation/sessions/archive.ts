import { navigateTo, openRecord, toast, type Recording } from '../../core';
import { readPage } from '../../core/records/read-page';
import { wellFormed } from '../../core/records/well-formed';
import { API, asText, send, ServiceError } from '../../net';
import { create } from '../../net/create';
import { archiveBody, archiveText } from './archive-body';
import type { TranslateSession } from './session';

/** Shows a message. */
export type Say = (message: string) => void;

/** By the id of the session. A second request joins the first. */
const underWay = new Map<string, Promise<string | undefined>>();

/**
 * Archives a spoken translation as a recording. Returns the recording's id, or undefined after a failure. `isNew`: no earlier
 * attempt can have archived it.
 */
export function archiveSession(session: TranslateSession, say: Say = toast, isNew = false): Promise<string | undefined> {
  const { id, archived, record_id } = session;
  if (archived && record_id) return Promise.resolve(record_id);
  const attempt = underWay.get(id) ?? archive(session, say, isNew).finally(() => underWay.delete(id));
  underWay.set(id, attempt);
  return attempt;
}

async function archive(session: TranslateSession, say: Say, isNew: boolean): Promise<string | undefined> {
  if (!archiveText(session).trim()) {
    say('会话没有可存档的内容');
    return undefined;
  }
  say('存档中…');
  try {
    // An earlier attempt may have created the recording, and failed before the session was changed.
    const earlier = isNew ? undefined : await findRecording(session.id);
    // After the deletion of its recording, a session gets another one.
    const what = `${session.id} ${session.record_id ?? ''}`;
    const { id } = earlier ?? wellFormed(await create<Recording>(API.records, archiveBody(session), undefined, what));
    if (!id) throw new ServiceError('建档失败', 200, 'NO_RECORD');
    await send('PATCH', API.translateSession(session.id), { record_id: id, archived: true });
    say('已存档 · 双语纪要生成中，见 翻译记录');
    return id;
  } catch (error) {
    const { status, message } = error as ServiceError;
    say(`存档失败：${(status > 0 && message) || '网络异常'}`);
    return undefined;
  }
}

async function findRecording(sessionId: string): Promise<Recording | undefined> {
  const { records } = await readPage(API.recordsRecent);
  return records.find(({ metadata }) => asText(metadata?.translate_session_id) === sessionId);
}

/** The way back leads to the translation tab, not to the end screen. */
export function leaveForMinutes(recordId: string): void {
  navigateTo('talk');
  void openRecord(recordId);
}
