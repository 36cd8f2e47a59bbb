/*
 * Renders two avatars with a real donor ring and fake zap services, and checks who gets a ring and
 * how often the network is asked.
 */
import { render } from 'preact';
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { PersonAvatar } from '../account/profile/person-avatar.tsx';
import { createDonorRing } from './donor-ring.tsx';
import { ann, annSk, ben, benSk, zap, zapServices } from './zap-fixture.ts';

test('a person who has sent enough has a ring around their picture, and all people together cost one question', async () => {
  const clock = createFakeClock();
  // 10u are 1,000 sats, just enough for ring-2. 900n are 90 sats, below the least ring of 100.
  const services = zapServices([zap(annSk, 'lnbc10u'), zap(benSk, 'lnbc900n')]);
  const load = vi.fn(services.load);
  const picture = Object.assign(() => {}, { Ring: createDonorRing({ ...services, clock, load }) });
  const element = document.createElement('div');
  render(
    [ann, ben].map((pubkey) => <PersonAvatar key={pubkey} pubkey={pubkey} name="?" picture={picture} />),
    element,
  );
  await expect.poll(() => load.mock.calls).toHaveLength(1);
  // The tally tells its listeners only after its listening time, so the rings appear once the
  // clock has moved past it.
  await clock.pass(60_000);
  const rings = [...element.querySelectorAll<HTMLElement>('.donorRing')];
  expect(rings.map(({ className }) => className)).toEqual(['donorRing ring-2']);
  expect(rings[0]?.title).toContain('1,000 sats zapped to maker@example.org');
});
