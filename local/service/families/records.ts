/*
 * Stores, lists, edits and analyses the recordings of an account. A new recording enters through
 * upload or archive, and both end in add, which stores it and informs the store. Routes find the
 * stored record by the id of its final form, change that form in place, call store.changed and
 * mostly answer with shown, the record as its processing stands at that moment. Speakers,
 * chapters, quotes and translations are computed from the segments or minutes on each request by
 * the functions below the routes. Lists are sorted, cut to a page and stripped of their long
 * texts.
 */
import type { LocalService } from '..';
import type { MindNode, Recording, RecordMetadata, TranscriptSegment } from '../../../src/core/records/recording';
import { isArchivedTranslation } from '../../../src/core/records/progress';
import { wellFormed } from '../../../src/core/records/well-formed';
import { exactly, notFound, type Call, type Family } from '../http';
import { progressOf } from '../processing';
import { corrected, heardIn, withMinutes } from '../sample';
import { newId, type Account, type StoredRecord } from '../store';

export function records(service: LocalService): Family {
  const { store } = service;
  // What clients get to see of a record. The stored final form is the finished result, so
  // returning that directly would skip the processing steps.
  const shown = (record: StoredRecord) => progressOf(record, service.stepMs);
  const find = ({ account, params }: Call) => account.records.find(({ final }) => final.id === params.id);

  /** Pinned first, then newest first. */
  const sorted = (account: Account) =>
    account.records
      .map(shown)
      .sort((one, other) =>
        Number(other.metadata?.pinned ?? false) - Number(one.metadata?.pinned ?? false)
        || new Date(other.created_at ?? 0).getTime() - new Date(one.created_at ?? 0).getTime());

  // The total counts the whole list before it is cut, so a client can tell whether more pages
  // follow. With offset 100 and no limit, the entries at index 100 to 199 are returned.
  const page = (all: Recording[], query: URLSearchParams) => {
    const offset = Number(query.get('offset') ?? 0);
    const items = all.slice(offset, offset + Number(query.get('limit') ?? 100)).map(light);
    return { records: items, total_records: all.length };
  };

  // The record has to be in the list before store.changed is called, so that the store finds it
  // there.
  const add = (account: Account, stored: StoredRecord) => {
    account.records.push(stored);
    store.changed();
    return shown(stored);
  };

  // Takes the form of a new recording. Text fields that are absent read as empty strings, which
  // the defaults below depend on.
  const upload = async (call: Call) => {
    const form = await call.form();
    const text = (name: string) => String(form.get(name) ?? '');
    const clientRef = text('client_ref');
    // A repeated upload with the same client_ref gets the existing record, before a new id is made
    // or audio is saved. An empty reference matches nothing, so such uploads each make a record of
    // their own.
    const known = call.account.records.find(({ final }) => clientRef && final.metadata?.client_ref === clientRef);
    if (known) return shown(known);
    const id = newId();
    const audio = form.get('audio');
    if (audio instanceof Blob) store.saveAudio(id, audio.type, Buffer.from(await audio.arrayBuffer()));
    // The client's metadata are spread first below, so client_ref, audio_path and source set here
    // take precedence over fields of the same name.
    const metadata = metadataIn(text('metadata'));
    const imported = text('source_app') === 'import';
    const accepted: Recording = {
      id,
      title: text('title'),
      created_at: new Date().toISOString(),
      updated_at: new Date().toISOString(),
      duration_sec: Number(text('duration_sec')) || 0,
      language: text('language') || 'zh',
      ...(imported && { source_app: 'import' }),
      metadata: {
        ...metadata,
        client_ref: clientRef,
        ...(audio instanceof Blob && { audio_path: `audio/${id}` }),
        ...(imported && { source: 'import' }),
      },
    };
    return add(call.account, {
      final: heardIn(accepted, text('draft_transcript')),
      since: Date.now(),
      generateSummary: text('generate_summary') !== 'false',
    });
  };

  /** Stores a translated talk. Its text exists already, so there is no processing. */
  const archive = ({ account, body }: Call) => {
    // The id and creation time are set after the client's fields and replace any it sent. The text
    // is kept as the transcript.
    const { text, ...fields } = body as { text?: string } & Partial<Recording>;
    return add(account, { final: withMinutes({ ...fields, id: newId(), created_at: new Date().toISOString(), transcript: text }) });
  };

  // Ignores case and looks through all five fields at once. An empty query is contained in every
  // text and so returns the full list.
  const matching = (account: Account, query: string) =>
    sorted(account).filter(({ title, summary, transcript, people, tags }) =>
      JSON.stringify([title, summary, transcript, people, tags]).toLowerCase().includes(query.toLowerCase()));

  /** Translated talks aren't counted: they have a list of their own. */
  const stats = (account: Account) => {
    // A sliding window of seven times 24 hours, not a calendar week. A record without a creation
    // time counts as 1970 and falls outside.
    const weekAgo = Date.now() - 7 * 86_400_000;
    const recordings = account.records.filter(({ final }) => !isArchivedTranslation(final));
    const recent = recordings.filter(({ final }) => new Date(final.created_at ?? 0).getTime() > weekAgo);
    return { total_records: recordings.length, week_records: recent.length };
  };

  return {
    'GET records': ({ account, query }) => page(sorted(account), query),
    'GET records/search': ({ account, query }) => page(matching(account, query.get('q') ?? ''), query),
    'GET stats': ({ account }) => stats(account),
    'POST records': (call) => (call.request.headers['content-type']?.includes('json') ? archive(call) : upload(call)),
    'GET records/:id': (call) => {
      const record = find(call);
      return record ? shown(record) : notFound();
    },
    'PATCH records/:id': (call) => {
      const record = find(call);
      if (!record) return notFound();
      const { transcript } = call.body;
      // Reads the segments before the body is merged into the record, so the new transcript is
      // matched against the earlier sentences. Without segments there is nothing to correct and
      // only the transcript changes.
      const { segments = [] } = wellFormed(record.final);
      Object.assign(record.final, call.body, { updated_at: new Date().toISOString() });
      if (typeof transcript === 'string' && segments.length) record.final.segments = corrected(segments, transcript);
      store.changed();
      return shown(record);
    },
    'DELETE records/:id': (call) => {
      const record = find(call);
      if (!record) return notFound();
      // Removes the record from the shared array itself. The index is certain to exist, as find
      // has just taken the record from this array.
      call.account.records.splice(call.account.records.indexOf(record), 1);
      store.changed();
      return {};
    },
    'POST records/:id/pin': (call) => {
      const record = find(call);
      if (!record) return notFound();
      // Flips the pin, and a record without metadata becomes pinned. The new object keeps the
      // other metadata fields.
      record.final.metadata = { ...record.final.metadata, pinned: !record.final.metadata?.pinned };
      store.changed();
      return { pinned: record.final.metadata.pinned };
    },
    'POST records/:id/reprocess': (call) => {
      const record = find(call);
      if (!record) return notFound();
      // Both leftovers of the earlier run are dropped. With summary_only the minutes are made anew
      // right here; otherwise a fresh start time begins the processing again.
      delete record.outcome;
      delete record.generateSummary;
      if (call.body.summary_only) record.final = withMinutes(wellFormed(record.final));
      else record.since = Date.now();
      store.changed();
      return shown(record);
    },
    'GET records/:id/speakers': (call) => speakersOf(find(call)?.final),
    'PUT records/:id/speakers': (call) => {
      const record = find(call);
      if (!record) return notFound();
      // Replaces the whole map of names, so a label missing from the body loses its name and is
      // displayed as the label again.
      record.final.metadata = { ...record.final.metadata, speaker_names: call.body.names as { [label: string]: string } };
      store.changed();
      return speakersOf(record.final);
    },
    'GET records/:id/chapters': (call) => ({ chapters: chaptersOf(find(call)?.final) }),
    'GET records/:id/mindmap': (call) => {
      const record = find(call);
      if (!record) return notFound();
      // Read through shown, not from the final form, so the answer follows the progress of the
      // processing. Without a mind map the reply is an empty object.
      const { mindmap } = shown(record).metadata ?? {};
      return mindmap ? { mindmap } : {};
    },
    'POST records/:id/template': (call) => {
      const record = find(call);
      if (!record) return notFound();
      record.final.metadata = { ...record.final.metadata, template: String(call.body.template) };
      store.changed();
      const { summary, decisions, todos } = record.final;
      return { summary, decisions, todos, cached: false };
    },
    'POST records/:id/trace': (call) => {
      const record = find(call);
      // An unknown record is treated like one without segments and gives found: false, not
      // notFound.
      const segment = closest(record ? (wellFormed(record.final).segments ?? []) : [], String(call.body.quote));
      return segment ? { found: true, segment } : { found: false };
    },
    'POST records/:id/view-lang': (call) => {
      const record = find(call);
      if (!record) return notFound();
      record.final.metadata = { ...record.final.metadata, view_lang: String(call.body.lang) };
      store.changed();
      return {};
    },
    'POST records/:id/translate': (call) => {
      const record = find(call);
      if (!record) return notFound();
      const language = String(call.body.target_lang);
      const fields = minutesIn(wellFormed(record.final), language);
      // Stored under the language, so translations into other languages remain and a repeated
      // request overwrites its own.
      record.final.metadata = { ...record.final.metadata, translations: { ...record.final.metadata?.translations, [language]: fields } };
      store.changed();
      return { fields };
    },
    'POST records/:id/transcript-translate': (call) => {
      const record = find(call);
      if (!record) return notFound();
      const marked = markedWith(String(call.body.target_lang));
      // Nothing is stored here. The mind map is returned as pairs of label and translation, so
      // nodes with the same label share one entry.
      const { segments = [], metadata } = wellFormed(record.final);
      return exactly({
        items: segments.map(({ text }) => marked(text)),
        chapters: chaptersOf(record.final).map(({ title }) => marked(title)),
        mind_map: Object.fromEntries(labelsOf(metadata?.mindmap?.root).map((label) => [label, marked(label)])),
      });
    },
    'GET agent/audio/:id': ({ params, request }) => {
      const audio = store.loadAudio(params.id!);
      return audio ? ranged(audio.bytes, audio.type || 'audio/webm', request.headers.range) : notFound();
    },
  };
}

