import { expect, test, vi } from 'vitest';
import { createBadLine } from '../../testing/bad-line.ts';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { nowSeconds } from '../flow/clock.ts';
import { type NostrEvent, tagValue } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { localIdentity } from '../room/credentials/local-identity.ts';
import { createMember } from '../room/epochs/epochs-fixture.ts';
import { decodeRekeyNotice } from '../room/epochs/rekey-reader.ts';
import { encodeRekeyEvent, generateEpochSecret } from '../room/epochs/rekey-writer.ts';
import { EpochUnreachableError } from '../room/errors.ts';
import { ROOM_EVENT_KINDS as KINDS } from '../room/kinds.ts';
import { deriveRoom } from '../room/room-keys.ts';
import { sealRosterEntry } from '../room/wire/roster-event.ts';
import { createPerson, type Person } from './person-fixture.ts';
import { authoritySk, createWorld, roomId, secret, type World } from './session-fixture.ts';

const MOVED = 'has closed or changed its key';
const firstKeys = { id: roomId, key: deriveRoom(secret).roomKey };
const somebody = 'ee'.repeat(32);
const isRekey = ({ kind }: NostrEvent) => kind === KINDS.ROOM_REKEY;
const rekeysIn = ({ relay }: World) => relay.events.filter(isRekey);

/** Ann keeps the room. The others only have its link. */
async function createRoom<const Names extends readonly string[]>(...names: Names) {
  const world = createWorld();
  const ann = createPerson(world, 'Ann', { room: { authoritySk }, on: { unknownAsking } });
  const others = names.map((name) => createPerson(world, name)) as { [Index in keyof Names]: Person };
  for (const person of [ann, ...others]) await person.comes();
  return { world, ann, others };
}
const unknownAsking = vi.fn();

test('a removed member can read no later message, whatever name they return under', async () => {
  const { world, ann, others } = await createRoom('Ben', 'Cat');
  const [ben, cat] = others;
  await cat.says('Hello');
  const prepared = ben.here().chat.prepare('Under the old key');
  await ann.here().rekey({ removed: [cat.pubkey], by: ann.pubkey });
  await world.clock.pass(1000);
  await ann.says('Only for Ben');
  await ben.says('Only for Ann');

  expect(cat.told.removed).toHaveBeenCalledWith({ reason: 'removed', epoch: 1, by: ann.pubkey });
  await expect(cat.says('Still here')).rejects.toThrow(MOVED);
  await expect(prepared.publish()).rejects.toThrow(MOVED);
  expect(cat.reads()).toEqual(['Cat: Hello']);
  for (const person of [ann, ben]) {
    expect(person.reads()).toEqual(['Cat: Hello', 'Ann: Only for Ben', 'Ben: Only for Ann']);
    expect(person.here().participants()).toHaveLength(2);
  }

  const eve = createPerson(world, 'Eve');
  await eve.comes();
  await world.clock.pass(30_000);
  expect(eve.told.waiting).toHaveBeenLastCalledWith(true, 'unknown');
  expect(unknownAsking).toHaveBeenCalledWith(expect.objectContaining({ participant: eve.pubkey }));
  expect(eve.reads()).toEqual(['Cat: Hello']);
  await expect(eve.says('Hello?')).rejects.toThrow(MOVED);
  ben.here().letIn(eve.pubkey);
  await world.clock.pass(10_000);
  await eve.says('Thank you');
  expect(ann.reads().at(-1)).toBe('Eve: Thank you');
});

test('a rekey that a relay kept without confirming it counts, and one that reached no relay gets a new date', async () => {
  const { world, ann, others } = await createRoom('Ben');
  const [ben] = others;
  const error = new Error('no relay answered in time');
  const tried: NostrEvent[] = [];
  world.relay.refuse = (event) => {
    if (isRekey(event)) tried.push(event);
    return isRekey(event) && tried.length === 1 ? { error } : null;
  };
  await expect(ann.here().rekey({ removed: [somebody] })).rejects.toThrow('no relay answered');
  await world.clock.pass(600_000);
  await ann.here().rekey({ removed: [somebody] });
  await world.clock.pass(1000);
  // some members may have the first one, and messages since then count
  const source = { roomId, authority: localIdentity(authoritySk).pubkey };
  const [first, second] = tried.map((event) => decodeRekeyNotice(event, source, { epoch: 0, key: firstKeys.key }));
  expect([ann.epoch, ben.epoch, tried.length, second?.commit]).toEqual([1, 1, 2, first?.commit]);
  expect(ben.here().leftAt(0)).toBe((first?.at ?? 0) + 600);

  world.relay.refuse = (event) => (isRekey(event) ? { error, kept: true } : null);
  await ann
    .here()
    .rekey({ scheduled: true })
    .catch(() => {});
  await world.clock.pass(1000);
  expect([ann.epoch, ben.epoch, rekeysIn(world).length]).toEqual([2, 2, 2]);
  await ben.says('Here');
  expect(ann.reads()).toEqual(['Ben: Here']);
});

