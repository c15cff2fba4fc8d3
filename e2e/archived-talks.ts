import type { Person, Site } from './site';

/** The texts of the user's archived talks, each with its translation. */
export const translationsOf = ({ service }: Site, { phone }: Person) =>
  service.shownRecords(phone).map(({ segments }) => segments!.map(({ text, trans }) => [text, trans]));
