import { expect, test, vi } from 'vitest';
import { sealChatMessage } from '../../../lib/chat/envelope.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import {
  DAY,
  descriptorOf,
  grantFor,
  key,
  pubkey,
  ROOM,
  ROOM_SECRET,
  readGrant,
  T,
} from '../../../lib/home-node/home-node-fixture.ts';
import { shortNodeRoomLink } from '../../../lib/home-node/link.ts';
import { createNodeRevocation } from '../../../lib/node-grants/sign-access.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { createDeviceCredential } from '../../../lib/room/credentials/device-credential.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { deriveRoom } from '../../../lib/room/room-keys.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createEndingProgram } from '../../../testing/ending-program.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { privateChatPolicy } from '../invitations/chat-invitation.ts';
import { createOnNode } from '../joining/create/on-node.ts';
import { keysToEndRoom } from '../joining/link/link-rights.ts';
import { nodeOperations } from '../records/node-pairing.ts';
import { listRoomRecords } from '../records/saved-room.ts';
import { rememberRoom } from '../records/saved-rooms.ts';
import { endRoomForEveryone } from '../room/endings/end-room.tsx';
import { ENDED_BEFORE } from '../room/endings/end-texts.ts';
import type { RoomForgetting } from '../rooms/forgetting/forget-room.ts';
import { followSelfDestructs } from '../rooms/self-destructs/self-destructs.ts';
import { keepNodeRoom } from './keep-node-room.ts';
import { createNodeLedger } from './ledger.ts';
import { secondComputer, signsInElsewhere, worldWithNode } from './people-on-node-fixture.ts';

const [ANN, BEN] = [2, 3];

/** Ben was let into a room of Ann's, and both are there. */
async function twoInRoom() {
  const world = await worldWithNode();
  const [ann, ben] = [await world.computer(ANN), await world.computer(BEN)];
  const link = await ann.makesRoom('Choir');
  await ben.asks(link);
  await ann.answers('letIn');
  await world.passUntil(expect.poll(() => [ann.phase(), ben.phase()]).toEqual([{ at: 'joined' }, { at: 'joined' }]));
  return { ...world, ann, ben, link };
}

const failedWith = (problem: string) => expect.objectContaining({ at: 'failed', problem });

test('a guest is let into a room on a node, and both sides write', async () => {
  const { ann, ben, publicRelay } = await twoInRoom();
  await ann.says('Welcome');
  await ben.says('Hello');
  expect([ann.texts(), ben.texts()]).toEqual([
    ['Welcome', 'Hello'],
    ['Welcome', 'Hello'],
  ]);
  expect(publicRelay.dials).toBe(0);
});

test('a guest who is declined hears it, and one who gets no answer learns why', async () => {
  expectWarning('Nobody has answered');
  expectWarning('This room could not be joined');
  const world = await worldWithNode();
  const [ann, ben, cem] = [await world.computer(ANN), await world.computer(BEN), await world.computer(4)];
  const link = await ann.makesRoom('Choir');
  await ben.asks(link);
  await ann.answers('decline');
  expect(ben.phase()).toEqual(failedWith('This room could not be joined.'));
  await ann.turnsOff();
  await cem.asks(link);
  await world.clock.pass(600_000);
  expect(cem.phase()).toMatchObject({ at: 'failed', problem: expect.stringContaining('Nobody has answered.') });
});

test('a guest who knocks at a room that its keeper has closed is let in once the keeper opens it', async () => {
  const { computer, passUntil } = await worldWithNode();
  const [ann, ben, cem] = [await computer(ANN), await computer(BEN), await computer(4)];
  const link = await ann.makesRoom('Choir');
  await ann.looksAway();
  await ben.asks(link);
  await cem.asks(link);
  // one notice for both
  await passUntil(expect.poll(() => ann.waiting).toEqual(['Somebody']));
  await ann.comesBack();
  await passUntil(expect.poll(() => ann.knocks.cards).toHaveLength(2));
  expect(ann.waiting).toEqual([]);
  await ann.answers('letIn');
  await passUntil(expect.poll(() => [ben, cem].filter((each) => each.phase()?.at === 'joined')).toHaveLength(1));
});

