/*
 * Answers questions that span an account's recordings, such as who and what came up, what was
 * promised and where statements conflict, and keeps what the user adds to that. Reading routes
 * mostly pass the account to helpers and wrap the result. Routes that edit go through changing,
 * which informs the store after the edit. Initiatives, promises, preferences and reflections live
 * in the one object that learnedOf gives, so an edit made there by one route is seen by the
 * others. A reflection runs from start through several answers and ends as a new preference.
 */
import type { LocalService } from '..';
import { notFound, type Call, type Family } from '../http';
import { insightOf, learnedOf, lookForFollowUps, mergePeople, peopleOf } from '../recollection';
import { personOf, promisesOf, topicOf, topicsOf } from '../recollection';
import { conflictsOf, digestOf, graphOf, portraitOf, recallOf } from '../relations';
import { settleConflict, snapshotOf, threadsOf, timeTravelOf } from '../relations';
import { newId } from '../store';

/**
 * The script of a reflection, asked in this order. Its length sets how many answers a reflection
 * takes, because the answer route works out the next index from the number of turns.
 */
const QUESTIONS = ['最近一次出现这种情况是什么时候？', '当时你在顾虑什么？', '下一次你想换一种什么做法？'];

/** The long-term memory: data collected from all recordings, and the user's preferences. */
export function memory({ store }: LocalService): Family {
  // Wraps a handler so that the store hears of the change only after it is made. A handler that
  // returns nothing is answered with an empty object. Handlers need to do their edits
  // synchronously: a promise isn't awaited here, so store.changed would run too early.
  const changing = (handler: (call: Call) => unknown) => (call: Call) => {
    const reply = handler(call) ?? {};
    store.changed();
    return reply;
  };
  // The initiative stays stored with its new status; it only drops out of the list of initiatives,
  // which shows pending ones.
  const settle = (status: 'sent' | 'dismissed') =>
    changing(({ account, params }) => {
      const initiative = learnedOf(account).initiatives.find(({ id }) => id === params.id);
      if (!initiative) return notFound();
      initiative.status = status;
      return {};
    });
  // A later mark replaces the earlier one for the same id. Without void the assignment would
  // return the status text, and that would become the reply instead of an empty object.
  const mark = (status: 'fulfilled' | 'reaffirmed') =>
    changing(({ account, params }) => void (learnedOf(account).promises[params.id!] = status));
  const preferenceOf = ({ account, params }: Call) => learnedOf(account).preferences.find(({ id }) => id === params.id);
  const reflectionOf = ({ account, params }: Call) => learnedOf(account).reflections.find(({ id }) => id === params.id);
  return {
    'GET aggregates/people': ({ account }) => ({ people: peopleOf(account) }),
    'GET aggregates/topics': ({ account }) => ({ topics: topicsOf(account) }),
    'GET aggregates/threads': ({ account }) => ({ threads: threadsOf(account) }),
    'GET aggregates/weekly-digest': ({ account }) => digestOf(account),
    'GET aggregates/decision-portrait': ({ account }) => portraitOf(account),
    'GET aggregates/person/:name': ({ account, params }) => personOf(account, params.name!) ?? notFound(),
    'GET aggregates/topic/:name': ({ account, params }) => topicOf(account, params.name!) ?? notFound(),
    'GET aggregates/personal-insight': ({ account }) => insightOf(account, 7),
    'GET aggregates/monthly-report': ({ account }) => insightOf(account, 30),
    'GET aggregates/time-travel': ({ account, query }) =>
      timeTravelOf(account, query.get('person') ?? '', query.get('topic'), Number(query.get('window_days') ?? 365)),
    'POST aggregates/merge': changing(({ account, body }) => (
      { changed: mergePeople(account, String(body.canonical), body.aliases as string[]) }
    )),
    'GET initiatives': ({ account }) => (
      { initiatives: learnedOf(account).initiatives.filter(({ status }) => status === 'pending') }
    ),
    'POST initiatives/scan': changing(({ account }) => lookForFollowUps(account)),
    'POST initiatives/:id/sent': settle('sent'),
    'POST initiatives/:id/dismiss': settle('dismissed'),
    'GET commitments': ({ account }) => ({ commitments: promisesOf(account) }),
    'POST commitments/:id/fulfill': mark('fulfilled'),
    'POST commitments/:id/reaffirm': mark('reaffirmed'),
    'GET conflicts': ({ account }) => ({ conflicts: conflictsOf(account) }),
    'POST conflicts/:id/resolve': changing(({ account, params, body }) =>
      settleConflict(account, params.id!, Number(body.chosen_index)) ? {} : notFound()),
    'POST conflicts/:id/dismiss': changing(({ account, params }) => (settleConflict(account, params.id!) ? {} : notFound())),
    'GET preferences': ({ account, query }) => {
      const wanted = query.get('kind');
      const { preferences } = learnedOf(account);
      // Without a kind, every kind passes. Muted preferences are left out unless include_muted has
      // a non-empty value.
      return {
        preferences: preferences.filter(({ kind, muted }) => (!wanted || kind === wanted) && (!muted || query.get('include_muted'))),
      };
    },
    'POST preferences': changing(({ account, body }) => {
      // Defaults for a preference entered by hand. The body is spread after them, so its fields
      // win where both have one.
      const preference = { id: newId(), source: 'manual', confidence: 1, muted: false };
      learnedOf(account).preferences.unshift({ ...preference, ...(body as { kind: string; statement: string }) });
    }),
    'PATCH preferences/:id': changing((call) => {
      // Edits the stored object itself and returns it whole, so fields absent from the body keep
      // their values.
      const preference = preferenceOf(call);
      return preference ? Object.assign(preference, call.body) : notFound();
    }),
    'DELETE preferences/:id': changing((call) => {
      // The filtered list is a new array and has to be assigned back to learned to take effect. An
      // id that isn't found leaves the same entries and still gets an empty object.
      const learned = learnedOf(call.account);
      learned.preferences = learned.preferences.filter(({ id }) => id !== call.params.id);
    }),
    'POST reflections/start': changing(({ account, body }) => {
      // Opens with the agent's question, so the number of turns is odd while an answer is awaited.
      // The answer route relies on that.
      const reflection = {
        id: newId(),
        seed_pattern: body.seed_pattern as { kind: string; text: string },
        turns: [{ role: 'agent' as const, text: QUESTIONS[0]! }],
      };
      learnedOf(account).reflections.unshift(reflection);
      return reflection;
    }),
    'POST reflections/:id/answer': changing((call) => {
      const reflection = reflectionOf(call);
      if (!reflection) return notFound();
      const answer = String(call.body.user_answer);
      reflection.turns.push({ role: 'user', text: answer });
      // Counted after the answer is added: the first answer makes 2 turns and picks index 1, the
      // second makes 4 and picks index 2, the third makes 6 and finds no question at index 3,
      // which ends the reflection.
      const next = QUESTIONS[reflection.turns.length / 2];
      if (next) {
        reflection.turns.push({ role: 'agent', text: next });
        return reflection;
      }
      // Only the last answer becomes a belief, with less confidence than the 1 given to a
      // preference entered by hand.
      const source = { kind: 'reflection_belief', source: 'reflection_answer', confidence: 0.6 };
      const preference = { id: newId(), ...source, muted: false, statement: answer };
      learnedOf(call.account).preferences.unshift(preference);
      // Setting completed_at is what lets the reflection pass the filter for completed ones.
      return Object.assign(reflection, {
        completed_at: Date.now(),
        status: 'completed',
        finished: true,
        derived_beliefs: [answer],
        preferences_created: [preference],
      });
    }),
    'POST reflections/:id/abandon': changing((call) => {
      const learned = learnedOf(call.account);
      learned.reflections = learned.reflections.filter(({ id }) => id !== call.params.id);
    }),
    'GET reflections': ({ account, query }) => {
      // Any other status value, or none, lists unfinished reflections as well.
      const onlyCompleted = query.get('status') === 'completed';
      return { reflections: learnedOf(account).reflections.filter(({ completed_at }) => completed_at || !onlyCompleted) };
    },
    'GET graph': ({ account }) => graphOf(account),
    'GET graph/snapshot': ({ account }) => snapshotOf(account),
    'POST graph/recall': ({ account, body }) => recallOf(account, String(body.query)),
  };
}
