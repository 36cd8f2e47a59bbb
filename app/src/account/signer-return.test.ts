import { expect, test, vi } from 'vitest';
import { pause } from '../../../lib/flow/clock.ts';
import { createLocalSignerFromNsec } from '../../../obrin-login/src/local-signer.ts';
import { SECRET_1 } from '../../../obrin-login/src/login-fixture.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createAccountContext } from './account-context.ts';
import { createSignerReturn } from './signer-return.ts';

/** A start of the program with a signer on another device that does not answer yet. */
function startAway() {
  const signer = createLocalSignerFromNsec(SECRET_1);
  const session = { pubkey: signer.pubkey, method: 'bunker', signer } as SignerSession;
  const remembered = { pubkey: signer.pubkey, method: 'bunker' } as const;
  const account = createAccountContext({ read: () => remembered, write() {}, forget() {} });
  const clock = createFakeClock();
  const document = Object.assign(new EventTarget(), { visibilityState: 'visible' });
  const window = Object.assign(new EventTarget(), { document });
  const bringBack = vi.fn<() => Promise<SignerSession | null>>(async () => null);
  const onFailure = vi.fn();
  const back = createSignerReturn({
    account,
    clock,
    window: window as unknown as Window,
    takeAnswer: async () => false,
    bringBack,
    onFailure,
  });
  return { session, account, clock, window, bringBack, onFailure, back };
}

test('a signer that is away is asked ever more rarely, and again when the person looks at the window', async () => {
  const { session, account, clock, window, bringBack, back } = startAway();
  await back.first;
  const asked: number[] = [];
  for (let second = 1; second <= 40; second++) {
    const before = bringBack.mock.calls.length;
    await clock.pass(1000);
    if (bringBack.mock.calls.length > before) asked.push(second);
  }
  expect(asked).toEqual([5, 15, 35]);

  window.dispatchEvent(new Event('focus'));
  expect(bringBack).toHaveBeenCalledTimes(4);
  await clock.pass(5000);
  bringBack.mockResolvedValue(session);
  window.dispatchEvent(new Event('focus'));
  await expect.poll(() => account.current?.pubkey).toBe(session.pubkey);
  expect(back.isAwaited).toBe(false);
});

test('the window waits ten seconds for a signer, which may still come later', async () => {
  const { session, account, clock, bringBack, back } = startAway();
  await back.first;
  bringBack.mockReturnValue(pause(clock, 12_000).then(() => session));
  const waiting = back.soon();
  await clock.pass(10_000);
  expect(await waiting).toBe(false);
  const again = back.soon();
  await clock.pass(2000);
  expect([await again, account.current?.pubkey]).toEqual([true, session.pubkey]);
  expect(bringBack).toHaveBeenCalledTimes(2);
});

test('a connection that is of no use is not tried again', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { clock, bringBack, onFailure, back } = startAway();
  await back.first;
  bringBack.mockRejectedValue(new Error('The signer did not return the saved persona.'));
  expect(await back.now()).toBe(false);
  await clock.pass(1_000_000);
  expect([bringBack.mock.calls.length, onFailure.mock.calls.length, back.isAwaited]).toEqual([2, 1, false]);
});
