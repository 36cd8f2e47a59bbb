/*
 * Runs the note-taking over an in-memory turn and reads back the journal it leaves. Sightings of
 * one device must merge into one observation, and a group without a keeper to ask must leave
 * nothing behind. The last two tests move the clock: backwards, where the state is refused, and
 * past the end of a request taken over from an earlier journal.
 */
import { expect, test } from 'vitest';
import { toHex, utf8 } from '../../crypto/bytes.ts';
import { standaloneRevocationId } from './bindings.ts';
import { readMembershipJournal } from './membership-journal.ts';
import { recordRevocationObservations, trustedRevocationState } from './observations.ts';
import {
  ann,
  createMemoryTurn,
  id,
  kay,
  lostDevice,
  memberWith,
  node,
  otherDevice,
  T,
  WEEK,
} from './revocation-fixture.ts';

const operation = standaloneRevocationId(ann, kay, lostDevice);
const group = { sender: ann, keeper: kay, session: id(41), members: [memberWith()] };

test('a person’s other devices are noted, with every group and home box where they were seen', async () => {
  const { turn } = createMemoryTurn();
  const members = [
    memberWith({ own: true, device: otherDevice }),
    memberWith({ pending: true, device: id(30) }),
    memberWith({ identity: kay, device: id(31) }),
    memberWith(),
  ];
  // Of these four members just the last is noted: the others are the device in use, one still
  // pending, and one of Kay's.
  await recordRevocationObservations(turn, { ...group, session: id(42), members }, T);
  await recordRevocationObservations(turn, { ...group, members: [memberWith({ homeBox: id(3) })] }, T + 9);
  // Both lists come out sorted, though session 42 was seen before 41. The first sighting sets
  // observedAt, while checkedAt moves on to T + 9.
  expect((await readMembershipJournal(turn)).standalone).toEqual({
    checkedAt: T + 9,
    observations: [
      {
        operation,
        sender: ann,
        keeper: kay,
        device: lostDevice,
        sessions: [id(41), id(42)],
        boxes: [id(3), node],
        observedAt: T,
        requestRevision: 0,
      },
    ],
  });
});

test('no device is noted where no keeper could be asked', async () => {
  const { turn, objects } = createMemoryTurn();
  for (const keeper of [undefined, ann]) await recordRevocationObservations(turn, { ...group, keeper }, T);
  expect(objects.size).toBe(0);
});

test('no request is dated by a clock that went back', async () => {
  const { turn } = createMemoryTurn();
  await recordRevocationObservations(turn, group, T);
  // One second early, a fraction of a second, and a time too far ahead. T itself passes below,
  // since an equal time is not a step back.
  for (const now of [T - 1, T + 0.5, Number.MAX_SAFE_INTEGER]) {
    await expect(trustedRevocationState(turn, now)).rejects.toThrow('A trusted request time is unavailable.');
  }
  expect((await trustedRevocationState(turn, T)).checkedAt).toBe(T);
});

test('a request of the earlier form stays sent for a week, and may then be made again', async () => {
  const { turn } = createMemoryTurn();
  const earlier = { operation, sender: ann, keeper: kay, device: lostDevice, sessions: [id(41)], boxes: [node] };
  const stored = { version: 1, removals: [], requests: [{ ...earlier, createdAt: T, sentAt: T + 5 }] };
  await turn.putVault(toHex(utf8('quendle.mls-membership.v1')), utf8(JSON.stringify(stored)));

  const known = { ...earlier, observedAt: T, requestRevision: 1, publicAttempted: true };
  const attempt = { revision: 1, createdAt: T + 5, expiration: T + 5 + WEEK, confirmed: true };
  // The week runs from sentAt, T + 5, so one second before its end the attempt still stands.
  expect((await trustedRevocationState(turn, T + 4 + WEEK)).observations).toEqual([{ ...known, attempt }]);
  expect((await readMembershipJournal(turn)).requests).toEqual([]);
  // At the exact second of expiration the attempt is dropped, but requestRevision stays 1, which
  // keeps the device from looking as if nobody had been asked.
  expect((await trustedRevocationState(turn, T + 5 + WEEK)).observations).toEqual([known]);
});
