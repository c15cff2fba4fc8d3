import { API_PREFIX } from './settings';

/** Each piece is encoded. "." and ".." stay what they are in an address, however they are written, so none is let in. */
export function path(...pieces: string[]): string {
  if (pieces.some((piece) => piece === '..' || piece === '.')) throw new Error('not a path of the service');
  return API_PREFIX + pieces.map(encodeURIComponent).join('/');
}

export function query(values: { [name: string]: string | number | undefined }): string {
  const given = Object.entries(values).filter(([, value]) => value !== undefined && value !== '');
  return given.length ? `?${given.map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`).join('&')}` : '';
}

/** What the first screen asks for. The whole table, `API`, would make its file longer. */
export const FIRST_API = {
  records: path('records'),
  record: (id: string) => path('records', id),
  recordReprocess: (id: string) => path('records', id, 'reprocess'),
  /** One page of the list, or of what is found for `words`. */
  recordsPage: (offset: number, limit: number, words?: string) =>
    path('records', ...(words ? ['search'] : [])) + query({ q: words, limit, offset }),
  stats: path('stats'),
};
