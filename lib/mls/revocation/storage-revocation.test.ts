/*
 * Takes one storage request from preparation to sending, in an offline group with the person's own
 * device and the lost one. A single clock object drives all the time checks, and the test moves it
 * while the send is running. The refusals around it cover a wrong operation, a leaf that is not in
 * the group and a room that has a keeper.
 */
import { expect, test } from 'vitest';
import { createLock } from '../custody/custody-fixture.ts';
import { writeMlsRoom } from '../rooms/room-list.ts';
import type { MlsRoomRecord } from '../rooms/room-record.ts';
import { activeValue, refused } from '../rooms/rooms-fixture.ts';
import { createOfflineGroup, plainRecord } from './offline-group-fixture.ts';
import {
  ann,
  box,
  createMemoryTurn,
  id,
  kay,
  memberWith,
  otherDevice,
  permissionWith,
  T,
} from './revocation-fixture.ts';
import { createStorageRevocations } from './storage-revocation.ts';

const { session } = plainRecord;
/**
 * This binding ends at T + 60, the very moment to which the clock is moved during the send.
 */
const own = memberWith({ leafId: id(6), own: true, device: otherDevice, bindingExpiresAt: T + 60 });
const lost = memberWith();
const target = { leaf: lost.leafId, expectedStorageKeeper: kay, box, permission: permissionWith() };
const record: MlsRoomRecord = {
  ...plainRecord,
  binding: { ...plainRecord.binding, device: otherDevice },
  profile: 'InvitationAdmins2',
  invitation: {
    groupId: id(11),
    groupInstallation: id(12),
    hostInstallation: id(13),
    localAnchor: id(14),
    adminSetCommitment: id(15),
  },
};

test('a request to take a lost device off its home server goes out as prepared, while the person’s device has its place', async () => {
  const { turn } = createMemoryTurn();
  await writeMlsRoom(turn, record);
  const { coordinator, rooms, custody } = createOfflineGroup(turn, ann, [own, lost]);
  const clock = { now: T };
  const storage = createStorageRevocations({ coordinator, rooms, lock: createLock(), now: () => clock.now });

  const { operation } = activeValue(await storage.prepareAdminStorageRevocation(custody, session, target));
  const send = (name = operation) =>
    storage.withAdminStorageSend(custody, session, name, target, async (isLive) => {
      const before = isLive();
      // `isLive` reads the clock anew at each call. At T it is true, and at T + 60 it is false,
      // since the time has to lie before the end of the binding.
      clock.now = T + 60;
      return [before, isLive()];
    });
  // The target leads to another operation than the one named, so the send is refused before the
  // callback runs, and the clock still stands at T for the next line.
  expect(await send(id(7))).toEqual(refused('stale-device'));
  expect(activeValue(await send())).toEqual([true, false]);

  clock.now = T;
  const elsewhere = { ...target, leaf: id(8) };
  expect(await storage.prepareAdminStorageRevocation(custody, session, elsewhere)).toEqual(
    refused('not-current-member'),
  );
  // Only a keeper is added to a room that was accepted before, and that alone makes the profile
  // wrong for these requests.
  await writeMlsRoom(turn, { ...record, keeper: kay });
  expect(await storage.prepareAdminStorageRevocation(custody, session, target)).toEqual(refused('wrong-profile'));
});