/** A stand-in for a translation: the text itself, marked with the language. */
const markedWith = (language: string) => (text = '') => text && `[${language}] ${text}`;

function minutesIn({ title, summary, decisions = [], todos = [] }: Recording, language: string) {
  const marked = markedWith(language);
  const translated = todos.map((todo) => (typeof todo === 'string' ? { title: marked(todo) } : { ...todo, title: marked(todo.title) }));
  return { title: marked(title), summary: marked(summary), decisions: decisions.map(marked), todos: translated };
}

/** Unreadable metadata are no reason to refuse the sound. */
function metadataIn(text: string): RecordMetadata {
  try {
    return JSON.parse(text) as RecordMetadata;
  } catch {
    return {};
  }
}

/**
 * Measures how long each speaker talks. Called without a recording, it returns an empty list and
 * zero totals.
 */
function speakersOf({ segments = [], metadata }: Partial<Recording> = {}) {
  const speaker_names = metadata?.speaker_names ?? {};
  // Labels in order of first appearance. Segments without a speaker add nothing here and so don't
  // count towards the total time either.
  const labels = [...new Set(segments.flatMap(({ speaker }) => speaker || []))];
  const voices = labels.map((label) => [label, segments.filter(({ speaker }) => speaker === label)] as const);
  // A segment without an end counts as 0 seconds, since its end defaults to its start.
  const length = (segments: TranscriptSegment[]) =>
    segments.reduce((sum, { start_sec = 0, end_sec = start_sec }) => sum + end_sec - start_sec, 0);
  // The basis of each share: with 30 seconds for one voice and 10 for another, the shares are 0.75
  // and 0.25. A total of 0 gives shares of 0 instead of a division by zero.
  const total_seconds = voices.reduce((sum, [, spoken]) => sum + length(spoken), 0);
  const speakers = voices.map(([speaker, spoken]) => ({
    speaker,
    display: speaker_names[speaker] ?? speaker,
    seconds: length(spoken),
    share: total_seconds ? length(spoken) / total_seconds : 0,
    segments: spoken.length,
    sample: spoken[0]?.text,
  }));
  return { speakers, speaker_count: speakers.length, total_seconds, speaker_names };
}

