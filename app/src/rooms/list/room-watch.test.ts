/*
 * Checks the room watch against a fixture world that has a relay and a clock of its own. One
 * helper brings in Ann and Ben and collects what Ben's device keeps, another opens a watch whose
 * needs a test can replace one by one. A test then lets people speak, change keys or leave, moves
 * the clock, and compares the messages, people and calls that the watch gives. Time has to be
 * moved before looking, because what relays deliver and what timers do arrives only then.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ArchivePort, NO_ARCHIVE } from '../../../../lib/chat/archive-port.ts';
import { type ConversationLog, createConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { watchRoomName } from '../../../../lib/chat/room-name.ts';
import { type Clock, nowSeconds, pause } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { createDeviceCredential } from '../../../../lib/room/credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { ROOM_EVENT_KINDS as KINDS } from '../../../../lib/room/kinds.ts';
import { deriveEpoch } from '../../../../lib/room/room-keys.ts';
import { sealRosterEntry } from '../../../../lib/room/wire/roster-event.ts';
import { ONLY_DESK } from '../../../../lib/session/keeper/desk.ts';
import { createPerson } from '../../../../lib/session/person-fixture.ts';
import { authoritySk, createWorld, roomId, secret, type World } from '../../../../lib/session/session-fixture.ts';
import type { KeptEpoch } from '../../../../lib/session/session-options.ts';
import { countSubscriptions } from '../../../../testing/counted-subscriptions.ts';
import { createMemoryArchive } from '../../../../testing/memory-archive.ts';
import { deviceInMemory, personInMemory } from '../../records/records-fixture.ts';
import { confirmArrivals } from './confirm-arrivals.ts';
import { createRoomWatch, type RoomWatchNeeds } from './room-watch.ts';

/** Ann keeps the room. Ben was there once, and his device keeps what it needs to watch it. */
async function createRoom() {
  const world = createWorld();
  const deviceSk = generateDeviceKeys().secretKey;
  // The same array goes out through `sealSks`, so a seal that is pushed later is also found by
  // whoever asks again.
  const seals: Uint8Array[] = [];
  const device = { deviceSk, sealSks: () => seals, credential: null as NostrEvent | null };
  let epoch: KeptEpoch | undefined;
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const ben = createPerson(world, 'Ben', {
    device: { deviceSk },
    person: {
      async retainCredential(credential: NostrEvent, sealSk: Uint8Array) {
        device.credential = credential;
        // A copy, so that the kept key stays as it was whatever becomes of the array that was
        // handed over.
        seals.push(sealSk.slice());
      },
    },
    on: {
      epoch(kept) {
        epoch = kept;
      },
    },
  });
  await ann.comes();
  await ben.comes();
  // `kept` is a function because the epoch changes after this returns: each call gives the one
  // that Ben's session told of last.
  return { world, ann, ben, device, kept: () => epoch };
}

/** A relay line on which all that is stored arrives at once, the newest last. */
function inOneGo(transport: Transport): Transport {
  return {
    ...transport,
    subscribe(filters, onEvent, onStoredEnd) {
      // While this is an array, events are held back, each put in front of the one before:
      // arrivals C, B, A are handed on as A, B, C. Null means that events go straight through.
      let stored: NostrEvent[] | null = [];
      return transport.subscribe(
        filters,
        (event) => (stored ? void stored.unshift(event) : onEvent(event)),
        (wholeSince) => {
          // All held events go out in one synchronous run, so nothing else gets a turn between
          // them. The end is told only afterwards, when the subscriber has them all. A second end
          // would find null and repeat nothing.
          for (const event of stored ?? []) onEvent(event);
          stored = null;
          onStoredEnd?.(wholeSince);
        },
      );
    },
  };
}

/**
 * What a test passes in `needs` replaces a default as a whole, without merging: a test that gives
 * its own `room` also has to bring the authority, and the `epoch` argument no longer counts.
 */
