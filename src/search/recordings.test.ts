/*
 * Checks how `foundRecordings` filters the service's hits and which text it quotes, with `fetch`
 * replaced by fixed replies.
 */
import { render } from 'lit-html';
import { expect, test } from 'vitest';
import { recordings } from '../core';
import { foundRecordings } from './recordings';

test('deleted recordings are removed from the service’s results', async () => {
  recordings.hide('deleted', true);
  window.fetch = async () => Response.json({ ok: true, data: { hits: [{ id: 'deleted', title: '预算' }, { id: 'kept', title: '预算会' }] } });
  expect(await foundRecordings.find('预算')).toHaveLength(1);
});

test('a result shows the matching sentence, not the beginning of the minutes', async () => {
  const summary = '大家先谈了别的事情，气氛很好。';
  const hits = [
    { id: 'a', summary, segment: { start_sec: 65, text: '预算是三万元。' } },
    { id: 'b', summary, transcript_preview: `${summary}预算还剩一半。` },
    { id: 'c', summary, segment: { start_sec: 0, text: '花费是三万元。' } },
  ];
  window.fetch = async () => Response.json({ ok: true, data: { hits } });
  const texts = (await foundRecordings.find('预算')).map(({ sub }) => {
    const line = document.createElement('p');
    render(sub, line);
    return line.textContent.trim();
  });
  // In the second, the match is at position 15, so the line starts 12 characters earlier, at 3,
  // after an ellipsis. In the third, no text contains the query, so the first text given, the
  // segment, is quoted from its beginning.
  expect(texts).toEqual(['01:05 · 预算是三万元。', '…谈了别的事情，气氛很好。预算还剩一半。', '00:00 · 花费是三万元。']);
});