test('a rekey that the relays have lost is followed from this device’s archive', async () => {
  const { world, ann } = await createRoom();
  const archive = createMemoryArchive();
  // the device was switched off before it could save the new key
  const ben = createPerson(world, 'Ben', { device: { archive }, on: { epoch() {} } });
  await ben.comes();
  await ann.here().rekey({ scheduled: true });
  await world.clock.pass(1000);
  await ben.goes();
  await ann.goes();
  world.relay.forget();

  await ben.comes();
  await ben.says('Nobody had to let me in again');
  await ann.comes();
  expect(ann.reads()).toEqual(['Ben: Nobody had to let me in again']);
});

test('a device that missed several keys gets them from any member, and can read what it missed', async () => {
  const { world, ann, others } = await createRoom('Ben', 'Cat');
  const [ben, cat] = others;
  await ben.says('Good night');
  await ben.goes();
  // the keeper has not seen Ben since, and knows him only by what he wrote
  await ann.goes();
  await ann.comes();
  for (const epoch of [1, 2, 3]) {
    await ann.here().rekey({ removed: [`${epoch}`.repeat(64)] });
    await ann.says(`In ${epoch}`);
  }
  await ann.goes();

  await ben.comes();
  await world.clock.pass(5000);
  expect([ben.epoch, cat.epoch]).toEqual([3, 3]);
  expect(ben.reads()).toEqual(['Ben: Good night', 'Ann: In 1', 'Ann: In 2', 'Ann: In 3']);
  // and not when he came back
  expect([0, 1, 2].map(ben.here().leftAt)).toEqual(rekeysIn(world).map(({ created_at }) => created_at));
  for (const told of [ben.told.gap, ben.told.waiting]) expect(told).not.toHaveBeenCalled();
  await ben.says('Thank you');
  expect(cat.reads().at(-1)).toBe('Ben: Thank you');

  // next time he needs no help, and can help others himself
  await Promise.all([ben.goes(), cat.goes()]);
  await ben.comes();
  await ben.says('Anybody?');
  expect(ben.reads()).toHaveLength(6);
});

test('rekeys that arrive in the wrong order need no help in the end', async () => {
  const world = createWorld();
  const late: (() => void)[] = [];
  let isLate = false;
  const transport = world.relay.connect();
  const subscribe: Transport['subscribe'] = (filters, onEvent, onStoredEnd) =>
    transport.subscribe(
      filters,
      (event) => (isLate && isRekey(event) ? void late.unshift(() => onEvent(event)) : onEvent(event)),
      onStoredEnd,
    );
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const ben = createPerson(world, 'Ben', { device: { transport: { ...transport, subscribe } } });
  await ann.comes();
  await ben.comes();
  isLate = true;
  for (const _ of [1, 2]) await ann.here().rekey({ scheduled: true });
  await ann.goes();
  const asked = () => world.relay.events.filter(({ kind }) => kind === KINDS.EPOCH_REQUEST).length;
  expect(asked()).toBe(0);
  for (const deliver of late) deliver();
  expect([ben.epoch, asked()]).toEqual([2, 1]);
  await world.clock.pass(60_000);
  expect(asked()).toBe(1);
  expect(ben.told.waiting).not.toHaveBeenCalled();
});

test('an event that waited for the connection is not sent under a key that has changed meanwhile', async () => {
  const { world, ann, others } = await createRoom('Cat');
  const [cat] = others;
  const line = createBadLine(world.relay.connect(), world.clock, () => 0.5);
  const ben = createPerson(world, 'Ben', { device: { transport: line } });
  await ben.comes();
  await ben.says('Hello');
  line.cut();
  const [meant, written] = [ben.here().chat.prepare('Cat must not read this'), ben.here().chat.prepare('Nor this')];
  await expect(meant.publish()).rejects.toThrow('no relay could be reached');
  await ann.here().rekey({ removed: [cat.pubkey] });
  await world.clock.pass(60_000);
  line.mend();
  const outcomes = Promise.allSettled([meant.publish(), written.publish()]);
  await world.clock.pass(5000);
  for (const outcome of await outcomes) expect(outcome).toMatchObject({ reason: { name: 'ConversationClosedError' } });
  expect(cat.reads()).toEqual(['Ben: Hello']);
  await ben.says('Only for Ann');
  expect(ann.reads()).toEqual(['Ben: Hello', 'Ben: Only for Ann']);
});

