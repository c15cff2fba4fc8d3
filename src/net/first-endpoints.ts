import { API_PREFIX } from './settings';

/** Joins encoded pieces. "." and ".." are refused: browsers resolve them even when they are encoded. */
export function path(...pieces: string[]): string {
  if (pieces.some((piece) => piece === '..' || piece === '.')) throw new Error('not a path of the service');
  return API_PREFIX + pieces.map(encodeURIComponent).join('/');
}

export function query(values: { [name: string]: string | number | undefined }): string {
  const given = Object.entries(values).filter(([, value]) => value !== undefined && value !== '');
  return given.length ? `?${given.map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`).join('&')}` : '';
}

/** Addresses that the first screen needs; `API` has all of them, but would make the first bundle larger. */
export const FIRST_API = {
  records: path('records'),
  record: (id: string) => path('records', id),
  recordReprocess: (id: string) => path('records', id, 'reprocess'),
  /** One page of the list, or of what is found for `words`. */
  recordsPage: (offset: number, limit: number, words?: string) =>
    path('records', ...(words ? ['search'] : [])) + query({ q: words, limit, offset }),
  stats: path('stats'),
};