test('a guest who knocks can be let in for as long as they wait', async () => {
  const { clock, passUntil, computer } = await worldWithNode();
  const [ann, ben] = [await computer(ANN), await computer(BEN)];
  await ben.asks(await ann.makesRoom('Choir'));
  await clock.pass(400_000);
  await ann.answers('letIn');
  await passUntil(expect.poll(ben.phase).toEqual({ at: 'joined' }));
});

/** They have a private chat there, in which nobody else may be. */
async function twoInChat() {
  const world = await worldWithNode();
  const [ann, ben] = [await world.computer(ANN), await world.computer(BEN)];
  const { person, page, records } = ann;
  const owner = () => person.account.current?.signer ?? null;
  const needs = { records, requests: page.nodes.requests, owner, base: page.linkBase, isListed: () => false };
  const chat = { name: 'Ben', lifetime: null, policy: privateChatPolicy(ann.pubkey, ben.pubkey) };
  const making = createOnNode(needs, chat, new AbortController().signal, () => {});
  await world.passUntil(making);
  const { link } = await making;
  await ann.comesBy(link);
  await ben.asks(link);
  return { ...world, ann, ben, link };
}

test('two people have a chat on a node, and the invited one comes in without being let in', async () => {
  const { ann, ben, link, computer } = await twoInChat();
  expect([ann.phase(), ben.phase(), ann.knocks.cards]).toEqual([{ at: 'joined' }, { at: 'joined' }, []]);
  await ben.says('Only us');
  expect(ann.texts()).toEqual(['Only us']);
  const cem = await computer(4);
  await cem.asks(link);
  expect(cem.phase()).not.toEqual({ at: 'joined' });
});

test('a person who wants a chat destroyed that had already ended is told so, and both people keep it', async () => {
  const { clock, mood, passUntil, ann, ben } = await twoInChat();
  const room = ann.room();
  const end = (destruct: boolean) => passUntil(endRoomForEveryone(room, keysToEndRoom(room), destruct));
  mood.answer = (path, deed) => {
    if (path === '/node/v1/close') deed();
    throw new Error('The line is cut');
  };
  await expect(end(false)).rejects.toThrow('cannot be reached');
  delete mood.answer;
  await end(true);
  await clock.pass(10_000);
  expect(ann.said.at(-1)).toBe(ENDED_BEFORE);
  for (const { records } of [ann, ben]) expect(listRoomRecords(records)[0]).not.toHaveProperty('destruct');
});

test('a member comes back while the keeper looks at something else, and waits while their program does not run', async () => {
  const { clock, ann, ben } = await twoInRoom();
  await ben.turnsOff();
  await ann.says('The door code is 4711');
  await ann.looksAway();
  await ben.comesBack();
  expect(ben.texts()).toEqual(['The door code is 4711']);

  await ben.turnsOff();
  await ann.turnsOff();
  await ben.comesBack();
  await clock.pass(30_000);
  expect(ben.phase()).toEqual({ at: 'joining', note: expect.stringContaining('Waiting for whoever keeps this room') });
  await ann.looksAway();
  await clock.pass(30_000);
  expect(ben.phase()).toEqual({ at: 'joined' });
});

test('a removed member is out of the room and of the node', async () => {
  const { node, ann, ben } = await twoInRoom();
  await ann.removes(ben.pubkey);
  expect(ben.stage.shown).toBeNull();
  expect(ben.said).toContainEqual(expect.stringContaining('You were removed from this room'));
  const [room] = [...node.rooms.values()].slice(-1);
  expect([...(room?.grants.values() ?? [])].map(({ status }) => status).sort()).toEqual(['active', 'revoked']);
});

test('a new room is new, also while one that came with the account waits for its node', async () => {
  const second = await signsInElsewhere(await twoInRoom());
  await second.makesRoom('Surprise for Ben');
  expect(listRoomRecords(second.records).map(({ name }) => name)).toEqual(['Surprise for Ben', undefined]);
});

test('a room that was begun while the node was away decides nothing about the next one', async () => {
  const { clock, mood, computer } = await worldWithNode();
  const ann = await computer(ANN);
  mood.answer = () => {
    throw new Error('The line is cut');
  };
  await expect(ann.makesRoom('Garden', 3600)).rejects.toThrow();
  delete mood.answer;
  await clock.sleep(DAY * 1000);
  await ann.makesRoom('Choir', DAY);
  const endsAt = expect.closeTo(T + 2 * DAY, -3);
  expect(listRoomRecords(ann.records)).toEqual([expect.objectContaining({ name: 'Choir', endsAt })]);
});

