import { beforeEach, expect, test, vi } from 'vitest';
import { encodeControlMessage, parseControlMessage } from '../../../../lib/chat/control-message.ts';
import { toHex, utf8 } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createNodeGrant } from '../../../../lib/node-grants/sign-access.ts';
import {
  authority,
  authoritySk,
  createWorld,
  openSession,
  roomId,
  type SessionChanges,
  type World,
} from '../../../../lib/session/session-fixture.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createStorageNode } from '../../../../testing/storage-node.ts';
import type { Person } from '../../account/person.ts';
import { openRoom } from '../../open/open-room.ts';
import type { Page } from '../../open/page.ts';
import { createRoomContext, type RoomAccess } from '../../open/room-context.ts';
import { createRoomStage } from '../../open/room-stage.ts';
import { roomDeviceKey } from '../../records/device-records.ts';
import { createDeviceStore, createSharedStore } from '../../records/stores.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { RelayChoices } from '../../relays/relay-choices.ts';
import type { Status } from '../../shell/status-line.ts';
import { readControlMessages } from '../control/read-control.ts';
import { listsForLink } from './lists-for-link.ts';
import { followRoomFacts } from './room-facts.ts';
import { addKeptRelays } from './room-relays.ts';

const [X, Y, Z] = ['wss://x.example/', 'wss://y.example/', 'wss://z.example/'];
const NODE = 'https://node.example';

/** A room with its relay, and the only computer of its group. */
function createRoom() {
  const world = createWorld();
  const now = () => nowSeconds(world.clock);
  return { ...world, node: createStorageNode({ base: NODE, authority, roomId, now }) };
}

/** A device that has the room open, with what it keeps from visit to visit. */
async function enter(world: ReturnType<typeof createRoom>, changes: SessionChanges = {}, kept = createMemoryStore()) {
  const { clock, node } = world;
  const records = createSharedStore(kept);
  const choices = new RelayChoices(createDeviceStore(kept), [X], () => {});
  addKeptRelays(records, choices);
  const session = openSession(world, 'Ann', changes);
  await session.join();
  const stage = createRoomStage();
  const said: Status[] = [];
  const page = {
    clock,
    stage,
    random: () => 0,
    relays: { choices },
    window: { fetch: node.fetch, performance: { now: () => clock.steadyMs() } },
    dialogs: { confirmInRoom: vi.fn(async () => true) },
    showStatus: (status: Status) => void said.push(status),
  };
  const room = createRoomContext('link', 'Choir');
  room.load({ roomId, authority, relays: [X], policy: null } as unknown as RoomAccess);
  stage.show(room);
  const joined = { session, transport: {} as PoolView };
  room.enter(joined);
  const person = { ...createLife(), records } as unknown as Person;
  const renewLink = vi.fn();
  const open = openRoom(room, joined, person, page as unknown as Page);
  const facts = followRoomFacts(open, renewLink);
  readControlMessages(open, facts.readers);
  await clock.pass(100);
  return {
    ...facts,
    session,
    page,
    records,
    kept,
    renewLink,
    relays: () => choices.effective(`room:${roomId}`, [X]).map(({ url }) => url),
    said: () => said.map(({ text }) => text),
    leave: async () => void (await Promise.all([room.close(), session.leave()])),
  };
}

/** Whoever keeps the room, with their authority's key. */
async function keeperOf(world: World) {
  const session = openSession(world, 'Kim', { room: { authoritySk } });
  await session.join();
  const control = session.channel('control');
  return {
    session,
    async says(...operations: readonly Parameters<typeof encodeControlMessage>[0][]) {
      for (const operation of operations) await control.send(encodeControlMessage(operation));
      await world.clock.pass(1000);
    },
    heard: (op: string) => control.messages().filter(({ text }) => parseControlMessage(text)?.op === op).length,
  };
}

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

test('all members use the relays that the owner adds, also after a restart', async () => {
  const world = createRoom();
  const keeper = await keeperOf(world);
  const ann = await enter(world);
  const added = keeper.session.sign({ op: 'relays', relays: [Y], version: 5 });
  await keeper.says(added);
  expect(ann.relays()).toEqual([Y, X]);
  expect(ann.said()).toEqual([`This room now also uses ${Y}, as its owner asked.`]);

  const older = keeper.session.sign({ op: 'relays', relays: [Z], version: 4 });
  await keeper.says(older, { ...added, relays: [Z], version: 6 });
  expect(ann.relays()).toEqual([Y, X]);
  expect(ann.shareRelays).toBeNull();

  await ann.leave();
  const again = await enter(world, {}, ann.kept);
  expect(again.relays()).toEqual([Y, X]);
  expect(again.said()).toEqual([]);
});

