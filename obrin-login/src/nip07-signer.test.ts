/*
 * Checks when a signer backed by a browser extension asks it again, when it asks nobody, and what
 * a caller's boundary may do with a call. Each test builds the signer from a fixture extension and
 * a fake clock, then spies on the extension's `signEvent`, so the number of calls shows what
 * reached it. The spy may be set after the signer exists, because the signer looks the method up
 * on the provider at each call.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import type { SignerEffectBoundary } from './effect-boundary.ts';
import { fakeExtension, PUBKEY_1 } from './login-fixture.ts';
import { createNip07Signer } from './nip07-signer.ts';

const EVENT = { kind: 1, created_at: 5, tags: [['t', 'one']], content: 'Hello' };

test('an extension that was asleep is asked once more, with the event as it was', async () => {
  const clock = createFakeClock();
  const nostr = fakeExtension();
  const signer = await createNip07Signer({ nostr }, clock);
  expect(signer.pubkey).toBe(PUBKEY_1);

  // Only the first call spoils its tags and fails with a message that counts as passing; the
  // second reaches the fixture's own `signEvent`.
  const sign = vi.spyOn(nostr, 'signEvent').mockImplementationOnce(async (event) => {
    (event.tags as string[][]).length = 0;
    throw new Error('Could not connect. Receiving end does not exist.');
  });
  const tags = [['t', 'one']];
  const signed = signer.signEvent({ ...EVENT, tags });
  // The signer copied the event before it first waited, so this late tag must not turn up in the
  // second question.
  tags.push(['t', 'two']);
  // Lets the 250 ms between the two tries run out.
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

test('a caller that hands in a boundary decides when, and whether, the extension is asked', async () => {
  const nostr = fakeExtension();
  const signer = await createNip07Signer({ nostr }, createFakeClock());
  const sign = vi.spyOn(nostr, 'signEvent');
  const within = (start: SignerEffectBoundary['start']) => signer.signEvent(EVENT, undefined, { start });

  await expect(within(async () => EVENT as never)).rejects.toThrow('signer-effect-not-started');
  // Words that would count as a passing failure of the extension do not when they are the caller's.
  await expect(within(() => Promise.reject(new Error('request failed')))).rejects.toThrow('request failed');
  expect(sign).not.toHaveBeenCalled();

  expect(await within((run) => run())).toMatchObject(EVENT);
  await expect(within(async (run) => ({ ...(await run()) }))).rejects.toThrow('signer-effect-result-substituted');
  expect(sign).toHaveBeenCalledTimes(2);
  // The second `run` is refused before the extension is reached, so the count goes from 2 to 3,
  // not to 4.
  const twice = within(async (run) => {
    await run();
    return run();
  });
  await expect(twice).rejects.toThrow('signer-effect-already-started-or-settled');
  expect(sign).toHaveBeenCalledTimes(3);
});

test('a signer closed while the caller hesitates asks nobody', async () => {
  const nostr = fakeExtension();
  const signer = await createNip07Signer({ nostr }, createFakeClock());
  const sign = vi.spyOn(nostr, 'signEvent');
  // The signer is still open when `signEvent` begins. Only the check inside `run`, just before the
  // extension is asked, can notice the closing.
  const start: SignerEffectBoundary['start'] = async (run) => {
    await signer.close();
    return run();
  };
  await expect(signer.signEvent(EVENT, undefined, { start })).rejects.toThrow('nip07-signer-closed');
  expect(sign).not.toHaveBeenCalled();
});