test('a room that was begun on a node is its maker’s when they make it again, wherever the program had ended', async () => {
  const errors = vi.spyOn(console, 'error').mockReturnValue();
  for (let writes = 0, isListed = false; !isListed; writes++) {
    const world = await worldWithNode();
    const device = createMemoryStore();
    const program = createEndingProgram(device);
    const before = await world.computer(ANN, program.storage);
    program.endsAfter(writes);
    await before.makesRoom('Choir').catch(() => {});

    const after = await world.computer(ANN, device);
    isListed = listRoomRecords(after.records).length > 0;
    if (!isListed) await after.makesRoom('Choir');
    else await after.comesBack();
    await after.settles();
    expect(after.phase(), `after ${writes} writes`).toEqual({ at: 'joined' });
    expect(after.room().session.keepsRoom).toBe(true);
  }
  errors.mockRestore();
});

test('a room ends by no link that another key than its own has signed', async () => {
  expectWarning('room link failed');
  const { clock, computer } = await worldWithNode();
  const ben = await computer(BEN);
  const base = 'https://rooms.example/j/';
  rememberRoom(ben.records, {
    roomId: ROOM,
    link: encodeRoomLink(base, { secret: ROOM_SECRET, relays: [], iceUrls: [] }),
    openedAt: T,
  });
  const { event } = descriptorOf({ endsAt: T + 60 });
  const link = shortNodeRoomLink(base, event, T);
  await clock.pass(120_000);
  await ben.comesBy(link);
  expect(ben.phase()).toEqual(failedWith(expect.stringContaining('ended')));
  const [room] = listRoomRecords(ben.records);
  expect([room?.endedAt, room?.destruct]).toEqual([undefined, undefined]);
});

test('a room whose members are fixed never moves to a node that others may enter', async () => {
  expectWarning('room link failed');
  const { clock, computer } = await worldWithNode();
  const ben = await computer(BEN);
  const base = 'https://rooms.example/j/';
  const policy = { ...privateChatPolicy(ben.pubkey, pubkey(4)), quiet: true } as const;
  const quiet = encodeRoomLink(base, { secret: ROOM_SECRET, policy, relays: [], iceUrls: [] });
  rememberRoom(ben.records, { roomId: ROOM, link: quiet, openedAt: T });
  await ben.comesBy(shortNodeRoomLink(base, descriptorOf().event, nowSeconds(clock)));
  expect(ben.phase()).toEqual(failedWith(expect.stringContaining('says otherwise who may be in a room')));
});

test('a date that leaps ahead ends no room for good', async () => {
  const { clock, computer } = await worldWithNode();
  const ann = await computer(ANN);
  await ann.makesRoom('Choir', DAY);
  const [{ roomId, endsAt: at } = {}] = listRoomRecords(ann.records);
  await ann.looksAway();
  clock.setBack(-365 * DAY * 1000);
  await clock.pass(120_000);
  expect(ann.ended).toEqual([{ roomId, how: 'time', at, destruct: true }]);
});

test('the owner’s second computer lets members in, removes people whom the first has let in, and outlives it', async () => {
  const world = await twoInRoom();
  const { clock, node, ann, ben } = world;
  const second = await secondComputer(world);
  await second.comesBack();
  expect(second.phase()).toEqual({ at: 'joined' });
  await ann.turnsOff();
  await second.removes(ben.pubkey);
  const grants = [...([...node.rooms.values()].at(-1)?.grants.values() ?? [])];
  expect(grants.filter(({ status }) => status === 'revoked')).toHaveLength(1);
  expect(ben.stage.shown).toBeNull();
  await clock.pass(60_000);
});

test('after 40 days a new computer of the keeper lets a member in without a question', async () => {
  const world = await twoInRoom();
  const { clock, ann, ben } = world;
  await ann.says('Hello');
  await ben.turnsOff();
  await ann.turnsOff();
  for (let day = 0; day < 40; day++) await clock.sleep(DAY * 1000);
  const second = await secondComputer(world);
  await second.looksAway();
  await ben.comesBack();
  await ben.asks(ben.stage.shown?.link ?? '');
  await clock.pass(10_000);
  expect(second.knocks.cards).toEqual([]);
  expect(ben.phase()).toEqual({ at: 'joined' });
});

