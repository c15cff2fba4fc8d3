import { App } from '../core';
import { contains, markedText } from '../core/marked-text';
import { API, listOf, read } from '../net';
import type { ResultKind } from '../search';

interface PersonHit {
  name?: string;
  meetings?: number;
  mentions?: number;
}

/** What global search finds among the people whom the recordings speak of. */
export const foundPeople: ResultKind = {
  type: 'person',
  heading: '人物',
  async find(query) {
    const { people } = await read<{ people?: PersonHit[] }>(API.aggPeople);
    return listOf(people)
      .filter(({ name }) => name && contains(name, query))
      .slice(0, 5)
      .map(({ name, meetings = 0, mentions = 0 }) => ({
        open: () => App._openPersonDrill(name!),
        title: markedText(name, query),
        sub: `${meetings} 次会议 · ${mentions} 次提及`,
      }));
  },
};