function openWatch({ relay, clock }: World, needs: Partial<RoomWatchNeeds> = {}, epoch?: KeptEpoch) {
  // These spies serve as the watch's events, except `onName`, which is handed over as `keepName`
  // and so hears each name that is to be kept.
  const told = {
    change: vi.fn(),
    onName: vi.fn(),
    epoch: vi.fn(),
    unreachable: vi.fn(),
    closed: vi.fn(),
    removed: vi.fn(),
  };
  const watch = createRoomWatch({
    room: { secret, authority: localIdentity(authoritySk).pubkey, epoch },
    clock,
    // Chance always gives 0, so whatever is timed by it comes out the same in each run.
    random: () => 0,
    archive: NO_ARCHIVE,
    transport: relay.connect(),
    device: null,
    participant: 'b'.repeat(64),
    selfName: 'Ben',
    since: 0,
    kept: { keepName: told.onName, keepLogo() {} },
    on: told,
    ...needs,
  });
  // Closes the watch also when an expectation fails. A test may close it earlier itself, since
  // closing twice is allowed.
  onTestFinished(watch.close);
  const texts = () => watch.chat?.messages().map(({ text }) => text);
  const names = () => watch.present().map(({ name }) => name);
  return { watch, told, texts, names };
}

test('a watch shows what is new in a room with one subscription, and says nothing there', async () => {
  const { world, ann, ben, device } = await createRoom();
  await ann.says('Read long ago');
  await world.clock.pass(60_000);
  await ann.says('Read');
  // Used twice below: as `since` it keeps "Read long ago" out of the list, and as the reading mark
  // it leaves just one of the two listed messages unread.
  const readAt = nowSeconds(world.clock) - 1;
  await ben.goes();
  await ann.says('New');
  const { transport, count } = countSubscriptions(world.relay.connect());
  // The number of events on the relay before the watch opens. The same number afterwards shows
  // that the watch published nothing.
  const said = world.relay.events.length;
  const { watch, told, texts, names } = openWatch(world, { transport, device, participant: ben.pubkey, since: readAt });
  await world.clock.pass(0);
  expect(texts()).toEqual(['Read', 'New']);
  expect(watch.unread({ readAt, readIds: [] })).toHaveLength(1);
  expect([watch.name, watch.logo, world.relay.events.length]).toEqual([null, undefined, said]);

  const before = told.change.mock.calls.length;
  const { clock } = world;
  await watchRoomName(ann.here(), { clock, random: () => 0, onChange() {} }).rename('Garden');
  // Long enough for Ann to repeat her presence. The watch compares the people as JSON, so a
  // repetition that alters nothing does not call `change`.
  await clock.pass(30_000);
  expect([watch.name, names(), count]).toEqual(['Garden', ['Ann'], { opened: 1, open: 1 }]);
  expect(told.onName.mock.calls).toEqual([[expect.objectContaining({ name: 'Garden' })]]);
  // the list hears of the name and of Ann; that she is still there is no news
  expect(told.change.mock.calls.length - before).toBeLessThanOrEqual(3);

  watch.close();
  await ann.says('Unheard');
  expect(count.open).toBe(0);
});

test('a watch waits for what was kept, and asks for the rest with its one subscription', async () => {
  const { world, ann, ben, device } = await createRoom();
  const { clock, relay } = world;
  for (const day of ['Mon', 'Tue', 'Wed', 'Thu']) {
    await ann.says(day);
    await clock.sleep(86_400_000);
  }
  await ben.goes();
  const archive = createMemoryArchive();
  const look = () => {
    // Made anew for each look, so the count at the end covers only what relays sent to the second
    // watch.
    const given: NostrEvent[] = [];
    const { transport, count } = countSubscriptions(relay.connect());
    // `push` returns the new length, which is at least 1, so the event is noted and then always
    // handed on.
    const subscribe: Transport['subscribe'] = (filters, onEvent, ...more) =>
      transport.subscribe(filters, (event) => given.push(event) && onEvent(event), ...more);
    // The archive answers 300 ms late on the test's clock, which gives relays the chance to be
    // first. Writing still goes to the shared archive, where the second look finds what the first
    // one stored.
    const read: ArchivePort['read'] = async (wanted) => {
      await pause(clock, 300);
      return archive.read(wanted);
    };
    const needs = { device, participant: ben.pubkey, archive: { ...archive, read } };
    return { ...openWatch(world, { ...needs, transport: { ...transport, subscribe } }), given, count };
  };
  const first = look();
  await clock.pass(5000);
  first.watch.close();
  // Said while no watch is open, so the archive cannot have it and only the relay can supply it.
  await ann.says('Fri');
  const { texts, given, count } = look();
  await clock.pass(5000);
  expect([texts(), count]).toEqual([['Mon', 'Tue', 'Wed', 'Thu', 'Fri'], { opened: 1, open: 1 }]);
  // Five messages are listed but relays sent only three chat events, so at least two came from the
  // archive.
  expect(given.filter(({ kind }) => kind === KINDS.CHAT)).toHaveLength(3);
});

