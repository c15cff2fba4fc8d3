/*
 * Builds the addresses that the rest of the app sends requests to. `path` joins and encodes the
 * segments, `query` appends parameters and leaves out undefined ones, and the entries of
 * `FIRST_API` are spread in first, so an entry here with the same name would win. Addresses
 * without arguments are computed once, when the module loads; the others are built at each call.
 * Two entries write their query by hand because an empty parameter has to stay in it.
 */
import { apiBase } from './api-base';
import { FIRST_API, path, query } from './first-endpoints';
import { loadItem } from './storage';

/** Document paths are written by a language model, so they are checked and encoded. */
function documentPath(relative: string): string {
  // Split first so that the slashes between folders survive while each piece is encoded:
  // 'weekly/周报 1.md' becomes 'weekly/%E5%91%A8%E6%8A%A5%201.md'.
  const pieces = relative.split('/');
  // An empty piece comes from an empty path, a leading or trailing slash, or a double one as in
  // 'notes//a.md'. Pieces such as '..' pass this check and are left to `path`, which throws for
  // them.
  if (pieces.includes('')) throw new Error('not a document');
  return path('agent', 'artifacts', ...pieces);
}

/**
 * The filter value 'all' means no filter, so it turns into undefined and `query` drops the
 * parameter.
 */
const unlessAll = (value?: string) => (value === 'all' ? undefined : value);

