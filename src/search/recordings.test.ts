import { expect, test } from 'vitest';
import { recordings } from '../core';
import { foundRecordings } from './recordings';

test('what was deleted is found no more, whatever the service still finds', async () => {
  recordings.hide('deleted', true);
  window.fetch = async () => Response.json({ ok: true, data: { hits: [{ id: 'deleted', title: '预算' }, { id: 'kept', title: '预算会' }] } });
  expect(await foundRecordings.find('预算')).toHaveLength(1);
});
