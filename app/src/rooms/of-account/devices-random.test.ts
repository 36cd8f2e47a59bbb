/*
 * Plays random weeks in the life of one account and checks that its devices agree at the end. Each
 * seed drives a run of steps in which relays fail or return and devices are used, switched off,
 * replaced or cut short while writing, while the sets and maps beside the devices note what the
 * person chose and which outcomes are uncertain. Then the relays calm down, the devices take turns
 * to catch up, and a fresh device shows what the relays alone can give; the others are compared
 * with it and with those notes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { roomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { countUuids, seedKeys } from '../../../../testing/seeded-keys.ts';
import { seeds } from '../../../../testing/seeds.ts';
import { createDevice, createRelay, type Device, makeRoom, type Relay, type Room } from './devices-fixture.ts';

// Vitest lifts this call above the imports, so the fixture, too, gets the quick keys.
vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.DEVICES_FIRST_RUN, 50);
const STEPS = 60;
const DAY_MS = 24 * 60 * 60 * 1000;
const WEEK_MS = 7 * DAY_MS;

// the program warns of relays that are away, and of programs that have ended
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test.each(SEEDS)(
  'whatever happened on the way, all devices of an account have the same rooms, names and rights in the end (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    // Keys draw from a stream of their own, seed 4 from -5, so that making one more key does not
    // shift the dice of the steps.
    seedKeys(seededRandom(-1 - seed));
    countUuids();
    const clock = createFakeClock(undefined, settleQuickly);
    const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T;
    // `undefined` lets the default of `createRelay` apply, so such a relay keeps events for any
    // length of time, and the other kind drops them after 30 days.
    const addRelay = () => createRelay(clock, random, pick([undefined, 30 * DAY_MS]));
    const relays = [addRelay(), addRelay()];
    const world = { clock, random, relays };
    const addDevice = () => createDevice(world, random() < 0.5);
    const devices = [addDevice(), addDevice(), addDevice()];
    const rooms = ['Choir', 'Office', 'Garden'].map((name, index) => makeRoom(name, index > 0));
    const made = new Set<Room>();
    /** The devices that had a room's key. */
    const keepers = new Map<Room, Set<Device>>(rooms.map((room) => [room, new Set()]));
    /** The person's last choice for each room, where its outcome is certain. */
    const choices = new Map<Room, { readonly by: Device; readonly link: string | null }>();
    const forgotten = new Set<Room>();
    /**
     * The rooms whose program ended on the way in. A device that goes in later chooses the room then, by the link that lies
     * there.
     */
    const halfJoined = new Set<Room>();

    /** The rooms for which the person chose something while the date was wrong: the order of such choices is unknown. */
    const undated = new Set<Room>();

    /** The person does something with a room. Gives whether it was a choice, and not only a visit. */
    function act(device: Device, room: Room): boolean {
      // One throw picks the branch, so the ranges below depend on each other: 0.2 changes the link
      // where the device has the owner's record, but without one it falls through to the last
      // branch and renames the room.
      const dice = random();
      if (!device.has(room)) {
        if (made.has(room) && dice < 0.7) return false;
        if (made.has(room)) device.joins(room);
        else device.makes(room);
        made.add(room);
      } else if (dice < 0.1) {
        forgotten.add(room);
        device.forgets(room);
      } else if (dice < 0.25 && device.owner(room)) {
        room.invitation = roomInvitation(generateRoomSecret(), room.invitation.inviter, true);
        device.joins(room);
      } else {
        if (dice < 0.6) room.name = `${room.name.split(' ')[0]} ${Math.floor(random() * 100)}`;
        if (dice > 0.8) device.notesRemoval(room, pick('abcdef'.split('')).repeat(64));
        device.opens(room);
        return false;
      }
      return true;
    }

    function use(device: Device, room = pick(rooms)): void {
      const ends = random() < 0.15;
      if (ends) device.endsAfter(Math.floor(random() * 12));
      const before = room.invitation;
      const isNew = !device.has(room);
      try {
        const isChoice = act(device, room);
        if (!device.isOn) throw new Error('The program has ended.');
        if (!isChoice) return;
        choices.set(room, { by: device, link: device.linkTo(room) });
      } catch (error) {
        expect((error as Error).message).toBe('The program has ended.');
        if (isNew) halfJoined.add(room);
        choices.delete(room);
        // The name stays as it is, but a new invitation is taken back, since it may not have been
        // written anywhere.
        room.invitation = before;
      }
    }

    /** Uses the device for half a minute while its date is wrong, and further ahead than this whole test lasts. */
    async function useAhead(device: Device): Promise<void> {
      const ahead = Math.ceil(400 + random() * 400) * DAY_MS;
      const room = pick(rooms);
      undated.add(room);
      clock.setBack(-ahead);
      use(device, room);
      await clock.pass(30_000);
      clock.setBack(ahead);
    }

    function happens({ leave, comeBack, lose, backUp, rollBack, replay }: Relay): void {
      // Repeats are weights: a relay leaves in 3 of 10 cases. The functions can be called loose
      // because they use `relay` and not `this`.
      pick([leave, leave, leave, comeBack, comeBack, lose, backUp, rollBack, replay, replay])();
    }

    for (let step = 0; step < STEPS; step++) {
      const index = Math.floor(random() * devices.length);
      const device = devices[index] as Device;
      const dice = random();
      if (dice < 0.2) happens(pick(relays));
      else if (dice < 0.22) {
        device.off();
        devices[index] = addDevice();
        // A choice may have lived on the lost device alone, so it no longer tells how the run must
        // end.
        for (const [room, { by }] of choices) if (by === device) choices.delete(room);
      } else if (!device.isOn) {
        // `on` starts a program only when there are no windows, so the ended ones have to go
        // first.
        device.off();
        device.on();
      } else if (dice < 0.32) device.off();
      else if (dice < 0.36 && relays.some(({ isAway }) => !isAway)) await useAhead(device);
      else use(device);
      if (device.isOn && random() < 0.3) device.changesWindow();
      await clock.pass(60_000 + Math.floor(random() ** 4 * 3 * WEEK_MS));
      for (const each of devices.filter(({ isOn }) => isOn)) {
        for (const [room, having] of keepers) if (each.owner(room)) having.add(each);
      }
    }

    for (const relay of relays) relay.calm();
    for (let round = 0; round < 3; round++) {
      for (const device of devices) {
        device.off();
        device.on();
        await clock.pass(10_000);
        device.retry();
        await clock.pass(10_000);
        // By now each device has had one turn to catch up. Visits put the name that the test holds
        // into the records anew, also where a rename was cut short.
        if (round > 0) for (const room of rooms) device.opens(room);
        await clock.pass(10_000);
      }
    }
    const fresh = addDevice();
    fresh.on();
    await clock.pass(10_000);

    const standing = fresh.standing();
    for (const device of devices) expect(device.standing()).toEqual(standing);
    for (const [room, { link }] of choices) {
      if (halfJoined.has(room)) continue;
      // After a choice made under a wrong date, another link may win, but a room last chosen to be
      // kept must still be listed.
      if (!undated.has(room)) expect(fresh.linkTo(room)).toBe(link);
      else if (link !== null) expect(fresh.linkTo(room), 'a room is lost').not.toBeNull();
    }
    for (const room of rooms) {
      const kept = standing.find(({ roomId }) => roomId === room.roomId);
      if (!halfJoined.has(room)) for (const device of devices) expect(device.holds(room)).toBe(kept !== undefined);
      if (!kept) continue;
      expect(kept).toMatchObject({ name: room.name, secret: toHex(room.secret) });
      // Devices replaced on the way do not count, as the key may have gone with them.
      const hadKey = devices.some((device) => keepers.get(room)?.has(device));
      if (hadKey && !forgotten.has(room)) expect(kept.key).toBe(room.inviterSk && toHex(room.inviterSk));
    }
  },
);
