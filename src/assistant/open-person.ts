import { navigateTo, on } from '../core';

/** Whose page the view "person" shows. */
export let shownPerson = '';

export function openPerson(name: string): void {
  shownPerson = name;
  navigateTo('person');
}

on('people-merged', ({ name, aliases }) => {
  if (aliases.includes(shownPerson)) shownPerson = name;
});