test('two rekeys by devices of the authority at the same moment do not divide the room, and a removal stays valid', async () => {
  const { world, ann, others } = await createRoom('Cat', 'Dan');
  const [cat, dan] = others;
  const ben = createPerson(world, 'Ben', { room: { authoritySk } });
  await ben.comes();
  const [first, second] = [ann.here(), ben.here()];
  // both orders, because either may count
  for (const both of [
    [() => first.rekey({ removed: [dan.pubkey] }), () => second.rekey({ scheduled: true })],
    [() => second.rekey({ scheduled: true }), () => first.rekey({ removed: [somebody] })],
  ]) {
    await Promise.all(both.map((move) => move()));
    await world.clock.pass(5000);
    expect(new Set([ann, ben, cat].map((person) => person.here().chat.stream)).size).toBe(1);
  }
  for (const person of [ann, ben, cat]) await person.says('Here');
  for (const person of [ann, ben, cat]) expect(person.reads()).toEqual(['Ann: Here', 'Ben: Here', 'Cat: Here']);
  expect(dan.reads()).toEqual([]);
  // a removal that lost to a rival is repeated once
  expect(rekeysIn(world).length).toBeLessThanOrEqual(6);
});

test('a closed room is over for everybody, also for members who return later', async () => {
  const { world, ann, others } = await createRoom('Ben', 'Cat');
  const [ben, cat] = others;
  await cat.goes();
  await ann.here().rekey({ removed: [somebody] });
  await ann.here().rekey({ closed: true, destruct: true });
  await world.clock.pass(1000);
  expect(ben.told.closed).toHaveBeenCalledWith(expect.objectContaining({ epoch: 2, destruct: true }));
  await expect(ann.here().rekey({ scheduled: true })).rejects.toThrow('unavailable or changing epoch');
  await expect(ben.says('Hello?')).rejects.toThrow(MOVED);
  await cat.comes();
  await world.clock.pass(5000);
  expect(cat.told.closed).toHaveBeenCalledOnce();
});

test('a member can be removed from a room with many people', async () => {
  const { world, ann } = await createRoom();
  const now = nowSeconds(world.clock);
  const people = await Promise.all(Array.from({ length: 140 }, () => createMember(now)));
  for (const { participant, device, credential } of people) {
    const entry = { participant, device: device.pubkey, credential, updatedAt: now, tracks: [], claims: new Map() };
    const options = { epoch: firstKeys, deviceSk: device.secretKey };
    await world.relay.connect().publish(sealRosterEntry(entry, options));
  }
  await world.clock.pass(1000);
  expect(ann.here().participants()).toHaveLength(141);
  const removed = [people[7]?.participant ?? ''];
  await ann.here().rekey({ removed });
  const [rekey] = rekeysIn(world) as [NostrEvent];
  const authority = localIdentity(authoritySk).pubkey;
  expect(decodeRekeyNotice(rekey, { roomId, authority }, { epoch: 0, key: firstKeys.key })?.removed).toEqual(removed);
  expect(ann.epoch).toBe(1);
});

test('where keys are handed out by hand, a device that missed one asks for nothing, and would get no answer', async () => {
  const world = createWorld();
  const ann = createPerson(world, 'Ann', { room: { authoritySk, keysByHand: true } });
  const [ben, cat] = [createPerson(world, 'Ben', { room: { keysByHand: true } }), createPerson(world, 'Cat')];
  for (const person of [ann, ben, cat]) await person.comes();
  for (const person of [ben, cat]) await person.goes();
  await ann.here().rekey({ removed: [somebody] });
  await ann.says('Only for me');
  await ben.comes();
  await world.clock.pass(30_000);
  expect(ben.told.waiting).toHaveBeenLastCalledWith(true, 'unanswered');
  expect(world.relay.events.filter(({ kind }) => kind === KINDS.EPOCH_REQUEST)).toEqual([]);
  await cat.comes();
  await world.clock.pass(60_000);
  for (const person of [ben, cat]) expect(person.reads()).toEqual([]);
});

