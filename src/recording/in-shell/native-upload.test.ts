/*
 * Checks that uploadNative can repeat an upload from the stored note alone, with a stubbed shell
 * that collects the captions it is handed.
 */
import { expect, test } from 'vitest';
import { define } from '../../core';
import { saveTokens } from '../../net/session/tokens';
import { nativeNote } from '../../pipeline';
import { nativePayload, uploadNative } from './native-upload';

test('an upload that the end of its page has cut off is repeated with the live captions, which are dropped afterwards', async () => {
  define({ loadList: async () => undefined, setActive: async () => undefined });
  saveTokens({ access: 'token' });
  const drafts: (string | undefined)[] = [];
  window.KestroNative = {
    async uploadRecording(_id, _url, _headers, { draft_transcript }) {
      drafts.push(draft_transcript);
      return { ok: true, status: 200, body: '{"ok":true,"data":{"id":"record"}}' };
    },
  };
  // The ended page has come no further than this.
  nativePayload('one', 60, {}, { clientRef: 'key', liveText: '大家好' });
  // No origin is passed, as after a page change, so the key and the captions have to come from the
  // note.
  await uploadNative('one', 60);
  expect(drafts).toEqual(['大家好']);
  // toEqual ignores undefined fields, so the unset owner and marks don't matter here.
  expect(nativeNote('one')).toEqual({ clientRef: 'key', hasEnded: true, isDone: true });
});