test('a message that a member sends for a guest does not make the guest a member', async () => {
  const { clock, ann, ben: mallory, computer, link } = await twoInRoom();
  const eve = await computer(4);
  const { session, transport, access } = mallory.room();
  const { roomId } = session;
  if (!access) throw new Error('Mallory is in no room.');
  const sentAt = nowSeconds(clock);
  const terms = { identity: localIdentity(key(4)), devicePubkey: pubkey(6), roomId, now: sentAt };
  const credential = await createDeviceCredential({ ...terms, expiresAt: sentAt + DAY });
  const who = { participant: eve.pubkey, device: pubkey(6), credential };
  const said = sealChatMessage(
    { ...who, id: 'ab'.repeat(16), text: 'Eve was here', sentAt },
    { stream: { id: roomId, key: deriveRoom(access.secret).roomKey }, deviceSk: key(6), expiresAt: sentAt + DAY },
  );
  await Promise.all([transport.publish(said), clock.pass(60_000)]);
  expect(ann.texts()).toEqual(['Eve was here']);
  await eve.asks(link);
  expect(ann.knocks.cards).toHaveLength(1);
  expect(eve.phase()).not.toEqual({ at: 'joined' });
});

test.each<[string, (device: string, roomId: string) => Response]>([
  ['refuses', () => new Response('', { status: 404 })],
  ['stalls', () => new Response(new ReadableStream(), { headers: { 'Content-Type': 'application/json' } })],
  [
    'says itself who is out',
    (device, roomId) => {
      const event = createNodeRevocation(readGrant(grantFor(device, { roomId }, 8)), key(8), T + 1);
      return Response.json({ state: 'removed', event });
    },
  ],
])('a node that %s for a while ends nothing', async (_what, answer) => {
  expectWarning('A home node does not say that this device may be in a room');
  const { clock, mood, ann, ben } = await twoInRoom();
  const { device, roomId } = ben.room().session;
  mood.answer = () => answer(device, roomId);
  await clock.pass(10_000);
  expect(ben.said.at(-1)).toBe('Reconnecting to your Quendle node. Your room stays here.');
  // the outbox keeps it, and sends it as soon as the room is connected again
  await expect(ben.room().session.chat.send('Written meanwhile')).rejects.toMatchObject({ wasPaused: true });
  await clock.pass(20_000);
  delete mood.answer;
  await clock.pass(90_000);
  expect(ben.said.at(-1)).toBe('Connection to your Quendle node restored.');
  await ann.says('Still here');
  expect([ben.phase(), ben.texts()]).toEqual([{ at: 'joined' }, ['Still here']]);
});

test('a node that comes back without its disk hears again who may be there', async () => {
  expectWarning('A home node does not say that this device may be in a room');
  const { clock, relay, ann, ben, forgetsRooms } = await twoInRoom();
  forgetsRooms();
  relay.cut();
  await clock.pass(60_000);
  expect(ben.said.at(-1)).toBe('Reconnecting to your Quendle node. Your room stays here.');
  await clock.sleep(DAY * 1000);
  await clock.pass(180_000);
  await ben.says('Here again');
  expect(ann.texts()).toEqual(['Here again']);
});

test.each([
  ['the answer is lost', true, 0],
  ['the request never arrives', false, 1],
])('a room ends once for all members, or goes on: %s', async (_what, arrives, left) => {
  const { clock, mood, passUntil, ann, ben } = await twoInRoom();
  mood.answer = (path, deed) => {
    if (path !== '/node/v1/close') return deed();
    if (arrives) deed();
    throw new Error('The line is cut');
  };
  const room = ann.room();
  const ending = endRoomForEveryone(room, keysToEndRoom(room), true).then(
    () => 'ended',
    () => 'failed',
  );
  await passUntil(ending);
  await clock.pass(10_000);
  expect([await ending, ann.stage.shown, ben.stage.shown].filter((each) => each && each !== 'ended')).toHaveLength(
    left * 3,
  );
  expect(nodeOperations(ann.records, ann.pubkey)).toHaveLength(1 - left);
});

