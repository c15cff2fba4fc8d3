import { navigateTo } from '../core';

/** Whose page the view "person" shows. */
export let shownPerson = '';

export function openPerson(name: string): void {
  shownPerson = name;
  navigateTo('person');
}
