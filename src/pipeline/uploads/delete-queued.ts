import { listedUnder } from '../../core/records/listed-under';
import { removeRecording } from '../../core/records/remove';
import { unanswered } from '../../core/service-data/unanswered';
import { removeQueued } from './queued-uploads';
import { stopSending } from './running-uploads';
import { allUploads } from './upload-store';

/** The upload keys of deleted recordings are stored under this name: the shell goes on uploading, even without a page. */
const DELETED = 'deleted upload';

/** Deletes a recording that waits for its upload, or is being uploaded. */
export async function deleteQueued(id: number): Promise<void> {
  const item = (await allUploads()).find((one) => one.id === id);
  if (item?.payload.client_ref) unanswered.add(DELETED, item.payload.client_ref);
  await stopSending(id);
  await removeQueued(id);
}

/** Deletes the recordings at the service that have arrived in spite of that. */
export function deleteArrived(): void {
  for (const { wish } of unanswered.of(DELETED)) {
    const record = listedUnder(wish);
    if (!record) continue;
    unanswered.forget(DELETED, wish);
    void removeRecording(record.id);
  }
}
