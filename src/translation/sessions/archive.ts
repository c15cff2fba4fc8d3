import { navigateTo, openRecord, toast, type Recording } from '../../core';
import { readPage } from '../../core/records/read-page';
import { wellFormed } from '../../core/records/well-formed';
import { API, asText, send, ServiceError } from '../../net';
import { create } from '../../net/create';
import { archiveBody, archiveText } from './archive-body';
import type { TranslateSession } from './session';

/** By the id of the session. A second request joins the first. */
const underWay = new Map<string, Promise<string | undefined>>();
/** Ids of recordings that aren't noted in their session yet: another attempt must not create a second recording. */
const created = new Map<string, string>();

/** Sessions that were created just now: no earlier attempt can have archived them. */
export const isNewlySaved = new WeakSet<TranslateSession>();

/** Archives a spoken translation as a recording. Returns the recording's id, or undefined after a failure. */
export function archiveSession(session: TranslateSession, say: (message: string) => void = toast): Promise<string | undefined> {
  const { id, archived, record_id } = session;
  if (archived && record_id) return Promise.resolve(record_id);
  const attempt = underWay.get(id) ?? archive(session, say).finally(() => underWay.delete(id));
  underWay.set(id, attempt);
  return attempt;
}

/** The recording of the session has been deleted. */
export function forgetArchive(session: TranslateSession): void {
  created.delete(session.id);
  Object.assign(session, { archived: false, record_id: null });
}

async function archive(session: TranslateSession, say: (message: string) => void): Promise<string | undefined> {
  if (!archiveText(session).trim()) {
    say('会话没有可存档的内容');
    return undefined;
  }
  say('存档中…');
  try {
    const recordId = created.get(session.id) ?? (await createRecording(session));
    created.set(session.id, recordId);
    await send('PATCH', API.translateSession(session.id), { record_id: recordId, archived: true });
    Object.assign(session, { record_id: recordId, archived: true });
    say('已存档 · 双语纪要生成中，见 翻译记录');
    return recordId;
  } catch (error) {
    const { isRefusal, status, message } = error as ServiceError;
    say(`存档失败：${isRefusal || status > 0 ? message : '网络异常'}`);
    return undefined;
  }
}

async function createRecording(session: TranslateSession): Promise<string> {
  // An earlier attempt may have created the recording, and failed before the session was changed.
  const earlier = isNewlySaved.delete(session) ? undefined : await findRecording(session.id);
  const { id } = earlier ?? wellFormed(await create<Recording>(API.records, archiveBody(session)));
  if (!id) throw new ServiceError('建档失败', 200, 'NO_RECORD');
  return id;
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