/** The first phrase of a sentence with more than five characters, or simply the first. */
function phraseOf(text: string): string {
  // Splits at Chinese and Western punctuation. "Well, that is settled." gives "that is settled",
  // as "Well" is too short; text made only of punctuation is returned unchanged.
  const phrases = text.split(/[，。！？；：,.!?;:]/).map((phrase) => phrase.trim()).filter(Boolean);
  return phrases.find(({ length }) => length > 5) ?? phrases[0] ?? text;
}

function chaptersOf(record?: Recording) {
  const { segments = [] } = record ? wellFormed(record) : {};
  // Every chapter spans at least three segments, and there are at most eight chapters. Ten
  // segments give a step of 3 and chapters at 0, 3, 6 and 9; eighty give a step of 10 and eight
  // chapters.
  const every = Math.max(3, Math.ceil(segments.length / 8));
  return segments
    .filter((_, index) => index % every === 0)
    .map(({ text, start_sec, speaker }, idx) => ({ idx, start_sec, speaker, title: phraseOf(text), preview: text }));
}

/**
 * Lists a node before its children, depth first. Children that aren't an array are taken as none.
 */
function labelsOf(node?: MindNode): string[] {
  const children = Array.isArray(node?.children) ? node.children : [];
  return node ? [node.label, ...children.flatMap(labelsOf)] : [];
}

