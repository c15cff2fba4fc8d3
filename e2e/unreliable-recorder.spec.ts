import { expect, test } from './site';
import { UnreliablePhone } from './unreliable-phone';
import { installUnreliableRecorder } from './unreliable-recorder';

// For a longer run: RANDOM_PHONES=40. A seed leads to the same events each time, but not at exactly the same moments.
const PHONES = Number(process.env.RANDOM_PHONES ?? 1);
const STEPS = 10;

for (const where of ['shell', 'browser'] as const) {
  for (let seed = 1; seed <= PHONES; seed++) {
    test(`after random faults, each recording and import is uploaded once, to its owner (${where}, ${seed})`, async ({
      page, person, site,
    }) => {
      // On a busy machine, it takes minutes.
      test.setTimeout(480_000);
      site.service.stepMs = 1;
      let state = seed * 104_729;
      const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below;
      const phone = new UnreliablePhone(page, site.service, [person.phone, `139${person.phone.slice(3)}`], random);
      await phone.install();
      if (where === 'shell') {
        await person.putInShell();
        await page.addInitScript(installUnreliableRecorder, seed);
      }
      await person.open(where === 'shell' ? '/odalen/app/?embed=android' : undefined);
      for (let step = 0; step < STEPS; step++) await phone.randomEvent();
      await phone.recoverAll();
      expect(await phone.wrongUploads(), phone.story.join(', ')).toEqual([]);
    });
  }
}
