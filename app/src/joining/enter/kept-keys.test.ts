import { expect, test } from 'vitest';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveEpoch, deriveRoom } from '../../../../lib/room/room-keys.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createApprovedRooms } from '../../records/approved-rooms.ts';
import { oldKeys, readMessageKeys } from '../../records/message-keys.ts';
import { isInList, writeSavedRoom } from '../../records/saved-room.ts';
import { forgetSavedRoom } from '../../records/saved-rooms.ts';
import { createSharedStore } from '../../records/stores.ts';
import { createKeptKeys } from './kept-keys.ts';

const [ANN, BEN] = ['a', 'b'].map((digit) => digit.repeat(64)) as [string, string];
const secretOf = (epoch: number) => new Uint8Array(32).fill(epoch + 1);
const { roomId } = deriveRoom(secretOf(0));

/** A person has the room in their list, and the archive has something under some of its keys. */
function setUp(...said: readonly number[]) {
  const [clock, storage] = [createFakeClock(), createMemoryStore()];
  const store = createSharedStore(storage);
  const approved = createApprovedRooms({ store, clock, lock: async (_name, work) => work() });
  const scopeOf = (epoch: number) => ({
    ...deriveEpoch({ epoch, secret: secretOf(epoch) }),
    leftAt: nowSeconds(clock),
  });
  const archives = { keysInUse: () => new Set(said.map((epoch) => scopeOf(epoch).id)) };
  const isListed = () => isInList(storage, { records: store, pubkey: null }, roomId);
  writeSavedRoom(store, { roomId, link: 'link', openedAt: 1, readAt: 0, readIds: [] });
  return {
    clock,
    store,
    approved,
    scopeOf,
    opens: (...approval: Partial<[Parameters<typeof createKeptKeys>[2]]>) =>
      createKeptKeys({ isListed, store, clock, approved, archives }, roomId, approval[0]),
    keptAt: (epoch: number, ...left: readonly number[]) => ({
      epoch,
      secret: secretOf(epoch),
      past: [],
      removed: [],
      members: [],
      left: left.map(scopeOf),
    }),
  };
}

test('a key that the room has left stays for as long as something is kept under it, whichever window knows of it', async () => {
  const { opens, keptAt, scopeOf } = setUp(1, 3);
  const ids = () => opens().epoch?.left.map(({ id }) => id);
  const [one, other] = [opens(), opens()];
  await one.moved(keptAt(4, 1, 2));
  expect(ids()).toEqual([scopeOf(1).id]);
  // the other window has not heard of the change
  const { id, key } = scopeOf(2);
  other.inUse({ id, key });
  await other.moved(keptAt(3));
  await one.moved(keptAt(5, 3, 4));
  expect(ids()?.toSorted()).toEqual([1, 2, 3].map((epoch) => scopeOf(epoch).id).toSorted());
  expect(opens().epoch?.left.find((scope) => scope.id === scopeOf(1).id)).toMatchObject({ key: scopeOf(1).key });
});

test('a room that moves takes along what was said under its present key, and nothing that is too old to be handed on', async () => {
  const { store, opens, keptAt, scopeOf } = setUp(1, 2);
  const { id, key } = scopeOf(3);
  opens().inUse({ id, key });
  const { leftAt } = scopeOf(2);
  await opens().moved({ ...keptAt(3, 1, 2), past: [{ epoch: 2, secret: secretOf(2), leftAt }] });
  expect(oldKeys(store, roomId)).toEqual([scopeOf(1).id]);
});

test('a window that goes on for a moment after a room was forgotten brings back none of its keys', async () => {
  const { store, opens, keptAt, scopeOf } = setUp(1);
  const late = opens();
  await late.moved(keptAt(2, 1));
  forgetSavedRoom(store, roomId);
  late.inUse(scopeOf(2));
  late.seen({ epoch: 2, keyId: scopeOf(2).id, people: [], devices: [] });
  await late.moved(keptAt(3, 1, 2));
  expect(store.keys()).toEqual([]);
});

test('a member whom the owner removes loses the keys that the owner gave them, unless another person here has them, too', async () => {
  const { clock, store, approved, opens, keptAt, scopeOf } = setUp(1);
  const invitation = { ...createRoomInvitation().invitation, ownerApprovedRoom: roomId };
  const link = encodeRoomLink('https://rooms.example/j/', { relays: [], iceUrls: [], invitation });
  const epoch = { epoch: 1, secret: secretOf(1), rotatedAt: nowSeconds(clock) };
  const visits = [];
  for (const person of [ANN, BEN]) {
    const access = await approved.admitted(roomId, person, { link, secret: secretOf(0), epoch });
    visits.push(opens(approved.approvalOf(person, access)));
  }
  for (const [index, visit] of visits.entries()) {
    await visit.moved(keptAt(2, 1));
    expect(readMessageKeys(store, roomId)).toHaveLength(1);
    await visit.removed();
    expect(readMessageKeys(store, roomId)).toHaveLength(index === 0 ? 1 : 0);
    visit.inUse(scopeOf(2));
    await visit.moved(keptAt(3, 1, 2));
    expect(readMessageKeys(store, roomId)).toHaveLength(index === 0 ? 1 : 0);
  }
});
