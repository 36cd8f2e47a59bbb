import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { seedKeys } from '../../../../testing/seeded-keys.ts';
import { seeds } from '../../../../testing/seeds.ts';
import { createDevice, createWorld, type Device, makeRoom, type Room } from './destruct-fixture.ts';

vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));
vi.mock('../../room/endings/destruct-effect.tsx', () => ({ showDestructEffect() {} }));

/** How many runs there are. Many more by hand: DESTRUCT_RUNS=5000 */
const SEEDS = seeds(process.env.DESTRUCT_FIRST_RUN, 10);
const STEPS = 25;
const [MINUTE, DAY] = [60_000, 86_400_000];
const DAY_SECONDS = 86_400;

type Said = ReturnType<Device['says']> & {
  readonly room: Room;
  readonly device: Device;
  readonly by: string;
  /** Whether the person wants their words deleted. */
  isUnwanted: boolean;
  /** Whether the person forgot the room while it was not to destroy itself. */
  isLeft: boolean;
};

// the program warns of relays that are away, and of programs that have ended
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test.each(SEEDS)(
  'a room that lives loses nothing that its people want to keep, and one that destroys itself is gone everywhere (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    seedKeys(seededRandom(-1 - seed));
    const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T;
    const world = createWorld();
    const { clock } = world;
    const start = clock.nowMs();
    // two people with two computers each, on which they are two personas
    const [ann, ben] = [1, 3].map((digit) => [digit, digit + 1].map((each) => new Uint8Array(32).fill(each))) as [
      [Uint8Array, Uint8Array],
      [Uint8Array, Uint8Array],
    ];
    const devices = [ann, ann, ben, ben].map((personas) => createDevice(world, personas));
    const rooms = [
      makeRoom(world, { lifetime: 5 * DAY_SECONDS, destruct: true }),
      makeRoom(world, { lifetime: 8 * DAY_SECONDS, destruct: false }),
      makeRoom(world),
      makeRoom(world),
    ] as const;
    const said: Said[] = [];
    /** The rooms that a person has chosen to leave and tidy up, while they are not out yet. */
    const leaving = new Set<string>();
    /** The people who have ever forgotten a room or tidied it up, by room. */
    const gone = new Set<string>();
    let checked = 0;
    /** Whether the program in which the person acts is about to end. */
    let willEnd = false;

    const nameOf = (room: Room, by: string) => `${rooms.indexOf(room)} ${by}`;
    const own = (room: Room, by: string) => said.filter((each) => each.room === room && each.by === by);

    /** The person does something in one of their rooms, or comes into it. */
    function act(device: Device, room: Room = pick(rooms)): void {
      const by = device.here().pubkey;
      const dice = random();
      const place = `${nameOf(room, by)} ${devices.indexOf(device)}`;
      if (!device.has(room)) {
        if (!room.isOver && dice < 0.5) device.joins(room, by === publicKeyOf(ann[0]));
      } else if (leaving.has(place)) {
        return;
      } else if (dice < 0.06) {
        gone.add(nameOf(room, by));
        if (!room.isGone && !room.destruct) for (const each of own(room, by)) each.isLeft = true;
        device.forgets(room);
      } else if (dice < 0.12) {
        gone.add(nameOf(room, by));
        const plan = device.here().tidyUpPlan(room.roomId);
        // something was still on its way while they were asked
        if (!room.isOver && random() < 0.5) {
          said.push({ ...device.says(room), room, device, by, isUnwanted: true, isLeft: false });
        }
        for (const each of own(room, by)) {
          if (each.device === device) each.isUnwanted = true;
          // a program that ends at the very moment has only forgotten the room
          if (!room.isGone && !room.destruct && (each.device !== device || willEnd)) each.isLeft = true;
        }
        leaving.add(place);
        const left = () => leaving.delete(place);
        plan?.run().then(left, left);
      } else if (!room.isOver) {
        // word that the room was forgotten on another device may still be on its way
        const isLeft = !room.destruct && gone.has(nameOf(room, by));
        said.push({ ...device.says(room), room, device, by, isUnwanted: false, isLeft });
      }
    }

    function happens(): void {
      const relay = pick(world.relays);
      const dice = random();
      if (dice < 0.6) relay.mood = pick(['well', 'well', 'silent', 'busy']);
      else if (dice < 0.8) world.server.isAway = !world.server.isAway;
      else if (dice < 0.9) endNow(pick(rooms.slice(0, 3)));
      else relay.loses(random);
    }

    /** The keeper ends the room now, also before the end that it was given. */
    function endNow(room: Room): void {
      if (!room.isOver) room.end();
    }

    /** Checks what was deleted since the last time. */
    function check(): void {
      for (const { id } of world.deletions.slice(checked)) {
        const message = said.find((each) => each.id === id);
        if (message)
          expect(message.isUnwanted || message.room.isGone, 'a message that somebody keeps was deleted').toBe(true);
      }
      checked = world.deletions.length;
      for (const { file, isUnwanted, room } of said) {
        if (!world.files.has(file))
          expect(isUnwanted || room.isGone, 'a file that somebody keeps was deleted').toBe(true);
      }
    }

    function listen(): void {
      for (const device of devices.filter(({ isOn }) => isOn)) {
        for (const room of rooms) {
          device.hears(room);
          if (device.has(room) && !room.isOver) device.archive.add(room.roomId);
        }
      }
    }

    for (const device of devices) {
      for (const persona of random() < 0.5 ? [0] : [0, 1]) {
        await device.off();
        device.on(persona);
        for (const room of rooms) if (random() < 0.6) act(device, room);
        for (let count = 0; count < 6; count++) act(device);
        await clock.pass(MINUTE);
      }
    }
    for (let step = 0; step < STEPS; step++) {
      const device = pick(devices);
      const dice = random();
      try {
        if (dice < 0.25) happens();
        else if (!device.isOn) {
          await device.off();
          device.on(random() < 0.7 ? 0 : 1);
        } else if (dice < 0.4) await device.off();
        else {
          willEnd = random() < 0.1;
          if (willEnd) device.here().endsAfter(Math.floor(random() * 12));
          for (let count = 0; count < 4; count++) act(device);
        }
        listen();
      } catch (error) {
        expect((error as Error).message).toBe('The program has ended.');
      }
      await clock.pass(MINUTE + Math.floor(random() ** 3 * 1.1 * DAY));
      check();
    }

    await clock.pass(Math.max(0, start + 9 * DAY - clock.nowMs()));
    for (const relay of world.relays) relay.mood = 'well';
    world.server.isAway = false;
    for (let round = 0; round < 2; round++) {
      for (const persona of [0, 1]) {
        for (const device of devices) {
          await device.off();
          device.on(persona);
        }
        await clock.pass(MINUTE);
        listen();
        await clock.pass(DAY / 4);
      }
    }
    check();
    for (const room of rooms.filter(({ isGone }) => isGone)) {
      for (const device of devices) {
        expect([device.has(room), device.archive.has(room.roomId), device.traces(room)]).toEqual([false, false, []]);
      }
      for (const each of said.filter((message) => message.room === room && !message.isLeft)) {
        expect(
          world.relays.map((relay) => relay.has({ ids: [each.id] }).length),
          'relays still have a message',
        ).toEqual([0, 0]);
        expect(world.files.has(each.file), 'a server still has a file').toBe(false);
      }
    }
    for (const { room, device, by } of said) {
      if (room.isGone || gone.has(nameOf(room, by))) continue;
      expect([device.knows(room, by), device.archive.has(room.roomId)], 'somebody has lost a room').toEqual([
        true,
        true,
      ]);
    }
    for (const device of devices) await device.off();
  },
);