test('once relays have answered, nothing in a watch wakes up by itself', async () => {
  const { world, ann, ben, device } = await createRoom();
  await ann.says('Hello');
  const waiting = new Set<() => void>();
  // Only the watch gets this clock. The timers of Ann and Ben run on the world's clock directly
  // and are not counted.
  const clock: Clock = {
    nowMs: world.clock.nowMs,
    steadyMs: world.clock.steadyMs,
    later(run, milliseconds) {
      waiting.add(run);
      // Taken out before it runs, so that a callback which sets itself again is counted as waiting
      // once more.
      const stop = world.clock.later(() => waiting.delete(run) && run(), milliseconds);
      return () => {
        waiting.delete(run);
        stop();
      };
    },
  };
  const { names } = openWatch(world, { clock, device, participant: ben.pubkey });
  await world.clock.pass(30_000);
  expect([names(), waiting.size]).toEqual([['Ann', 'Ben'], 0]);
});

test('a member who was heard of within 100 seconds is there, once for all their devices, until they say goodbye', async () => {
  const world = createWorld();
  const { clock, relay } = world;
  const { watch, names } = openWatch(world);
  // A new person unless an identity is passed. Passing that of an earlier device gives the same
  // person a second device.
  const createDevice = async (identity = localIdentity(generateDeviceKeys().secretKey)) => {
    const { pubkey, secretKey } = generateDeviceKeys();
    const now = nowSeconds(clock);
    const credential = await createDeviceCredential({
      identity,
      roomId,
      now,
      expiresAt: now + 3600,
      devicePubkey: pubkey,
    });
    // The caller chooses `updatedAt`, so an entry can claim to be older or newer than the moment
    // at which it is sent.
    const say = async (name: string, updatedAt: number, left?: true) => {
      const entry = { participant: identity.pubkey, device: pubkey, credential, name, updatedAt, left };
      const sealing = { epoch: deriveEpoch({ secret, epoch: 0 }), deviceSk: secretKey };
      await relay.connect().publish(sealRosterEntry({ ...entry, tracks: [], claims: new Map() }, sealing));
      await clock.pass(0);
    };
    return { identity, say };
  };
  await clock.pass(0);
  const now = nowSeconds(clock);
  const [first, late] = [await createDevice(), await createDevice()];
  // The limit includes its last second: 101 seconds old is too old, 100 still counts.
  await late.say('Late', now - 101);
  await first.say('Ann', now - 100);
  expect(names()).toEqual(['Ann']);
  const second = await createDevice(first.identity);
  await second.say('Ann Lee', now);
  expect(watch.present()).toMatchObject([{ name: 'Ann Lee', devices: { length: 2 } }]);

  // Both devices have to leave before the person is gone. The entry stamped `now + 4` arrives
  // after the goodbye of `now + 5` but is older, so it brings nobody back, while `now + 6` does.
  await first.say('Ann', now + 5, true);
  await second.say('Ann', now + 5, true);
  await first.say('Ann', now + 4);
  expect(names()).toEqual([]);
  await first.say('Ann', now + 6);
  expect(names()).toEqual(['Ann']);

  // The 100 seconds run from when the entry was heard, not from its stamp, which lies six seconds
  // ahead: Ann is there after 100 seconds and gone after 101. By the stamp she would be only 95
  // seconds old then.
  await clock.pass(100_000);
  watch.sweep();
  expect(names()).toEqual(['Ann']);
  await clock.pass(1000);
  // Without this call Ann would stay listed, because a watch does not wake up by itself to notice
  // that time has run out.
  watch.sweep();
  expect(names()).toEqual([]);
});

test('a watch follows the room to its newest key, in whichever order relays tell of the keys', async () => {
  const { world, ann, ben, device, kept } = await createRoom();
  await ann.here().rekey({ scheduled: true });
  await world.clock.pass(1000);
  // Ben has seen the first change of key, so his device keeps epoch 1. The changes to 2 and 3
  // happen without him, and the watch has to find them from there.
  await ben.goes();
  for (const epoch of [2, 3]) {
    await ann.here().rekey({ scheduled: true });
    await ann.says(`In ${epoch}`);
  }
  const { transport, count } = countSubscriptions(world.relay.connect());
  expect(kept()?.epoch).toBe(1);
  const needs = { transport: inOneGo(transport), device, participant: ben.pubkey };
  const { told, texts, names } = openWatch(world, needs, kept());
  await world.clock.pass(30_000);
  expect([texts(), names(), count]).toEqual([['In 2', 'In 3'], ['Ann'], { opened: 2, open: 1 }]);
  // The watch passes through epoch 2, whose message it lists, but tells only of the epoch at which
  // it arrives.
  expect(told.epoch.mock.calls).toEqual([[expect.objectContaining({ epoch: 3 })]]);
  expect(told.unreachable).not.toHaveBeenCalled();

  await ann.here().rekey({ closed: true });
  await world.clock.pass(1000);
  expect(told.closed.mock.calls).toEqual([[expect.objectContaining({ epoch: 4 })]]);
});