/** Every server path of the app. Ids and names are encoded here and nowhere else. */
export const API = {
  ...FIRST_API,
  telemetry: path('_telemetry'),
  recordChapters: (id: string) => path('records', id, 'chapters'),
  recordSpeakers: (id: string) => path('records', id, 'speakers'),
  recordMindmap: (id: string) => path('records', id, 'mindmap'),
  recordPin: (id: string) => path('records', id, 'pin'),
  recordExport: (id: string) => path('records', id, 'export'),
  recordTemplate: (id: string) => path('records', id, 'template'),
  recordTrace: (id: string) => path('records', id, 'trace'),
  recordViewLanguage: (id: string) => path('records', id, 'view-lang'),
  recordMinutesIn: (id: string) => path('records', id, 'translate'),
  recordTranscriptIn: (id: string) => path('records', id, 'transcript-translate'),
  // Shares its path with `recordExport` and differs only by the query; without `sub_lang` that
  // parameter is absent.
  recordFile: (id: string, wanted: { format: string; sections: string; sub_lang?: string }) =>
    path('records', id, 'export') + query(wanted),
  // Takes the id of an export job, not of a record, and `how` becomes the last segment.
  exportAgain: (job: string, how: 'refresh' | 'retry') => path('exports', job, how),
  recordClearRejected: (id: string) => path('records', id, 'action-ledger', 'clear-rejected'),
  recordLink: (id: string) => path('records', id, 'link'),
  search: path('search'),
  ask: path('ask'),
  recordsRecent: path('records') + query({ limit: 100 }),

  // Unlike its neighbours, this address starts with `apiBase()` and carries the stored access
  // value in its query. Both are read at call time, so an address kept from earlier still has the
  // old value. When nothing is stored, null becomes undefined and the parameter is left out.
  audioGet(id: string): string {
    return apiBase() + path('agent', 'audio', id) + query({ access: loadItem('kestro_access') ?? undefined });
  },

  aggPeople: path('aggregates', 'people'),
  aggTopics: path('aggregates', 'topics'),
  aggThreads: path('aggregates', 'threads'),
  aggDigest: path('aggregates', 'weekly-digest'),
  aggDigestAnew: path('aggregates', 'weekly-digest') + query({ force: 1 }),
  aggPortrait: path('aggregates', 'decision-portrait'),
  // The name is one segment, so a slash inside it is encoded and doesn't begin a new one.
  aggPerson: (name: string) => path('aggregates', 'person', name),
  aggTopic: (name: string) => path('aggregates', 'topic', name),
  aggMerge: path('aggregates', 'merge'),
  /** `anew` has the service compute it again, which can take minutes. */
  aggInsight(days: 7 | 30, anew = false): string {
    // Undefined rather than 0 or false, so that an ordinary call has no `force` parameter at all.
    const force = anew ? 1 : undefined;
    // The two periods have separate endpoints. `aggInsight(7, true)` gives
    // 'aggregates/personal-insight?window_days=7&force=1', while 30 days gives
    // 'aggregates/monthly-report', which is sent no window.
    return days === 7
      ? path('aggregates', 'personal-insight') + query({ window_days: 7, force })
      : path('aggregates', 'monthly-report') + query({ force });
  },
  /** `person` is always present, if need be empty. */
  timeTravel: (person?: string, topic?: string, days = 365) =>
    path('aggregates', 'time-travel') +
    `?person=${encodeURIComponent(person ?? '')}${topic ? `&topic=${encodeURIComponent(topic)}` : ''}&window_days=${days}`,

  agentTools: path('agent', 'tools'),
  agentRuns: path('agent', 'runs'),
  /** An empty `record_id` asks for runs without a recording; `query` would leave it out. */
  agentRunsOf: (recordId: string) => `${path('agent', 'runs')}?record_id=${encodeURIComponent(recordId)}`,
  agentRunStream: path('agent', 'runs', 'stream'),
  agentContinue: (id: string) => path('agent', 'runs', id, 'continue'),
  // The address of `agentContinue` with one more segment, for callers that read the answer as a
  // stream.
  agentContinueStream: (id: string) => path('agent', 'runs', id, 'continue', 'stream'),
  agentAbort: (id: string) => path('agent', 'runs', id, 'abort'),
  agentApprove: (id: string) => path('agent', 'runs', id, 'approve'),
  agentBulk: path('agent', 'approve-bulk'),
  agentCrossRun: path('agent', 'cross-runs', 'stream'),
  agentMultiRun: path('agent', 'multi-runs', 'stream'),
  agentCrossBatch: path('agent', 'cross-batch', 'stream'),
  agentChat: path('agent', 'chat', 'stream'),
  artifactRead: documentPath,
  artifactWrite: documentPath,

  wsTodos: path('workspace', 'todos'),
  wsTodosAll: path('workspace', 'todos') + query({ level: 'all' }),
  wsTodo: (id: string, field: 'status' | 'due' | 'owner' | 'reminder', recordId?: string) =>
    path('workspace', 'todos', id, field) + query({ record_id: recordId }),
  wsProjects: path('workspace', 'projects'),
  wsCalendar: path('workspace', 'calendar'),
  // Both 'all' and a missing category give the plain 'workspace/artifacts'.
  wsArtifacts: (category?: string) => path('workspace', 'artifacts') + query({ category: unlessAll(category) }),
  wsRuns: path('workspace', 'runs'),
  wsTimeline: path('workspace', 'timeline'),
  wsHealth: path('workspace', 'health'),

  graph: path('graph'),
  graphSnapshot: path('graph', 'snapshot') + query({ range: 12 }),
  graphRecall: path('graph', 'recall'),

  initiativesScan: path('initiatives', 'scan'),
  initiativesList: path('initiatives') + query({ status: 'pending' }),
  initiativeSent: (id: string) => path('initiatives', id, 'sent'),
  initiativeDismiss: (id: string) => path('initiatives', id, 'dismiss'),
  commitmentsList: path('commitments') + query({ limit: 200 }),
  commitmentFulfill: (id: string) => path('commitments', id, 'fulfill'),
  commitmentReaffirm: (id: string) => path('commitments', id, 'reaffirm'),
  conflictsList: path('conflicts') + query({ status: 'pending' }),
  conflictResolve: (id: string) => path('conflicts', id, 'resolve'),
  conflictDismiss: (id: string) => path('conflicts', id, 'dismiss'),
  // `include_muted` appears only as 1; false and undefined both leave it out. So `prefList('all')`
  // is 'preferences', and `prefList('tone', true)` adds '?kind=tone&include_muted=1'.
  prefList: (kind?: string, muted?: boolean) =>
    path('preferences') + query({ kind: unlessAll(kind), include_muted: muted ? 1 : undefined }),
  prefCreate: path('preferences'),
  // The same address as `prefDelete`, so the request method alone tells an update from a deletion.
  prefUpdate: (id: string) => path('preferences', id),
  prefDelete: (id: string) => path('preferences', id),
  reflectionStart: path('reflections', 'start'),
  reflectionAnswer: (id: string) => path('reflections', id, 'answer'),
  reflectionAbandon: (id: string) => path('reflections', id, 'abandon'),
  // Without a status the address has no query.
  reflectionList: (status?: string) => path('reflections') + query({ status }),

  accountExport: path('auth', 'me', 'export'),
  me: path('auth', 'me'),
  accountDelete: path('auth', 'me', 'delete'),
  phoneRebind: path('auth', 'phone', 'rebind'),
  notifications: path('notifications') + query({ limit: 30 }),
  notificationsUnread: path('notifications', 'unread-count'),
  notificationsRead: path('notifications', 'read'),
  translateText: path('translate', 'text'),
  translatePhoto: path('translate', 'photo'),
  translateAloud: path('translate', 'tts'),
  translateSessions: path('translate-sessions'),
  translateSessionsOf: (limit: number, kind?: string) => path('translate-sessions') + query({ limit, kind }),
  // The search words go through `query`, so callers pass them as typed, not encoded.
  translateSessionsWith: (words: string, limit: number) => path('translate-sessions') + query({ limit, q: words }),
  translateSession: (id: string) => path('translate-sessions', id),
  vocab: path('vocab'),
  vocabPacks: path('vocab', 'packs'),
  reports: path('reports'),
  features: (deviceId: string) => path('_features') + query({ device_id: deviceId }),

  asrStream: path('records', 'asr-stream'),
  translateStream: path('records', 'translate-stream'),
};
