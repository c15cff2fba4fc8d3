import { listedUnder } from '../../core/records/listed-under';
import { removeRecording } from '../../core/records/remove';
import { unanswered } from '../../core/service-data/unanswered';
import { removeQueued, removeSame } from './queued-uploads';
import { stopSending } from './running-uploads';
import { allUploads } from './upload-store';

/** The upload keys of deleted recordings are stored under this name: the shell goes on uploading, even without a page. */
const DELETED = 'deleted upload';

/** Deletes a recording that waits for its upload, or is being uploaded. */
export async function deleteQueued(id: number): Promise<void> {
  const item = (await allUploads()).find((one) => one.id === id);
  const key = item?.payload.client_ref;
  // A recording that is listed already, because only the reply was lost, stays: the user deletes its second row.
  if (key && !listedUnder(key)) unanswered.add(DELETED, key);
  await stopSending(id);
  // An earlier version has queued the same recording several times.
  await (item ? removeSame(item) : removeQueued(id));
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
