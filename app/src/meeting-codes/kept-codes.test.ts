/*
 * Runs the keeping of meeting codes against a memory store and a make-believe service, and
 * compares what the device knows with what the service still holds. A world keeps both while the
 * program is started over and over in it, each time with a limit on its steps if wanted. So a test
 * can kill one run halfway, start another and see whether `endOld` tidies up what was left.
 */
import { expect, test } from 'vitest';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../lib/room/invitations/invitation-keys.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { endSavedRoom, rememberRoom } from '../records/saved-rooms.ts';
import { createDeviceStore, createSharedStore } from '../records/stores.ts';
import { type MeetingCodeService, unavailableMeetingCodeService } from './code-service.ts';
import { createMeetingCodes } from './kept-codes.ts';
import { openSealedMeetingLink, type SealedMeetingLink } from './sealed-link.ts';

const ROOM = 'a'.repeat(64);
const clock = createFakeClock();
const NOW = clock.nowMs() / 1000;

/**
 * The id is derived from the same invitation that the link carries. `endOld` derives it again from
 * the saved room's link to tell whether a code is still wanted.
 */
function newLink() {
  const { invitation } = createRoomInvitation(true);
  const link = encodeRoomLink('https://quendle.example/j/', { relays: [], iceUrls: [], invitation });
  return { link, invitationId: deriveInvitationId(invitation) };
}

/** A device and the service, which live on whatever becomes of the program. `steps`: so many it does before it is killed. */
function createWorld() {
  const kept = createMemoryStore();
  // A string is a link the service can read, an envelope is a sealed one, and null is a code that
  // was allocated but has had no upload yet.
  const codes = new Map<string, string | SealedMeetingLink | null>();
  const service: MeetingCodeService = {
    ...unavailableMeetingCodeService,
    async create(link, expires) {
      const code = `ABCDEFG${codes.size}`;
      codes.set(code, link);
      return { code, expires, deleteToken: 'token' };
    },
    async allocate(expires) {
      codes.set('ABCDEFGZ', null);
      return { code: 'ABCDEFGZ', expires, deleteToken: 'token', uploadToken: 'upload' };
    },
    upload: async (code, _, envelope) => void codes.set(code, envelope),
    // Removing a code that is already gone counts as done, just as a 404 does over https.
    remove: async (code) => codes.delete(code) || true,
  };
  // Each call is a fresh start of the program on the same storage. `of` puts another service in
  // place for that run only.
  function start(steps = Number.POSITIVE_INFINITY, of = service) {
    let left = steps;
    const step =
      <Args extends unknown[], Result>(run: (...args: Args) => Result) =>
      (...args: Args): Result => {
        // With `steps` at 1, the first call passes and brings `left` to 0; the second throws and
        // brings it to -1. So `isOver` is true only if a step was really refused, not if the run
        // ended exactly on its last one.
        if (left-- <= 0) throw new Error('killed');
        return run(...args);
      };
    // Only writes and removals count as steps, since reads leave nothing half done.
    const storage = { ...kept, set: step(kept.set), remove: step(kept.remove) };
    return {
      storage,
      records: createSharedStore(storage),
      isOver: () => left < 0,
      codes: createMeetingCodes({
        storage,
        store: createDeviceStore(storage),
        clock,
        // One run works at a time here, so there is nothing to wait for.
        lock: (_, work) => work(),
        service: { ...of, remove: step(of.remove) },
      }),
    };
  }
  return { start, codes };
}

const wanted = (of: ReturnType<typeof newLink>) => ({ ...of, roomId: ROOM, endsAt: null, hasPassword: false });

test('whenever the program is killed, no code is left that its maker cannot find, and none that is wanted goes', async () => {
  const found = new Set<string>();
  // Each round allows one step more, so the kill moves through the work until neither run is cut
  // short.
  for (let steps = 1; ; steps++) {
    const world = createWorld();
    const room = newLink();
    rememberRoom(world.start().records, { roomId: ROOM, link: room.link, openedAt: NOW });
    const killed = world.start(steps);
    await killed.codes.get(wanted(room), () => true).catch(() => {});
    const next = world.start();
    await next.codes.endOld();
    const kept = next.codes.of(room.invitationId);
    // After the restart the service must hold exactly the code the device has on record, or none.
    // The message names the step at which it went wrong.
    expect([...world.codes.keys()], `after ${steps} steps`).toEqual(kept ? [kept.code] : []);
    found.add(kept ? 'kept' : 'gone');

    if (!kept) continue;
    // Now the room ends, and the tidying itself is killed after the same number of steps. One more
    // full run has to finish it.
    endSavedRoom(next.records, ROOM, NOW);
    const ending = world.start(steps);
    await ending.codes.endOld().catch(() => {});
    await world.start().codes.endOld();
    expect([...world.codes.keys()], `ended after ${steps} steps`).toEqual([]);
    if (!killed.isOver() && !ending.isOver()) break;
  }
  // Both outcomes must have occurred, in this order: a kill before the record is written gives up
  // the code, a later one keeps it.
  expect([...found]).toEqual(['gone', 'kept']);
});

test('a device that has no room left asks for no code that it cannot take back', async () => {
  const world = createWorld();
  const { codes, storage } = world.start();
  // The store was built on this same object, so the very first write of `get` fails. By then the
  // service has already made a code, which `get` must take back before it passes the error on.
  storage.set = () => {
    throw new Error('full');
  };
  await expect(codes.get(wanted(newLink()), () => true)).rejects.toThrow('full');
  expect(world.codes.size).toBe(0);
});

test('another link ends the code of the one before, and a service that is away is asked again', async () => {
  const world = createWorld();
  const { codes, records } = world.start();
  const [first, second] = [newLink(), newLink()];
  // The room has to be on record with this link, or `endOld` would take the code for one that
  // nobody wants.
  rememberRoom(records, { roomId: ROOM, link: first.link, openedAt: NOW });
  await codes.get(wanted(first), () => true);
  await codes.endOld();
  expect(world.codes.size).toBe(1);
  rememberRoom(records, { roomId: ROOM, link: second.link, openedAt: NOW });
  // The record goes at once, but the removal does not get through, so the code stays on the list
  // of those to end. That is why `of` gives null below while the service still has one.
  await world.start(Number.POSITIVE_INFINITY, unavailableMeetingCodeService).codes.endOld();
  expect([codes.of(first.invitationId), world.codes.size]).toEqual([null, 1]);
  await codes.endOld();
  expect(world.codes.size).toBe(0);

  // the link changed while the service was asked
  await expect(codes.get(wanted(second), () => false)).rejects.toThrow('The room link changed.');
  // `get` stops before it writes the record, but the code is already listed as ending, so the next
  // `endOld` removes it.
  await codes.endOld();
  expect(world.codes.size).toBe(0);
});

test('with a password, the service has only what four words open', async () => {
  const world = createWorld();
  const { codes } = world.start();
  const room = newLink();
  await codes.get({ ...wanted(room), hasPassword: true }, () => true);
  // The defaults only satisfy the types; without a record, the checks below fail.
  const { code = '', expires = 0, words } = codes.of(room.invitationId) ?? {};
  const envelope = world.codes.get(code) as SealedMeetingLink;
  // The room has no end, so the longest time applies: 7 × 86,400 − 60 = 604,740 seconds.
  expect(expires).toBe(NOW + 604_740);
  expect(await openSealedMeetingLink({ envelope, code, expires }, words ?? '')).toBe(room.link);
});
