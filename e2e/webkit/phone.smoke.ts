import { expect, test as base } from '@playwright/test';
import { LocalService } from '../../local/service';
import { serve } from '../serve';
import { Phone } from './driver';
import { repeated } from './repeated';

const test = base.extend<{ service: LocalService; address: string; phone: Phone }>({
  service: ({}, use) => use(new LocalService({ stepMs: 300 })),
  address: async ({ service }, use) => {
    const host = await serve(service);
    await use(`${host.origin}/odalen/app/`);
    host.close();
  },
  phone: async ({}, use) => {
    const phone = await Phone.start();
    await use(phone);
    await phone.close();
  },
});

const NUMBER = '13000000001';
const ROWS = 60;
const ROW = '[data-id=r45]';

test('on the engine of iPhones, a user can sign in, record, return to a row of a long list, play a recording, and hear a translation', async ({
  service, address, phone,
}) => {
  const { records } = service.store.account(NUMBER);
  for (let hours = 1; hours <= ROWS; hours++) {
    const created_at = new Date(Date.now() - hours * 3_600_000).toISOString();
    const about = { id: `r${hours}`, title: `会议 ${hours}`, created_at, duration_sec: 60, summary: '很短。' };
    records.push({ final: { ...about, status: 'done', enrichment_status: 'done' } });
  }
  const shown = (selector: string) =>
    expect.poll(() => phone.run((of) => document.querySelector<HTMLElement>(of)?.innerText ?? '', selector));

  await phone.open(address);
  await phone.tap('[data-odc=ok]');
  await phone.type('#kx-gate-phone', NUMBER);
  await phone.tap('#kx-gate-agree');
  await phone.tap('#kx-gate-send');
  await phone.type('#kx-gate-code', '123456');
  await phone.tap('#kx-gate-login');
  await phone.tap('#kx-onboard-ok');

  await phone.tap('.phone-recbtn');
  await shown('.phone-rectimer').toMatch(/:0[4-9]$/);
  await phone.tap('[data-proto-state=transcript] [data-kx-rec-act=done]');
  const recorded = () => service.shownRecords(NUMBER).find(({ summary }) => summary !== '很短。');
  await expect.poll(() => recorded()?.enrichment_status).toBe('done');

  // The list loads more rows when its end comes near.
  await expect.poll(() => phone.run(() => {
    const list = document.querySelector('.phone-rec-list')!;
    list.scrollTop = list.scrollHeight;
    return list.querySelectorAll('.kx-rl-row').length;
  })).toBe(ROWS + 1);
  await phone.run((row) => document.querySelector(row)!.scrollIntoView({ block: 'center' }), ROW);
  const place = () => phone.run((row) => Math.round(document.querySelector(row)!.getBoundingClientRect().top), ROW);
  await expect.poll(place).toBeLessThan(600);
  const before = await place();
  for (const tab of ['me', 'rec']) await phone.tap(`.phone-bottombar [data-proto-go=${tab}]`);
  await expect.poll(place).toBe(before);
  await phone.tap(`${ROW} .kx-rl-bd`);
  await shown('[data-proto-state=summary].active').toContain('很短。');
  await phone.tap('.kx-zdt-dh .bk');
  await expect.poll(place).toBe(before);
  // The focus is on the row, and moves on to the search: the browser must go on drawing the rows.
  await phone.tap('#kx-top-search');
  // Without a word typed in between, the next tap in the same corner would count as the second of a double tap.
  await phone.type('#kx-gsearch-input', '会议');
  await phone.tap('[role=dialog] [data-act=close]');
  const isDrawn = () => phone.run((row) => {
    const { x, y } = document.querySelector(row)!.getBoundingClientRect();
    return document.elementFromPoint(x + 100, y + 30)!.closest(row) !== null;
  }, ROW);
  await expect.poll(isDrawn).toBe(true);

  await phone.run(() => void (document.querySelector('.phone-rec-list')!.scrollTop = 0));
  await phone.tap(`[data-id="${recorded()!.id}"] .kx-rl-bd`);
  const minutes = () => shown('[data-proto-state=summary].active').toContain('这是本地服务的示例');
  await minutes();
  await phone.tap('[data-proto-state=summary] [role=tab]:nth-child(2)');
  await phone.tap('[data-proto-state=summary] .z-pl');
  await shown('[data-proto-state=summary] .z-ptime').toMatch(/^00:0[1-9] \/ 00:0[4-9]$/);

  await phone.run(() => localStorage.setItem('kx_skip_silence', '1'));
  await phone.reload();
  await minutes();

  // The player can seek in the file of a recorder. It has only three minutes, because this port of the engine sometimes fails
  // to open more than about 2 MB from the page's memory.
  const sound = repeated(service.store.loadAudio(recorded()!.id)!.bytes, 180);
  const play = async (id: string, more = {}) => {
    Object.assign(records.find(({ final }) => final.id === id)!.final, { duration_sec: 180, metadata: { audio_path: 'audio' }, ...more });
    service.store.saveAudio(id, 'audio/mp4', sound);
    await phone.tap('.kx-zdt-dh .bk');
    await phone.tap(`[data-id=${id}] .kx-rl-bd`);
    await phone.tap('[data-proto-state=summary] [role=tab]:nth-child(2)');
    await phone.tap('[data-proto-state=summary] .z-pl');
  };
  await play('r1');
  await shown('[data-proto-state=summary] .z-ptime').toMatch(/^00:0[1-9] /);
  await phone.run(() => {
    const track = document.querySelector<HTMLInputElement>('.z-pgt')!;
    track.value = '150';
    track.dispatchEvent(new Event('change'));
  });
  await shown('[data-proto-state=summary] .z-ptime').toMatch(/^02:3[2-9] /);

  // The player skips a long silence.
  await play('r2', { segments: [{ text: '开始。', start_sec: 0, end_sec: 2 }, { text: '后来。', start_sec: 120, end_sec: 170 }] });
  await shown('[data-proto-state=summary] .z-ptime').toMatch(/^02:0[1-9] /);

  // Translations are spoken seconds after the last touch, also where none has unlocked an audio context.
  service.faults.add({ path: 'translate/tts', delayMs: 6000 });
  const speak = () => phone.run(() => new Promise<string>((resolve) => {
    const { play } = HTMLMediaElement.prototype;
    HTMLMediaElement.prototype.play = function () {
      const playing = play.call(this);
      playing.then(() => resolve('played'), (error: Error) => resolve(error.name));
      return playing;
    };
    window.__odTts('こんにちは', undefined, undefined, 'ja');
  }));
  expect(await speak()).toBe('played');
  await phone.tap('.kx-zdt-dh .bk');
  await phone.tap('.phone-bottombar [data-proto-go=talk]');
  await phone.tap('.od-modes button');
  await shown('[data-proto-state=talk-live].active').toContain('按住说话');
  expect(await speak()).toBe('played');
});
