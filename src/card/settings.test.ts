import { expect, test } from 'vitest';
import { settings } from './settings';

const signIn = (id: string) => localStorage.setItem('kestro_user', JSON.stringify({ id }));

test('a recording that the card makes during a change of user belongs to neither user until one fetches it', () => {
  signIn('anna');
  settings.setOwner('card');
  for (const user of ['ben', 'anna']) {
    signIn(user);
    settings.claimCard('card', ['new']);
    expect(settings.filesOfOthers('card', ['new'])).toEqual(['new']);
  }
  settings.claimCard('card', []);
  expect(settings.filesOfOthers('card', ['new'])).toEqual([]);
});
