import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { fakeExtension, PUBKEY_1 } from './login-fixture.ts';
import { createNip07Signer } from './nip07-signer.ts';

const EVENT = { kind: 1, created_at: 5, tags: [['t', 'one']], content: 'Hello' };

test('an extension that was asleep is asked once more, with the event as it was', async () => {
  const clock = createFakeClock();
  const nostr = fakeExtension();
  const signer = await createNip07Signer({ nostr }, clock);
  expect(signer.pubkey).toBe(PUBKEY_1);

  const sign = vi.spyOn(nostr, 'signEvent').mockImplementationOnce(async (event) => {
    (event.tags as string[][]).length = 0;
    throw new Error('Could not connect. Receiving end does not exist.');
  });
  const tags = [['t', 'one']];
  const signed = signer.signEvent({ ...EVENT, tags });
  tags.push(['t', 'two']);
  await clock.pass(250);
  expect(await signed).toMatchObject(EVENT);
  expect(sign).toHaveBeenCalledTimes(2);
});

test('a refusal is final, and a closed or unwanted signer asks nobody', async () => {
  const nostr = fakeExtension();
  const signer = await createNip07Signer({ nostr }, createFakeClock());
  const sign = vi.spyOn(nostr, 'signEvent').mockRejectedValue(new Error('User rejected'));
  await expect(signer.signEvent(EVENT)).rejects.toThrow('User rejected');
  await expect(signer.signEvent(EVENT, AbortSignal.abort(new Error('left')))).rejects.toThrow('left');
  await signer.close();
  await expect(signer.signEvent(EVENT)).rejects.toThrow('nip07-signer-closed');
  expect(sign).toHaveBeenCalledTimes(1);
});
