import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { runAttempt } from '../../../../lib/flow/attempt.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { WhoAsks } from '../../account/who-goes-in.ts';
import { createAskToJoin } from './ask-to-join.ts';

afterEach(() => document.body.replaceChildren());

const ANN = localIdentity(newSecretKey());

/** Somebody presses "Request to join" while their signer is still on its way. */
async function press(ownerApprovedRoom?: string) {
  const signer = Promise.withResolvers<WhoAsks>();
  const openPool = vi.fn(() => ({ subscribe: () => () => {}, async publishGuarded() {}, close() {} }));
  const askToJoin = createAskToJoin({
    document,
    clock: createFakeClock(),
    openPool,
    whoAsks: () => signer.promise,
    name: () => 'Ann',
    rename() {},
  });
  const invitation = { ...createRoomInvitation().invitation, ...(ownerApprovedRoom && { ownerApprovedRoom }) };
  const request = vi.fn(async () => 'let in');
  const asked = runAttempt(createLife(), (attempt) =>
    askToJoin(attempt, { invitation, relays: [], title: 'Choir' }, request),
  );
  asked.catch(() => {});
  await page.getByRole('button', { name: 'Request to join' }).click();
  await expect.element(page.getByText('Preparing your request…')).toBeVisible();
  expect(openPool).not.toHaveBeenCalled();
  return { asked, request, openPool, signer };
}

test('a request names the person, and waits for the signer that proves it', async () => {
  for (const identity of [ANN, null]) {
    const { asked, request, signer } = await press();
    signer.resolve({ participant: ANN.pubkey, identity });
    expect(await asked).toBe('let in');
    const who = { name: 'Ann', participant: ANN.pubkey, identity: identity ?? undefined };
    expect(request).toHaveBeenCalledWith(expect.objectContaining(who));
  }
});

test('a room’s owner hears of nobody whose account is not connected', async () => {
  const { asked, request, openPool, signer } = await press('ab'.repeat(32));
  signer.resolve({ participant: ANN.pubkey, identity: null });
  await expect(asked).rejects.toThrow('Reconnect the selected account before asking to join this room.');
  expect([request.mock.calls.length, openPool.mock.calls.length]).toEqual([0, 0]);
});