test('where keys are handed out by hand, no member has to ask again because a relay shows two changes in the wrong order', async () => {
  const world = createWorld();
  const { clock, relay } = world;
  const line = relay.connect();
  const subscribe: Transport['subscribe'] = (filters, onEvent, ...rest) => {
    const isLate = (event: NostrEvent) => isRekey(event) && tagValue(event, 'epoch') === '1';
    const hear: typeof onEvent = (...heard) => {
      if (isLate(heard[0])) clock.later(() => onEvent(...heard), 3000);
      else onEvent(...heard);
    };
    return line.subscribe(filters, hear, ...rest);
  };
  const ann = createPerson(world, 'Ann', { room: { authoritySk, keysByHand: true } });
  const ben = createPerson(world, 'Ben', {
    room: { keysByHand: true },
    device: { transport: { ...line, subscribe } },
  });
  for (const person of [ann, ben]) await person.comes();
  for (const removed of [somebody, 'cc'.repeat(32)]) await ann.here().rekey({ removed: [removed] });
  await clock.pass(60_000);
  expect(ben.epoch).toBe(2);
  expect(ben.told.waiting).not.toHaveBeenCalled();
});

test('a device that has to be confirmed first sends nothing before that, and learns why it was refused', async () => {
  const world = createWorld();
  const join = async (person: Person) => {
    const outcome = person.comes().catch((error: unknown) => error);
    await world.clock.pass(21_000);
    return outcome;
  };
  const ben = createPerson(world, 'Ben', { room: { requireFreshEpoch: true } });
  expect(await join(ben)).toBeInstanceOf(EpochUnreachableError);
  expect(world.relay.events.map(({ kind }) => kind)).toEqual(Array(3).fill(KINDS.EPOCH_REQUEST));

  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  await ann.comes();
  await ann.here().rekey({ scheduled: true });
  await join(ben);
  await ben.says('Confirmed');
  expect(ann.reads()).toEqual(['Ben: Confirmed']);

  await ann.here().rekey({ removed: [somebody] });
  const eve = createPerson(world, 'Eve', { room: { requireFreshEpoch: true } });
  expect(await join(eve)).toMatchObject({ name: 'EpochUnreachableError', unknown: true });
});

test('a person who leaves during the authority’s confirmation does not enter after all', async () => {
  const { world, ann } = await createRoom();
  await ann.here().rekey({ scheduled: true });
  const ben = createPerson(world, 'Ben', {
    room: { requireFreshEpoch: true },
    on: { epoch: () => void ben.here().leave() },
  });
  const outcome = ben.comes().catch((error: unknown) => error);
  await world.clock.pass(21_000);
  expect(await outcome).toMatchObject({ message: 'room admission cancelled' });
});

test('a session that has left cannot rekey the room, because it no longer has its key', async () => {
  const { world, ann } = await createRoom();
  const session = ann.here();
  await ann.goes();
  await expect(session.rekey({ scheduled: true })).rejects.toThrow('room authority is unavailable');
  expect(rekeysIn(world)).toEqual([]);
});

test('a member who admits a guest cannot lock them out with a key number that the room has not reached', async () => {
  const world = createWorld();
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const ben = createPerson(world, 'Ben', { room: { expectedEpoch: 9999 } });
  await ben.comes();
  await world.clock.pass(30_000);
  expect(ben.told.waiting).toHaveBeenLastCalledWith(true, 'unanswered');
  await ann.comes();
  await world.clock.pass(30_000);
  await ben.says('Hello');
  expect(ann.reads()).toEqual(['Ben: Hello']);
});

test('a new device of the keeper follows all changes of the room’s key, though no member is there', async () => {
  const { world, ann, others } = await createRoom('Ben');
  const [ben] = others;
  for (const removed of [ben.pubkey, somebody]) await ann.here().rekey({ removed: [removed] });
  await ann.says('The two are out');
  await ann.goes();
  const laptop = createPerson(world, 'Ann', { room: { authoritySk } });
  await laptop.comes();
  expect(laptop.reads()).toEqual(['Ann: The two are out']);
});

test('a new device of the keeper knows that it lacks a key of which earlier versions have made no copy for it', async () => {
  const world = createWorld();
  const change = encodeRekeyEvent({
    roomId,
    authoritySk,
    current: { epoch: 0, key: firstKeys.key },
    next: { epoch: 1, secret: generateEpochSecret() },
    recipients: [],
    removed: [somebody],
    now: nowSeconds(world.clock),
  });
  await world.relay.connect().publish(change);
  const laptop = createPerson(world, 'Ann', { room: { authoritySk } });
  await laptop.comes();
  expect([laptop.here().epoch, laptop.here().isBehind]).toEqual([0, true]);
});
