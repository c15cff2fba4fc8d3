/*
 * Checks what is read out of user agents, that the installation's id is kept, and how often the
 * device report goes out. The report runs against the service fixture, whose `answer` gives the
 * reply and whose `calls` are counted.
 */
import { service } from '../service.fixture';
import { beforeEach, expect, test, vi } from 'vitest';
import { computeFingerprint, modelOf, platformOf, systemOf } from './device';
import { syncDeviceInfoOnce } from './device-report';
import { loadTokens, saveTokens } from './tokens';

beforeEach(() => service.reset());

test.each([
  ['Mozilla/5.0 (Linux; Android 14; SM-S921U Build/UP1A.2) AppleWebKit', 'android', 'SM-S921U', 'Android 14'],
  ['Mozilla/5.0 (Linux; Android 14; Pixel 7) AppleWebKit', 'android', 'Pixel 7', 'Android 14'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 17_4_1 like Mac OS X) AppleWebKit', 'ios', 'iPhone', 'iOS 17.4.1'],
  ['Mozilla/5.0 (Phone; HarmonyOS 4.2; ALN-AL10) ArkWeb', 'harmony', 'ALN-AL10', 'HarmonyOS 4.2'],
  ['Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome', 'web', undefined, 'Windows 10.0'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Electron/30', 'desktop', undefined, 'macOS 10.15.7'],
])('platform, model and system of %s', (agent, platform, model, system) =>
  expect([platformOf(agent), modelOf(agent), systemOf(agent)]).toEqual([platform, model, system]),
);

test('an installation keeps its id', () => {
  // 11 characters, one fewer than a stored id needs, so a new id takes its place.
  localStorage.setItem('kestro_dfp', 'too-short-1');
  const id = computeFingerprint();
  expect(id).toMatch(/^kfp_[0-9a-f]{8}_[0-9a-f]{8}$/);
  expect(computeFingerprint()).toBe(id);
});

test('the device is reported once, and no more than once a minute while that fails', async () => {
  saveTokens({ access: 'token' });
  const offer = async () => {
    // The first call sets the in-flight flag before it returns, so the other 19 do nothing.
    for (let count = 0; count < 20; count++) syncDeviceInfoOnce(loadTokens());
    await new Promise((resolve) => setTimeout(resolve, 30));
  };
  service.answer = () => new Response('', { status: 500 });
  await offer();
  await offer();
  expect(service.calls).toHaveLength(1);
  // Just past the pause of 60,000 ms. Only the date is changed: the timer in `offer` still runs in
  // real time.
  vi.setSystemTime(Date.now() + 60_001);
  service.answer = () => new Response('');
  await offer();
  await offer();
  vi.useRealTimers();
  // One refused report and one accepted; the last round finds the stored mark.
  expect(service.calls).toHaveLength(2);
});
