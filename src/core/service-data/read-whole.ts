import { read, ServiceError, type AskOptions } from '../../net';
import { withoutNulls } from '../../shell/without-nulls';

/**
 * Reads data that the service accepts only as a whole. `shown` has the parts that this page has shown. A reply that lacks one
 * of them is incomplete, unless that part was empty: saving a change of such a reply would erase the part. Null is no lack.
 */
export async function readWhole<Data extends object>(address: string, shown: Partial<Data>, options?: AskOptions): Promise<Data> {
  const parts = Object.entries(shown);
  const ask = () => read<Data>(address, { ...options, anew: true, withNulls: true });
  const lacks = (data: Data) => parts.filter(([name]) => data[name as keyof Data] === undefined);
  let data = await ask();
  if (lacks(data).length > 0) data = await ask();
  const isBroken = lacks(data).some(([, known]) => Object.keys(known ?? '').length > 0);
  if (isBroken) throw new ServiceError('', 0);
  return withoutNulls(data);
}