test('a room whose end never reached its node still lets members in while its keeper looks at something else', async () => {
  const { mood, passUntil, computer, ann, link } = await twoInRoom();
  const room = ann.room();
  mood.answer = (path, deed) => {
    if (path !== '/node/v1/close') return deed();
    throw new Error('The line is cut');
  };
  await expect(passUntil(endRoomForEveryone(room, keysToEndRoom(room), true))).rejects.toThrow('cannot be reached');
  await ann.looksAway();
  const phone = await computer(BEN);
  await phone.asks(link);
  await passUntil(expect.poll(phone.phase).toEqual({ at: 'joined' }));
});

test('a keeper who could not end a room can still have it destroy itself', async () => {
  const { clock, mood, passUntil, ann, ben } = await twoInRoom();
  const room = ann.room();
  const end = (destruct: boolean) => endRoomForEveryone(room, keysToEndRoom(room), destruct);
  mood.answer = () => {
    throw new Error('The line is cut');
  };
  await expect(passUntil(end(false))).rejects.toThrow('cannot be reached');
  delete mood.answer;
  await passUntil(end(true));
  await clock.pass(10_000);
  expect(listRoomRecords(ben.records)).toMatchObject([{ destruct: true }]);
});

test('a member who tidies up leaves nothing of theirs on the node, whether or not they are still in the room', async () => {
  const { clock, relay, passUntil, ann, ben } = await twoInRoom();
  await ann.says('Welcome');
  await ben.says('Hello');
  const { roomId } = ben.room().session;
  const [anns, bens] = [ann, ben].map((each) => each.room().session.device) as [string, string];
  const written = (device: string) => relay.find([{ authors: [device] }]).filter(({ kind }) => kind !== 5).length;
  const tidiesUp = async (person: typeof ann) => {
    Object.assign(person.page, { lockIfFree: async () => null });
    Object.assign(person.page.window, { performance: { now: clock.steadyMs } });
    const { tidyUpPlan } = followSelfDestructs(person.person, person.page, {
      forgetting: () => ({ forgetRoomData: async () => {} }) as unknown as RoomForgetting,
      rooms: { bury() {} },
      ownRoutes: { holder: () => null, release: async () => {} },
      changed() {},
    });
    const running = tidyUpPlan(roomId)?.run();
    await passUntil(Promise.resolve(running));
    return running;
  };
  expect(await tidiesUp(ben)).toMatchObject({ remaining: [] });
  expect([written(bens), written(anns) > 0]).toEqual([0, true]);
  await ann.turnsOff();
  expect(await tidiesUp(ann)).toMatchObject({ remaining: [] });
  expect(written(anns)).toBe(0);
  await clock.pass(1000);
});

test('who was let in by a computer whose clock is ahead is put out with all others', async () => {
  const { clock, node, passUntil, ann } = await twoInRoom();
  const room = ann.room();
  const keys = keysToEndRoom(room);
  const { node: descriptor, needs } = room.home?.room ?? {};
  if (!keys || !descriptor || !needs) throw new Error('Ann keeps no room.');
  const kept = parseJson((await needs.ledgers.get(descriptor.room)) ?? '');
  const ledger = createNodeLedger(descriptor, keys.authoritySk, kept);
  const { createdAt } = ledger.admit(pubkey(4), pubkey(5), nowSeconds(clock) + 20);
  await needs.ledgers.write(new Map([[descriptor.room, JSON.stringify(ledger.snapshot(nowSeconds(clock)))]]));
  await passUntil(endRoomForEveryone(room, keys, true));
  expect([...node.rooms.values()].at(-1)?.reset).toMatchObject({ createdAt });
});

test('the keeper’s device checks each false grant only once', async () => {
  const { clock, ann } = await twoInRoom();
  const { home, session, transport, access } = ann.room();
  const { authoritySk } = keysToEndRoom(ann.room()) ?? {};
  if (!home || !access || !authoritySk) throw new Error('Ann keeps no room.');
  const { secret } = access;
  const door = { ask: async () => false, settled() {} };
  const who = { room: session, isBlocked: () => false, door };
  const keeper = keepNodeRoom({ home: home.room, pool: transport, authoritySk, secret, ...who });
  let looks = 0;
  const event = grantFor(session.device, {}, 8);
  const falseGrant = {
    ...event,
    get sig() {
      looks += 1;
      return event.sig;
    },
  };
  keeper.take(falseGrant, ann.pubkey);
  await clock.pass(1000);
  const once = looks;
  keeper.take(event, ann.pubkey);
  await clock.pass(1000);
  expect([once > 0, looks]).toEqual([true, once]);
  keeper.close();
});