/** The sentence that shares most pairs of characters with a quote, and at least three. */
function closest(segments: TranscriptSegment[], quote: string): TranscriptSegment | undefined {
  // The quote "abcd" yields "ab", "bc" and "cd". A quote of fewer than four characters can't reach
  // three pairs and never finds a sentence.
  const pairs = Array.from(quote.slice(1), (character, index) => quote[index]! + character);
  const shared = (text: string) => pairs.filter((pair) => text.includes(pair)).length;
  // Sorts a copy, because sort would reorder the record's own segments. Among equal scores the
  // earliest sentence wins, as the sort is stable.
  const best = [...segments].sort((one, other) => shared(other.text) - shared(one.text))[0];
  return best && shared(best.text) >= 3 ? best : undefined;
}

/**
 * Drops the heavy fields from list entries and leaves the first 120 characters of the transcript
 * as a preview.
 */
function light({ transcript, segments: _, enrichment_status: __, ...record }: Recording): Recording {
  return { ...record, transcript_preview: typeof transcript === 'string' ? transcript.slice(0, 120) : undefined };
}

/** Answers range requests, which players send to change the position. */
function ranged(bytes: Buffer, type: string, range?: string): Response {
  // Without a header, or with a form this pattern doesn't cover such as "bytes=-500", from is
  // undefined and the whole sound is sent.
  const [, from, to] = /bytes=(\d+)-(\d*)/.exec(range ?? '') ?? [];
  const headers = { 'Content-Type': type, 'Accept-Ranges': 'bytes' };
  if (from === undefined) {
    return new Response(new Uint8Array(bytes), { headers: { ...headers, 'Content-Length': String(bytes.length) } });
  }
  const start = Math.min(Number(from), bytes.length);
  // The end in the header is inclusive, while subarray excludes its end, hence the 1 added here
  // and taken off again in Content-Range. For 1000 bytes, "bytes=0-99" gives start 0, end 100 and
  // a length of 100; "bytes=500-" runs to the end.
  const end = Math.min(to ? Number(to) + 1 : bytes.length, bytes.length);
  // A start at or past the end can't be served; the 416 reply tells the player the real size.
  if (start >= bytes.length) return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${bytes.length}` } });
  return new Response(new Uint8Array(bytes.subarray(start, end)), {
    status: 206,
    headers: { ...headers, 'Content-Range': `bytes ${start}-${end - 1}/${bytes.length}`, 'Content-Length': String(end - start) },
  });
}
