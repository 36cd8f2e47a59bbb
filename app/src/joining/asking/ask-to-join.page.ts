import { expect, test, vi } from 'vitest';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { runAttempt } from '../../../../lib/flow/attempt.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { WhoAsks } from '../../account/who-goes-in.ts';
import { createRoomContext } from '../../open/room-context.ts';
import { createSharedStore } from '../../records/stores.ts';
import { createAskToJoin } from './ask-to-join.ts';
import { createAskedRooms } from './asked-rooms.ts';

const ANN = localIdentity(newSecretKey());

/** Somebody asks while their signer is still on its way. */
function ask(
  ownerApprovedRoom?: string,
  { clock = createFakeClock(), records = createSharedStore(createMemoryStore()) } = {},
) {
  const signer = Promise.withResolvers<WhoAsks>();
  const openPool = vi.fn(() => ({ subscribe: () => () => {}, async publishGuarded() {}, close() {} }));
  const asked = createAskedRooms({ records, clock, life: createLife() });
  const askToJoin = createAskToJoin({
    clock,
    asked,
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
  const answer = runAttempt(room, (attempt) => askToJoin(attempt, { invitation, relays: [], room }, request));
  answer.catch(() => {});
  return { answer, asked, room, request, openPool, signer, atDoor };
}

test('a request names the person, and waits for the signer that proves it', async () => {
  for (const identity of [ANN, null]) {
    const { answer, request, openPool, signer, atDoor } = ask();
    atDoor().ask('Ann');
    expect([atDoor().step, openPool.mock.calls]).toEqual(['preparing', []]);
    signer.resolve({ participant: ANN.pubkey, identity });
    expect(await answer).toBe('let in');
    const who = { name: 'Ann', participant: ANN.pubkey, identity: identity ?? undefined };
    expect(request).toHaveBeenCalledWith(expect.objectContaining(who));
  }
});

test('a room’s owner does not hear of a guest whose account is not connected', async () => {
  const { answer, request, openPool, signer, atDoor } = ask('ab'.repeat(32));
  atDoor().ask('Ann');
  signer.resolve({ participant: ANN.pubkey, identity: null });
  await expect(answer).rejects.toThrow('Reconnect the selected account before asking to join this room.');
  expect([request.mock.calls.length, openPool.mock.calls.length]).toEqual([0, 0]);
});

test('a guest who gives up is told whether the room may have heard of them', async () => {
  const [looked, waited] = [ask(), ask()];
  looked.atDoor().cancel();
  await expect(looked.answer).rejects.toMatchObject({ name: 'AbortError', requested: false });
  waited.atDoor().ask('Ann');
  waited.atDoor().cancel();
  await expect(waited.answer).rejects.toMatchObject({ name: 'AbortError', requested: true });
});

test('a guest who comes back while their request lasts goes on asking, and need not say so again', async () => {
  const device = { clock: createFakeClock(), records: createSharedStore(createMemoryStore()) };
  const links = ({ asked }: ReturnType<typeof ask>) => asked.all.map(({ link }) => link);
  const first = ask(undefined, device);
  expect(links(first)).toEqual([]);
  first.atDoor().ask('Ann');
  await expect.poll(() => links(first)).toEqual(['link']);
  // as when the program ends
  void first.room.close();
  await first.answer;

  const second = ask(undefined, device);
  expect([links(second), second.atDoor().step]).toEqual([['link'], 'preparing']);
  second.atDoor().cancel();
  await expect(second.answer).rejects.toMatchObject({ requested: true });
  const third = ask(undefined, device);
  expect([links(third), third.atDoor().step]).toEqual([[], 'preview']);

  third.atDoor().ask('Ann');
  await expect.poll(() => links(third)).toEqual(['link']);
  void third.room.close();
  const changed = vi.fn();
  third.asked.onChange(changed);
  await device.clock.pass(89_000);
  expect([links(third), changed.mock.calls.length]).toEqual([['link'], 0]);
  await device.clock.pass(1000);
  expect([links(third), changed.mock.calls.length, device.records.keys()]).toEqual([[], 1, []]);
});