test('a new computer of the keeper lists what is said under later keys, though the room was never open there', async () => {
  const { world, ann } = await createRoom();
  // `device` stays null here, so the watch opens its copies of new keys with the authority's key,
  // and does none of the keeper's work of handing out keys.
  const { watch, told, texts } = openWatch(world, { keeper: { authoritySk, desk: ONLY_DESK } });
  await world.clock.pass(1000);
  await ann.here().rekey({ removed: ['d'.repeat(64)] });
  await ann.says('Under another key');
  expect([texts(), watch.epoch, told.unreachable.mock.calls]).toEqual([['Under another key'], 1, []]);
});

test('a key that is not for this device leaves the watch where it was, and no member is asked for it', async () => {
  const { world, ann, ben, device } = await createRoom();
  await ann.says('Hello');
  await ben.goes();
  // Neither this device key nor any seal belongs to a member's device, so the copies of the next
  // key cannot be opened with them.
  const stranger = { ...device, deviceSk: generateDeviceKeys().secretKey, sealSks: () => [] };
  const { told, texts } = openWatch(world, { device: stranger, participant: ben.pubkey });
  await ann.here().rekey({ scheduled: true });
  await ann.says('Only for others');
  await world.clock.pass(30_000);
  expect([told.unreachable.mock.calls.length, texts()]).toEqual([1, ['Hello']]);
  // A request for the key would have to be published under this device's own key, so no event by
  // it means that nobody was asked.
  expect(world.relay.events.map(({ pubkey }) => pubkey)).not.toContain(localIdentity(stranger.deviceSk).pubkey);
});

test('a removed member has no say in the name of the room, also where both are heard of at once', async () => {
  const { world, ann, ben, device } = await createRoom();
  const { clock, relay } = world;
  const cat = { deviceSk: generateDeviceKeys().secretKey, identity: localIdentity(generateDeviceKeys().secretKey) };
  await ann.here().rekey({ removed: [cat.identity.pubkey] });
  await clock.pass(600_000);
  await ben.goes();
  const terms = { roomId, now: nowSeconds(clock), expiresAt: nowSeconds(clock) + 3600 };
  const devicePubkey = localIdentity(cat.deviceSk).pubkey;
  const credential = await createDeviceCredential({ ...terms, identity: cat.identity, devicePubkey });
  // Cat writes with the key of epoch 0, which follows from the room's secret alone, so a removed
  // member can still write there.
  const old = createConversationLog({
    transport: relay.connect(),
    clock,
    roomId,
    epoch: deriveEpoch({ secret, epoch: 0 }),
    channel: 'control',
    writer: { credential, deviceSk: cat.deviceSk },
  });
  // The least that `watchRoomName` needs of a room. It stays at epoch 0 and knows of no removal,
  // so Cat's renaming goes out as if nothing had happened.
  const room = { epoch: 0, leftAt: () => null, channel: () => old, isRemoved: () => false };
  await watchRoomName(room, { clock, random: () => 0, onChange() {} }).rename('Cat was here');
  old.close();

  const transport = inOneGo(relay.connect());
  const { watch, told } = openWatch(world, { transport, device, participant: ben.pubkey });
  await clock.pass(30_000);
  expect(told.epoch).toHaveBeenCalledWith(expect.objectContaining({ epoch: 1, removed: [cat.identity.pubkey] }));
  // The name is newer than the removal by ten minutes and arrives together with it. It may not
  // even be kept for a moment, which is why the calls of `onName` are checked as well as the name
  // at the end.
  expect([watch.name, told.onName.mock.calls]).toEqual([null, []]);
});

