import type { LocalService } from '..';
import { notFound, type Family } from '../http';

const report = {
  metrics: { meetings: 0, top_topics: [], top_collaborators: [] },
  period: { label: '最近 7 天' },
  patterns: [],
  coach_advice: [],
  blind_spots: [],
  next_actions: [],
};

/** The long-term memory: valid and empty until its screens are built. */
export function memory(_: LocalService): Family {
  return {
    'GET aggregates/people': () => ({ people: [] }),
    'GET aggregates/topics': () => ({ topics: [] }),
    'GET aggregates/threads': () => ({ threads: [] }),
    'GET aggregates/weekly-digest': () => ({ digest_html: '', patterns: [], coach_advice: [], fallback_used: false, count: 0 }),
    'GET aggregates/decision-portrait': () => ({ fulfillment_rate: 0, l2_pass_rate: 0, avg_todos_per_meeting: 0, total_meetings: 0, total_decisions: 0, pending_commitments: 0, overdue_commitments: 0, abandoned_commitments: 0, fulfilled_commitments: 0, total_commitments: 0, reversed_count: 0 }),
    'GET aggregates/person/:name': notFound,
    'GET aggregates/topic/:name': notFound,
    'GET aggregates/personal-insight': () => report,
    'GET aggregates/monthly-report': () => ({ ...report, period: { label: '最近 30 天' } }),
    'GET aggregates/time-travel': () => ({ meetings_count: 0, timeline: [], commitments_evolution: [], decisions_evolution: [] }),
    'POST aggregates/merge': () => ({ changed: 0 }),
    'GET initiatives': () => ({ initiatives: [] }),
    'POST initiatives/scan': () => ({}),
    'POST initiatives/:id/sent': () => ({}),
    'POST initiatives/:id/dismiss': () => ({}),
    'GET commitments': () => ({ commitments: [] }),
    'POST commitments/:id/fulfill': () => ({}),
    'POST commitments/:id/reaffirm': () => ({}),
    'GET conflicts': () => ({ conflicts: [] }),
    'POST conflicts/:id/resolve': () => ({}),
    'POST conflicts/:id/dismiss': () => ({}),
    'GET preferences': () => ({ preferences: [] }),
    'POST preferences': () => ({}),
    'PATCH preferences/:id': () => ({}),
    'DELETE preferences/:id': () => ({}),
    'POST reflections/start': () => ({ id: 'reflection', turns: [], next_question: '最近一次改变主意是什么时候？' }),
    'POST reflections/:id/answer': () => ({ id: 'reflection', status: 'completed', finished: true }),
    'POST reflections/:id/abandon': () => ({}),
    'GET reflections': () => ({ reflections: [] }),
    'GET graph': () => ({ nodes: [], edges: [], total_people: 0, total_records: 0 }),
    'GET graph/snapshot': () => ({ nodes: [], edges: [], timeline: [] }),
    'POST graph/recall': () => ({ nodes: [], edges: [], timeline: [], recall: { node_ids: [], narrative: '' } }),
  };
}
