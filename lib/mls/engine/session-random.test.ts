/*
 * Plays random histories of one group with five devices and one unreliable box, then checks that
 * the members still agree and which texts reached whom. A history starts calmly, goes through many
 * random actions while programs die and requests get lost, and ends calmly so that everything
 * outstanding can arrive. The devices share one world, that is the clock and the box, and leave
 * their traces in `stays` and `sent`, which the final check reads. Random choices come from one
 * seeded generator, so an added or dropped draw changes all that follows it.
 */
import { expect, test, vi } from 'vitest';
import { createNodeKey } from '../../../testing/box.ts';
import { createMlsBox } from '../../../testing/mls-box.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { historyCount } from '../../../testing/seeds.ts';
import { fromUtf8 } from '../../crypto/bytes.ts';
import { Device, round, settle, type World } from './engine-fixture.ts';
import type { Change } from './group.ts';
import { othersIn, ownLeafOf } from './leaf.ts';
import { decodeSnapshot } from './snapshot.ts';
import type { GroupEvent, NewSession, Step } from './types.ts';

// no signature is forged here, and checking them takes longer than all else
vi.mock('../../crypto/nostr-keys.ts', async (original) => ({
  ...(await original<object>()),
  verifyDigest: () => true,
}));
vi.mock('../../crypto/ed25519.ts', async (original) => ({ ...(await original<object>()), verifyEd25519: () => true }));

/** For another look: QUENDLE_GROUP_SEED=7 */
const SEED = Number(process.env.QUENDLE_GROUP_SEED ?? 1);
const RUNS = historyCount(2);
const ACTIONS = 400;
const DAY = 86_400;

/**
 * These two, and errors of kind 'engine', are the only failures that a history survives. Any other
 * error ends the test.
 */
class Killed extends Error {}
class Offline extends Error {}

type Chance = (probability: number) => boolean;
/** One device's time in the group. A removed member who comes back has another leaf. */
type Stay = { readonly leafId: string; readonly device: Device; readonly events: readonly GroupEvent[] };
type Sent = {
  readonly text: string;
  readonly author: string;
  /** The members, as far as the author knew them. */
  readonly to: readonly string[];
  /** What the author wanted to change just then. */
  readonly change: Change | null;
};

/** Its program may end before or after anything is written. */
class MortalDevice extends Device {
  readonly #stays: Stay[];
  readonly #dies: () => boolean;

  constructor(world: World, stays: Stay[], dies: () => boolean) {
    super(world);
    this.#stays = stays;
    this.#dies = dies;
  }