test('the owner adds relays for all members, and newcomers find them in the link', async () => {
  const world = createRoom();
  const [owner, ann] = [await enter(world, { room: { authoritySk } }), await enter(world)];
  owner.page.dialogs.confirmInRoom.mockResolvedValueOnce(false);
  expect(await owner.shareRelays?.([Y])).toBe('');
  await world.clock.pass(1000);
  expect([ann.relays(), owner.renewLink.mock.calls.length]).toEqual([[X], 0]);

  await expect(owner.shareRelays?.(['ws://far.example'])).rejects.toThrow('room relays must be wss://');
  expect(await owner.shareRelays?.([Y, X, Y])).toMatch(/^Everyone in this room will add these relays/);
  await world.clock.pass(1000);
  expect([ann.relays(), owner.relays()]).toEqual([
    [X, Y],
    [X, Y],
  ]);
  expect(owner.renewLink).toHaveBeenCalledOnce();
  expect(listsForLink(owner.records, roomId, [X, Z]).relays).toEqual([X, Y, Z]);
});

test('one of the present members repeats what the owner has signed, once relays may have forgotten it', async () => {
  const world = createRoom();
  const keeper = await keeperOf(world);
  const lists = [
    keeper.session.sign({ op: 'relays', relays: [Y], version: 5 }),
    keeper.session.sign({ op: 'storage', nodes: [NODE], version: 5 }),
  ];
  await keeper.says(...lists);
  const ann = await enter(world);
  await world.clock.pass(60_000);
  await ann.leave();
  expect([keeper.heard('relays'), keeper.heard('storage')]).toEqual([1, 1]);

  await world.clock.sleep(21 * 86_400_000);
  await enter(world, {}, ann.kept);
  await world.clock.pass(120_000);
  expect([keeper.heard('relays'), keeper.heard('storage')]).toEqual([2, 2]);
});

test('a device asks to be let in to the group’s storage, and brings files there once it is', async () => {
  const world = createRoom();
  const { clock } = world;
  const keeper = await keeperOf(world);
  const ann = await enter(world);
  const { storage } = ann;
  const changed = vi.fn();
  storage?.onChange(changed);
  await keeper.says({ ...keeper.session.sign({ op: 'storage', nodes: [NODE], version: 5 }), nodes: [] });
  expect(storage?.nodes).toBeNull();
  await keeper.says(keeper.session.sign({ op: 'storage', nodes: [NODE], version: 5 }));
  expect(storage?.nodes).toEqual([NODE]);
  await clock.pass(60_000);
  expect(keeper.heard('storage-grant?')).toBe(1);

  const envelope = new Blob(['an envelope']);
  const hash = toHex(sha256(utf8('an envelope')));
  expect(await storage?.group.upload(envelope, hash)).toMatchObject({ status: 'held', reason: 'no-grant' });
  await clock.pass(1000);
  expect(keeper.heard('storage-grant?'), 'nobody is pestered').toBe(1);

  const now = nowSeconds(clock);
  const grant = {
    roomId,
    device: publicKeyOf(roomDeviceKey(ann.records, roomId, now)),
    server: 'node.example',
    bytes: 1000n,
    scopes: ['get', 'upload'] as const,
    grantId: 'cd'.repeat(16),
    createdAt: now,
    expiration: now + 86_400,
  };
  await keeper.says({ op: 'storage-grant', event: createNodeGrant(grant, new Uint8Array(32).fill(9)) });
  expect(await storage?.group.upload(envelope, hash)).toMatchObject({ reason: 'no-grant' });
  changed.mockClear();
  await keeper.says({ op: 'storage-grant', event: createNodeGrant(grant, authoritySk) });
  expect(changed).toHaveBeenCalledOnce();
  expect(await storage?.group.upload(envelope, hash)).toMatchObject({ status: 'stored', url: `${NODE}/${hash}` });

  // the keeper stays away, and the next visit begins with what this one has learned
  await ann.leave();
  const again = await enter(world, {}, ann.kept);
  expect(await (await again.storage?.group.get(hash))?.text()).toBe('an envelope');
  await clock.pass(60_000);
  expect(again.said()).toEqual([expect.stringMatching(/^The group’s keeper has not been online .* 2 January 2026 /)]);
});
