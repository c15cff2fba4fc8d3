/*
 * Checks how the page notices that its user has changed, and what happens then to data in memory
 * and on the device. Sign-ins go through saveTokens or KestroAuth with answers from the fixture,
 * while other tabs and restored pages are imitated by writing localStorage and dispatching the
 * browser's events by hand. Handlers given to whenUserLeaves are never taken off within the
 * module, so each test registers a mock of its own and counts only that one's calls.
 */
import { service } from './service.fixture';
import './own';
import { beforeEach, expect, test, vi } from 'vitest';
import { KestroAuth } from './session/auth';
import { nowSec, saveTokens } from './session/tokens';
import { deletedUser, keepDataFor, userIsLeaving, watchOtherPages, whenUserLeaves } from './user-change';

const sessionOf = (id: string) => ({ access: `${id}-access`, access_exp_sec: nowSec() + 3600, user: { id } });
const signIn = (id: string) => saveTokens(sessionOf(id));

beforeEach(() => {
  service.reset();
  localStorage.setItem('kestro_device_info_v2', '1');
});

// userLeaves raises the flag and lowers it in a timer, so the flag must be down again by the time
// each of these calls has ended. Otherwise the next user's messages and writes would be dropped
// too.
test('a change of user is complete after signing in as another one, deleting the account or signing out', async () => {
  signIn('anna');
  service.answer = () => Response.json(sessionOf('ben'));
  await KestroAuth.verifySms('13800138000', '123456');
  expect(userIsLeaving()).toBe(false);
  await KestroAuth.deleteAccount();
  expect(userIsLeaving()).toBe(false);
  // Signing out has to complete on the page even when the service can't be reached.
  service.answer = () => Promise.reject(new TypeError('no network'));
  await KestroAuth.logout().catch(() => undefined);
  expect(userIsLeaving()).toBe(false);
});

test('caches are removed when another user signs in, and stay when the same one comes back', async () => {
  const cleared = vi.fn();
  whenUserLeaves(cleared);
  // What an ended session leaves behind: nobody is signed in, but the owner note still names anna.
  // dataOwner falls back to that note, which is how the next sign-in is compared with her.
  const expire = () => {
    keepDataFor('anna');
    localStorage.removeItem('kestro_user');
  };
  signIn('anna');
  expire();
  signIn('anna');
  expect(cleared).toHaveBeenCalledTimes(0);
  // Stored by features that may not have started before the next sign-in.
  for (const key of ['of anna: typed', 'od_text_history', 'kx_refl_week', 'kx_profile_x_anna', 'od_talk_unsaved'])
    localStorage.setItem(key, '"a"');
  // The value "a" marks the entries of this test, so that tokens and notes in storage don't count.
  const kept = () => Object.keys(localStorage).filter((key) => localStorage.getItem(key) === '"a"').sort();
  expire();
  signIn('ben');
  expect(cleared).toHaveBeenCalledTimes(1);
  // Data that the service doesn't have yet waits for its user.
  expect(kept()).toEqual(['kx_profile_x_anna', 'od_talk_unsaved', 'of anna: typed']);
  // Deleting ben's account must not touch what waits for anna. Only her own deletion, below, takes
  // the two entries that carry her id.
  await KestroAuth.deleteAccount();
  expect(kept()).toHaveLength(3);
  signIn('anna');
  await KestroAuth.deleteAccount();
  expect(kept()).toEqual(['od_talk_unsaved']);
});

test('the data of a deleted account is to be removed, unless the same user signs in again', async () => {
  signIn('anna');
  await KestroAuth.deleteAccount();
  signIn('ben');
  expect(deletedUser()).toBe('anna');
  signIn('anna');
  expect(deletedUser()).toBeNull();
});

test('a page with an expired session clears its data only when another user signs in in another tab', () => {
  const cleared = vi.fn();
  whenUserLeaves(cleared);
  watchOtherPages(() => undefined);
  const anna = JSON.stringify({ id: 'anna' });
  const change = (oldValue: string | null, newValue: string | null) => {
    if (newValue) localStorage.setItem('kestro_user', newValue);
    else localStorage.removeItem('kestro_user');
    // A browser sends storage events only to other tabs, hence the dispatch by hand. Storage is
    // written first because the listener reads the present owner from there.
    dispatchEvent(new StorageEvent('storage', { key: 'kestro_user', oldValue, newValue }));
    return cleared.mock.calls.length;
  };
  saveTokens({ user: { id: 'anna' } });
  // Comes after the sign-in, because noteUser removes the owner note.
  keepDataFor('anna');
  expect([change(anna, null), change(null, anna), change(anna, null), change(null, JSON.stringify({ id: 'ben' }))]).toEqual([0, 0, 0, 1]);
});

test('a page that the browser restores on going back clears its data if another user has signed in', () => {
  const [cleared, restart] = [vi.fn(), vi.fn()];
  whenUserLeaves(cleared);
  watchOtherPages(restart);
  const leaveAndGoBack = (meanwhile: () => void) => {
    dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true }));
    // Storage changes here without an event, as it does for a page in the back/forward cache.
    meanwhile();
    dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true }));
    return [cleared, restart].map(({ mock }) => mock.calls.length);
  };
  const signedIn = (id: string) => () => localStorage.setItem('kestro_user', JSON.stringify({ id }));
  saveTokens({ user: { id: 'anna' } });
  expect(leaveAndGoBack(signedIn('anna'))).toEqual([0, 0]);
  // The first clearing empties `shown`, so a further watcher that compares the same change
  // restarts without clearing again.
  expect(leaveAndGoBack(signedIn('ben'))).toEqual([1, 1]);
});