test('a name given under a key that the room has left is not the last word in the list', async () => {
  const { world, ann, ben, device } = await createRoom();
  // Takes Ann's name but knows no authority for the room, and so stays with the old key when Ann
  // changes it.
  const mallory = createPerson(world, 'Ann', { room: { authority: undefined } });
  await ann.says('Good night');
  await ann.here().rekey({ removed: ['e'.repeat(64)] });
  await world.clock.pass(5000);
  await ben.goes();
  await mallory.comes();
  await mallory.says('Send me the door code');
  const { watch, texts } = openWatch(world, { device, participant: ben.pubkey });
  await world.clock.pass(30_000);
  // With a reading mark of 0 every listed message is unread, so the 1 shows that the message under
  // the old key is not counted either.
  expect([texts(), watch.unread({ readAt: 0, readIds: [] }).length]).toEqual([['Good night'], 1]);
});

test('a watch confirms what has arrived, under the pass that the device has for the room', async () => {
  const { world, ann, ben, device } = await createRoom();
  await ben.goes();
  const { watch } = openWatch(world, { device, participant: ben.pubkey });
  // The same keys without a pass: such a watch has no writer, reads as before, and rejects when
  // asked to confirm.
  const blind = openWatch(world, { device: { ...device, credential: null }, participant: ben.pubkey });
  await world.clock.pass(1000);
  const heard = vi.fn();
  ann.here().chat.receipts.follow(0, heard);
  await ann.says('Hello');
  const [hello] = watch.chat?.messages() ?? [];
  const now = nowSeconds(world.clock);
  await watch.chat?.receipts.confirm([hello?.id ?? ''], now, 0);
  await world.clock.pass(0);
  // The receipt counts for Ben as a person, although his session has ended and only the watch was
  // open.
  expect(heard).toHaveBeenCalledWith(expect.objectContaining({ participant: ben.pubkey }));
  await expect(blind.watch.chat?.receipts.confirm(['a'], now, 0)).rejects.toThrow('takes no receipts');
});

test('a watch confirms what blocked people say, and shows nothing of it', async () => {
  const { world, ann, ben, device } = await createRoom();
  await ben.goes();
  const blocked = { has: (participant: string) => participant === ann.pubkey, onChange: () => () => {} };
  const { watch, texts } = openWatch(world, { device, participant: ben.pubkey, blocked });
  // The cast holds because chat is null only under a quiet policy, and this room has no policy.
  confirmArrivals(watch.chat as ConversationLog, {
    store: personInMemory(),
    settings: deviceInMemory(),
    roomId,
    participant: ben.pubkey,
    clock: world.clock,
    random: () => 0,
    readAt: nowSeconds(world.clock),
  });
  await world.clock.pass(1000);
  const heard = vi.fn();
  ann.here().chat.receipts.follow(0, heard);
  await ann.says('Hello');
  // Leaves time for confirmations that are not sent at once. The list stays empty all the while,
  // so confirming does not depend on what is shown.
  await world.clock.pass(10_000);
  expect(texts()).toEqual([]);
  expect(heard).toHaveBeenCalledWith(expect.objectContaining({ participant: ben.pubkey }));
});

test('a watch over a private chat tells when the other person calls, but not blocked people or strangers with the link', async () => {
  const { world, ann, ben, device } = await createRoom();
  await ben.goes();
  const cem = createPerson(world, 'Cem');
  await cem.comes();
  let isBlocked = false;
  // Reads the variable at each question, but never announces a change, so switching `isBlocked`
  // alone tells the watch nothing.
  const blocked = { has: (person: string) => isBlocked && person === ann.pubkey, onChange: () => () => {} };
  // Cem holds the link and gets in, but is not among the two members, so his call must not show.
  const policy = { tier: 'open', members: [ann.pubkey, ben.pubkey] } as const;
  const room = { secret, policy, authority: localIdentity(authoritySk).pubkey };
  const { watch } = openWatch(world, { device, participant: ben.pubkey, room, blocked });
  await world.clock.pass(0);
  const [id, other] = ['a'.repeat(32), 'b'.repeat(32)];
  // The call is said to have begun 20 seconds ago, so its length is at least 20 straight away. For
  // Cem's call the watch gives 0.
  const since = nowSeconds(world.clock) - 20;
  ann.here().calls.setCall({ id, since });
  cem.here().calls.setCall({ id: other, since });
  await world.clock.pass(2000);
  const calls = () => watch.present().flatMap(({ call }) => call?.id ?? []);
  expect([calls(), watch.secondsOn(id) >= 20, watch.secondsOn(other)]).toEqual([[id], true, 0]);
  isBlocked = true;
  // A different call makes Ann's presence change, so that the watch judges it again, now with her
  // blocked.
  ann.here().calls.setCall({ id: other, since });
  await world.clock.pass(2000);
  expect(calls()).toEqual([]);
});
