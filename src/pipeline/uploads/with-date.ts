import type { NativeUploadPayload } from '../types';
import type { QueuedUpload } from './upload-store';

/** The metadata of a shell's recording that an earlier version has queued without any. */
const shellMetadata = ({ id, capture_recovered = false, segment_count = 0 }: NativeUploadPayload) =>
  ({ client_session_id: id || '', capture_engine: 'native_android', capture_recovered, segment_count });

/** A queued recording whose metadata tell its date: the service dates it by its arrival. Unreadable metadata stay as they are. */
export function withDate(item: QueuedUpload): QueuedUpload {
  const { payload, createdAt } = item;
  let metadata = payload.metadata ?? JSON.stringify('id' in payload ? shellMetadata(payload) : {});
  try {
    const known = JSON.parse(metadata) as { recorded_at?: unknown };
    // One of a killed app is queued days later.
    known.recorded_at ??= new Date(createdAt);
    metadata = JSON.stringify(known);
  } catch {
    // An upload never fails over its date.
  }
  return { ...item, payload: { ...payload, metadata } } as QueuedUpload;
}