  override keep(step: Step): void {
    // Death before the call loses the step. Death after it leaves the step kept, though the caller
    // sees a failure, so the device has to go on from a state that its caller never heard of.
    if (step.snapshot && this.#dies()) throw new Killed();
    super.keep(step);
    if (step.snapshot && this.#dies()) throw new Killed();
  }

  override adopt(created: NewSession): void {
    const { id, ownLeafId: leafId } = created.session;
    // The device may die in here after the session was stored, so the stay is noted even on a
    // throw, provided that the stored id is the new one. The events array is kept itself, not
    // copied: `check` compares it by identity to tell whether the device is still in this stay.
    try {
      super.adopt(created);
    } finally {
      if (this.stored?.id === id) this.#stays.push({ leafId, device: this, events: this.events });
    }
  }
}

/** Requests get lost or come much later, and so do answers. */
function onBadLine<T extends object>(box: T, chance: Chance): T {
  const late: (() => unknown)[] = [];
  return new Proxy(box, {
    get(target, name) {
      const value: unknown = Reflect.get(target, name);
      if (typeof value !== 'function') return value;
      return (...given: unknown[]) => {
        // The queue is emptied first, so a late request gets one chance to arrive and is otherwise
        // lost for good. On a calm line `chance` is false, and whatever still waits is dropped.
        for (const old of late.splice(0)) if (chance(0.5)) old();
        // The method is called without its object, so the box's functions must not rely on `this`.
        const deliver = () => value(...given);
        // The draws are independent. A request that is queued and also goes through now may reach
        // the box twice; one that is queued and then fails arrives late or never. The throw after
        // delivery is a lost answer: the box has acted, but the caller cannot know.
        if (chance(0.03)) late.push(deliver);
        if (chance(0.03)) throw new Offline();
        const answer = deliver();
        if (chance(0.03)) throw new Offline();
        return answer;
      };
    },
  });
}

async function play(random: () => number): Promise<void> {
  let isCalm = true;
  // Calm short-circuits, so no random number is used up then.
  const chance: Chance = (probability) => !isCalm && random() < probability;
  const pick = <T>(from: readonly T[]): T | undefined => from[Math.floor(random() * from.length)];
  const box = onBadLine(createMlsBox(createNodeKey(new Uint8Array(32).fill(7)), { capacity: 6 }), chance);
  const world: World = { now: 1_767_225_600, box };
  const stays: Stay[] = [];
  const sent: Sent[] = [];
  const devices = Array.from({ length: 5 }, () => new MortalDevice(world, stays, () => chance(0.01)));
  const rounds = new Map<Device, AsyncGenerator<void>>();

  async function write(device: Device): Promise<void> {
    const before = device.stored;
    const group = before && decodeSnapshot(before.plaintext.slice()).group;
    if (!group) return;
    // Numbered by the texts noted so far, so no two entries of `sent` share a text, and `check`
    // can find each by its words.
    const text = `text ${sent.length}`;
    try {
      await device.say(text);
    } finally {
      const author = ownLeafOf(group.state)?.leafId ?? '';
      const change = group.pending?.change ?? null;
      // Saying may throw after the text was stored, for instance when the device dies just then. A
      // changed `stored` therefore decides whether the text counts, while members and pending
      // change come from the snapshot taken beforehand.
      if (device.stored !== before) sent.push({ text, author, to: othersIn(group.state), change });
    }
  }

  async function change(device: Device): Promise<void> {
    const outside: Device[] = [];
    for (const each of devices) {
      if (!each.stored || (await each.read(({ phase }) => phase.type === 'Removed'))) outside.push(each);
    }
    const guest = pick(outside);
    const luck = random();
    // With a guest at hand, 70% of the draws add them, 5% update, 15% switch someone's admin right
    // and 10% remove someone. Without a guest, the first 75% all update: 0.5 adds a guest if there
    // is one, and otherwise renews the device's own keys.
    if (guest && luck < 0.7) return device.add(guest);
    if (luck < 0.75) return device.update();
    const other = pick(await device.read(({ members }) => members.filter(({ own }) => !own)));
    if (!other) return;
    const { leafId } = other;
    if (luck >= 0.9) await device.step((session) => session.remove(world.now, leafId));
    else {
      await device.setAdmins((admins) =>
        admins.includes(leafId) ? admins.filter((each) => each !== leafId) : [...admins, leafId],
      );
    }
  }

  /** Rounds of several devices are under way at the same time, and people write and change the group meanwhile. */
  async function act(device: Device): Promise<void> {
    // A running round moves on by one step in 90% of the cases. A device without one starts a
    // round half the time; otherwise, if it is active, it writes (35% overall) or makes a change
    // (15%).
    const running = rounds.get(device);
    if (running && random() < 0.9) {
      if ((await running.next()).done) rounds.delete(device);
    } else if (!running && random() < 0.5) rounds.set(device, round(device, world));
    else if (await device.read(({ phase }) => phase.type === 'Active')) {
      await (random() < 0.7 ? write(device) : change(device));
    }
  }

  // Eve stays outside at first, so there is somebody to add from the start.
  const [ann, eve, ...others] = devices as [MortalDevice, MortalDevice, ...MortalDevice[]];
  await ann.create();
  await ann.add(...others);
  await settle([ann, ...others], world, 1);
  // Stays are listed in the order in which sessions were adopted, so the first three leaves become
  // admins.
  await ann.setAdmins(() => stays.slice(0, 3).map(({ leafId }) => leafId));

  isCalm = false;
  for (let count = 0; count < ACTIONS; count++) {
    const device = pick(devices) ?? eve;
    if (!device.stored) continue;
    world.now += 1;
    if (chance(0.01)) {
      // Between 0 and 19 whole days: a draw of 0.5 gives 10 days, or 864,000 seconds.
      world.now += Math.floor(random() * 20) * DAY;
      rounds.clear(); // none of them lasts that long
    }
    await act(device).catch((error: unknown) => {
      const isRefused = (error as { readonly kind?: string }).kind === 'engine';
      if (!isRefused && !(error instanceof Killed) && !(error instanceof Offline)) throw error;
      // A generator that has thrown cannot be resumed, so the device must be free to start a new
      // round.
      rounds.delete(device);
    });
  }
  isCalm = true;
  await finish(devices, world);
  await check(stays, sent);
}

/** Lets all rounds end on a good line, with room for all records. */
async function finish(devices: readonly Device[], world: World): Promise<void> {
  // The proxy intercepts only reads, so this assignment reaches the box itself.
  world.box.capacity = Number.POSITIVE_INFINITY;
  const inGroups = devices.filter(({ stored }) => stored);
  await settle(inGroups, world, 5);
  for (const device of inGroups) expect(await device.read(({ outbox }) => outbox)).toEqual([]);
}

async function check(stays: readonly Stay[], sent: readonly Sent[]): Promise<void> {
  const present = new Set<string>();
  const views = new Set<string>();
  for (const { device, events, leafId } of stays) {
    // The device has begun another stay since, and reading it now would tell nothing about this
    // one.
    if (device.events !== events) continue;
    const { phase, epoch, members, possibleSplit } = await device.read(({ phase, epoch, members, possibleSplit }) => ({
      phase,
      epoch,
      members,
      possibleSplit,
    }));
    if (phase.type !== 'Active') continue;
    expect(possibleSplit).toBeNull();
    present.add(leafId);
    // Sorted, so that members who list the same leaves in another order give the same string. One
    // single string then means one epoch and one membership for all.
    views.add(`${epoch} ${members.map((member) => member.leafId).sort()}`);
  }
  // This also fails if nobody is active at the end, when there would be no view at all.
  expect(views.size).toBe(1);
  for (const leafId of present) expect([...views][0]).toContain(leafId);

  for (const { leafId, events } of stays) {
    const heard = events.flatMap((event) =>
      event.type === 'Message' ? [{ text: fromUtf8(event.body), author: event.leafId }] : [],
    );
    expect(new Set(heard.map(({ text }) => text)).size).toBe(heard.length);
    for (const { text, author, to, change } of sent) {
      const found = heard.find((each) => each.text === text);
      if (!found) {
        // A text may be missing if its reader or author is no longer active in that stay, or if
        // the author did not yet count the reader as a member.
        const isMissing = present.has(leafId) && present.has(author) && to.includes(leafId);
        expect(isMissing, text).toBe(false);
        continue;
      }
      expect(found.author).toBe(author);
      // a newcomer who joins by a change that was under way gets it, too
      expect(to.includes(leafId) || change !== null, text).toBe(true);
      // Somebody whom the author was removing may have the text only if a commit of the author was
      // dropped. Any dropped commit in the author's stay counts, not just the one for this
      // removal.
      const wasToGo = change?.type === 'Remove' && change.leafId === leafId;
      if (wasToGo) expect(hasGivenUp(author, stays), text).toBe(true);
    }
  }
}

/** A removal: its author had lost the right to it. */
const hasGivenUp = (author: string, stays: readonly Stay[]): boolean =>
  stays.some(({ leafId, events }) => leafId === author && events.some(({ type }) => type === 'CommitDropped'));

test(`no member falls out, and each member reads each text once (seed ${SEED})`, async () => {
  const random = seededRandom(SEED);
  // The runs draw from the same generator one after another, so a failure in the second run shows
  // up again only if the first is played as well.
  for (let run = 0; run < RUNS; run++) await play(random);
});
