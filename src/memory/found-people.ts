/*
 * Finds people for the global search by reading the whole list of people and matching names and
 * aliases here, then turns at most five of them into results. The module with the person sheet is
 * imported on demand through opener.
 */
import { opener } from '../core';
import { contains, markedText } from '../core/text/marked-text';
import { API, listOf, read, textsOf } from '../net';
import type { ResultKind } from '../search';

const openPerson: (name: string) => void = opener(() => import('./person-sheet').then(({ openPersonSheet }) => openPersonSheet));

interface PersonHit {
  name?: string;
  meetings?: number;
  mentions?: number;
  aliases?: string[];
}

/** People in the results of the global search. */
export const foundPeople: ResultKind = {
  type: 'person',
  heading: '人物',
  // The query isn't sent to the service; it is only compared here. A hit by alias shows that
  // alias, so the user sees why the person matched.
  async find(query) {
    const { people } = await read<{ people?: PersonHit[] }>(API.aggPeople);
    return listOf(people)
      // After a merge, a person can still be found by the previous names.
      .map((person) => ({ ...person, alias: textsOf(person.aliases).find((alias) => contains(alias, query)) }))
      .filter(({ name, alias }) => name && (alias || contains(name, query)))
      .slice(0, 5)
      .map(({ name, meetings = 0, mentions = 0, alias }) => ({
        // The name is set here, because the filter above has dropped entries without one.
        open: () => openPerson(name!),
        title: markedText(name, query),
        sub: `${meetings} 次会议 · ${mentions} 次提及${alias ? ` · 别名 ${alias}` : ''}`,
      }));
  },
};
