import { expect, test, vi } from 'vitest';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { runAttempt } from '../../../../lib/flow/attempt.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { WhoAsks } from '../../account/who-goes-in.ts';
import { createRoomContext } from '../../open/room-context.ts';
import { createAskToJoin } from './ask-to-join.ts';

const ANN = localIdentity(newSecretKey());

/** Somebody asks while their signer is still on its way. */
function ask(ownerApprovedRoom?: string) {
  const signer = Promise.withResolvers<WhoAsks>();
  const openPool = vi.fn(() => ({ subscribe: () => () => {}, async publishGuarded() {}, close() {} }));
  const askToJoin = createAskToJoin({
    clock: createFakeClock(),
    openPool,
    whoAsks: () => signer.promise,
    name: () => 'Ann',
    rename() {},
  });
  const invitation = { ...createRoomInvitation().invitation, ...(ownerApprovedRoom && { ownerApprovedRoom }) };
  const room = createRoomContext('link', 'Choir');
  const atDoor = () => {
    if (room.phase.at !== 'asking') throw new Error(`The room stands at ${room.phase.at}.`);
    return room.phase.request;
  };
  const request = vi.fn(async () => 'let in');
  const asked = runAttempt(room, (attempt) => askToJoin(attempt, { invitation, relays: [], room }, request));
  asked.catch(() => {});
  return { asked, request, openPool, signer, atDoor };
}

test('a request names the person, and waits for the signer that proves it', async () => {
  for (const identity of [ANN, null]) {
    const { asked, request, openPool, signer, atDoor } = ask();
    atDoor().ask('Ann');
    expect([atDoor().step, openPool.mock.calls]).toEqual(['preparing', []]);
    signer.resolve({ participant: ANN.pubkey, identity });
    expect(await asked).toBe('let in');
    const who = { name: 'Ann', participant: ANN.pubkey, identity: identity ?? undefined };
    expect(request).toHaveBeenCalledWith(expect.objectContaining(who));
  }
});

test('a room’s owner does not hear of a guest whose account is not connected', async () => {
  const { asked, request, openPool, signer, atDoor } = ask('ab'.repeat(32));
  atDoor().ask('Ann');
  signer.resolve({ participant: ANN.pubkey, identity: null });
  await expect(asked).rejects.toThrow('Reconnect the selected account before asking to join this room.');
  expect([request.mock.calls.length, openPool.mock.calls.length]).toEqual([0, 0]);
});

test('a guest who gives up is told whether the room may have heard of them', async () => {
  const [looked, waited] = [ask(), ask()];
  looked.atDoor().cancel();
  await expect(looked.asked).rejects.toMatchObject({ name: 'AbortError', requested: false });
  waited.atDoor().ask('Ann');
  waited.atDoor().cancel();
  await expect(waited.asked).rejects.toMatchObject({ name: 'AbortError', requested: true });
});
