import { read, ServiceError, type AskOptions } from '../../net';

/**
 * Reads what the service takes only whole. `shown` is what this page has shown of the parts that are to be replaced: a reply without
 * one of them says that there is none only where none was shown. Taken at its word, the next change would erase what is there.
 */
export async function readWhole<Data extends object>(address: string, shown: Partial<Data>, options?: AskOptions): Promise<Data> {
  const parts = Object.entries(shown);
  const ask = () => read<Data>(address, { ...options, anew: true });
  const lacks = (data: Data) => parts.filter(([name]) => data[name as keyof Data] === undefined);
  let data = await ask();
  if (lacks(data).length > 0) data = await ask();
  const isBroken = lacks(data).some(([, known]) => Object.keys(known ?? '').length > 0);
  if (isBroken || Object.keys(data).length === 0) throw new ServiceError('', 0);
  return data;
}
