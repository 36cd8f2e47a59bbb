/*
 * Plays the life of a home node's room, from pairing through membership and calls to its end,
 * against the simulated node of the fixture. Time moves through `clock.pass`, so a promise that
 * waits for the clock is started first and awaited after it. Tests replace `load` or set
 * `mood.answer` to make the node lie, stall or lose its answer, and `reasonOf` turns the outcome
 * into a value to compare. The last group shares one world, so its cases must not change that
 * world or move its clock.
 */
import { describe, expect, test } from 'vitest';
import { createNodeReset, createNodeRevocation } from '../node-grants/sign-access.ts';
import { type EventSigner, signEvent } from '../nostr/event.ts';
import { localIdentity } from '../room/credentials/local-identity.ts';
import { type ActiveNodeAccess, checkNodeAccess } from './access.ts';
import {
  type NodeOperation,
  nodeOperationStatus,
  prepareNodeClosure,
  runNodeClosure,
  stageNodeClosure,
} from './closing.ts';
import { createNodeClosure } from './closure.ts';
import {
  AUTHORITY,
  DAY,
  descriptorOf,
  grantFor,
  key,
  nodeWithRoom,
  ROOM,
  ROOM_SECRET,
  readGrant,
  T,
} from './home-node-fixture.ts';
import { postNodeGroupEvent } from './hosting.ts';
import { nodeStatus } from './node-status.ts';
import { claimNode, parseNodePairingLink } from './pairing.ts';
import { NodeRequestError } from './request-error.ts';
import { openNodeRoomRelay, requireNodeRelay } from './room-relay.ts';
import { nodeTurnCredentials } from './turn-credentials.ts';

/** An unused link, because the node makes a new one each second. */
async function freshLink({ clock, node, now }: Awaited<ReturnType<typeof nodeWithRoom>>) {
  await clock.pass(1000);
  return parseNodePairingLink(new URL(node.link()).hash, now());
}

/**
 * An unexpected error comes back whole, so a comparison fails and shows it. The handlers are
 * attached at once, so a promise may fail while the clock is still being moved.
 */
const reasonOf = (work: Promise<unknown>) =>
  work.then(
    () => 'none',
    (error) => (error instanceof NodeRequestError ? error.reason : error),
  );

test('a pairing link is valid for six minutes', () => {
  const link =
    '#quendle-node=eyJ2IjoxLCJub2RlIjoiaHR0cHM6Ly9ub2RlLmV4YW1wbGUiLCJjb2RlIjoiQUFFQ0F3UUZCZ2NJQ1FvTERBME9EeEFSRWhNVUZSWVhHQmthR3h3ZEhoOCIsImV4cGlyZXNBdCI6MTc2NzIyNTk2MH0';
  // Six minutes are 360 seconds, so T + 359 is the last valid second. At T - 1 the end would be
  // 361 seconds away, and that is refused too.
  for (const now of [T, T + 359]) expect(parseNodePairingLink(link, now).origin).toBe('https://node.example');
  for (const now of [T - 1, T + 360]) expect(() => parseNodePairingLink(link, now)).toThrow('has expired');
  expect(() => parseNodePairingLink(link.replace('-node', ''), T)).toThrow('invalid information');
});

describe('pairing a node', () => {
  test('a node has one owner, and each code works once', async () => {
    const world = await nodeWithRoom();
    const { needs, ann, ben, pairing } = world;
    expect(await nodeStatus(needs, pairing, ann)).toMatchObject({ ready: true, rooms: 1, devices: 1 });
    expect(await reasonOf(nodeStatus(needs, pairing, ben))).toBe('invalid');
    const link = await freshLink(world);
    // The refusal must not use up the code: Ann claims with the same link right after it, and only
    // her second attempt finds the code spent.
    await expect(claimNode(needs, link, ben)).rejects.toMatchObject({ status: 409, code: 'has-owner' });
    await claimNode(needs, link, ann);
    await expect(claimNode(needs, link, ann)).rejects.toMatchObject({ status: 403, code: 'wrong-code' });
  });

  test('waits while the person decides whether the program may reach their own network', async () => {
    const world = await nodeWithRoom();
    const { clock, needs, node, ann } = world;
    const link = await freshLink(world);
    let isAllowed = false;
    const load: typeof fetch = async (url, init) => {
      // `fetch` rejects with a TypeError for a blocked request as for a broken network, so
      // `claimNode` cannot tell them apart and has to keep trying.
      if (!isAllowed) throw new TypeError('Failed to fetch');
      return node.fetch(String(url), init);
    };
    // Not awaited here, because it cannot end before `isAllowed` changes and the clock moves on.
    const claiming = claimNode({ ...needs, load }, link, ann);
    await clock.pass(20_000);
    isAllowed = true;
    await clock.pass(1000);
    expect((await claiming).owner).toBe(ann.pubkey);
  });

  test('the code is not sent when the node is another one than it claims', async () => {
    const world = await nodeWithRoom();
    const { needs, node, ann } = world;
    const link = await freshLink(world);
    const info = await (await node.fetch('https://node.example/node/v1/info')).json();
    // Each lie changes one field of the node's real answer, so that field alone causes the
    // refusal.
    for (const lie of [
      { serviceKey: ann.pubkey },
      { relay: 'wss://other.example/events' },
      { files: 'on' },
      { turnPorts: 1 },
    ]) {
      const paths: string[] = [];
      const load: typeof fetch = async (url) => {
        paths.push(String(url));
        return Response.json({ ...info, ...lie });
      };
      expect(await reasonOf(claimNode({ ...needs, load }, link, ann))).toBe('invalid');
      // One request for the information and nothing after it: the claim, which would carry the
      // code, never left.
      expect(paths).toEqual(['https://node.example/node/v1/info']);
    }
  });

  // The signer changes the event before signing it, so the signature itself is valid. Only a
  // comparison with what was asked can find the change: 60 seconds back is accepted, 61 is not.
  test.each<[string, Parameters<typeof signEvent>[0] | object, string]>([
    ['sets its clock back by a minute', { created_at: T - 60 }, 'none'],
    ['sets it back further', { created_at: T - 61 }, 'invalid'],
    ['signs something else', { tags: [] }, 'invalid'],
  ])('with a signer that %s', async (_what, changes, reason) => {
    const { needs, pairing } = await nodeWithRoom();
    const ann: EventSigner = {
      ...localIdentity(key(2)),
      signEvent: async (event) => signEvent({ ...event, ...changes }, key(2)),
    };
    expect(await reasonOf(nodeStatus(needs, pairing, ann))).toBe(reason);
  });
});

test('a member reads, writes and calls until they are removed', async () => {
  const { clock, needs, relay, room, grant, ben, authority } = await nodeWithRoom();
  const access = (await checkNodeAccess(needs, room, grant, ben)) as ActiveNodeAccess;
  expect(access).toMatchObject({ state: 'active', callsFull: false });
  const login = await nodeTurnCredentials(needs, room, access, ben);
  expect(login.urls).toEqual(room.turnUrls);

  const pool = openNodeRoomRelay(room, ben, 'room', {
    clock,
    random: Math.random,
    openSocket: relay.openSocket,
    allowed: () => true,
  });
  // The pool was opened with Ben's identity. It does not pass for the authority, although that key
  // belongs to the same room.
  requireNodeRelay(pool, room, ben.pubkey);
  expect(() => requireNodeRelay(pool, room, authority.pubkey)).toThrow('A node room needs its pinned');
  const heard: string[] = [];
  pool.subscribe([{ kinds: [1460] }], ({ content }) => heard.push(content));
  await clock.pass(1000);
  // Passing `undefined` for the tags keeps the default expiration, so the call with another kind
  // is wrong in its kind alone. An empty list removes the expiration.
  const say = (content: string, tags = [['expiration', String(T + DAY)]], kind = 1460) =>
    reasonOf(pool.publish(signEvent({ kind, created_at: T, tags, content }, key(3))));
  const said = say('Hello');
  await clock.pass(1000);
  expect([await said, heard]).toEqual(['none', ['Hello']]);
  expect(await say('For ever', [])).toBe('invalid');
  expect(await say('', undefined, 27542)).toBe('refused');
  expect(() => pool.setRelays(['wss://other.example/'])).toThrow('This room uses its Quendle node relay.');

  const revocation = createNodeRevocation(grant, key(AUTHORITY), T + 1);
  await postNodeGroupEvent(needs, room, revocation, authority);
  // Goes straight into the relay with Ann's key, so the message surely exists. That `heard` stays
  // the same shows that Ben's open subscription no longer receives anything.
  relay.take(signEvent({ kind: 1460, created_at: T, tags: [], content: 'Without Ben' }, key(2)));
  await clock.pass(1000);
  expect(heard).toEqual(['Hello']);
  expect(await checkNodeAccess(needs, room, grant, ben)).toMatchObject({ state: 'removed' });
  // `access` still says "active" from before the removal. The node must decide anew and not rely
  // on what the member holds.
  expect(await reasonOf(nodeTurnCredentials(needs, room, access, ben))).toBe('refused');
  pool.close();
});

test('a room ends with its authority’s statement, also when the node’s answer is lost', async () => {
  const { clock, needs, mood, pairing, room, grant, ann, ben, authority } = await nodeWithRoom();
  const current = { epoch: 0, secret: ROOM_SECRET };
  const terms = { authoritySk: key(AUTHORITY), roomSecret: ROOM_SECRET, current, destruct: true, notices: [] };
  const instruction = prepareNodeClosure({ node: room, ...terms, now: T, resetFloor: grant.createdAt });
  const staged = stageNodeClosure(pairing, room, instruction, T);
  // Stands in for the device's storage. An operation stays in it until the node has confirmed the
  // closure, so that it can be repeated after a failure.
  const kept = new Map<string, NodeOperation>();
  const store = {
    stage: ({ reference }: typeof staged) => void kept.set(reference.operation, reference),
    forgetRoom: ({ operation }: NodeOperation) => void kept.delete(operation),
  };
  // The node carries out the deed first and only then is the answer lost, so the room is closed
  // while its keeper sees "unavailable".
  mood.answer = (_path, deed) => {
    deed();
    throw new Error('The line is cut');
  };
  expect(await reasonOf(runNodeClosure(needs, staged, authority, store))).toBe('unavailable');
  expect(kept.size).toBe(1);
  delete mood.answer;
  // Sends the same staged operation again. The node has already done it and must answer as if it
  // were the first time.
  expect(await runNodeClosure(needs, staged, authority, store)).toEqual({ phase: 'publishing' });
  expect(kept.size).toBe(0);
  expect(await checkNodeAccess(needs, room, grant, ben)).toMatchObject({ state: 'closed' });
  await clock.pass(5000);
  expect(await nodeOperationStatus(needs, staged.reference, ann)).toMatchObject({ phase: 'done' });
});

test('the closing statement is the same in every version', () => {
  // Gives "a0", "a1" and so on to "af", 32 hex digits in all. Starting at 0xa0 makes each byte two
  // digits long without padding.
  const operation = Array.from({ length: 16 }, (_, index) => (0xa0 + index).toString(16)).join('');
  const closure = createNodeClosure({ node: descriptorOf(), authoritySk: key(AUTHORITY), operation, now: T });
  // A Nostr event's id is a hash over its key, time, kind, tags and content, without the
  // signature. Even another order of fields in the content would change it.
  expect(closure.id).toBe('f4b6947e4613193b859ce94b0a2c26ae639b7ff98c45cf5e1b41a2277c2baa20');
});

// The world is built while the tests are being collected, because the rows of the first table
// below call these helpers at that time.
describe('a node that lies or does not answer cannot exclude a member', async () => {
  const OTHER = 8;
  const { needs, room, grant, ben } = await nodeWithRoom();
  const operation = 'ab'.repeat(16);
  // Takes the authority's statement and signs it again with the key `by`. With `OTHER` the
  // signature is sound, but it is not that of the room's authority.
  const closureBy = (by: number, node = room) => {
    const { id, sig, created_at } = signEvent(
      { ...createNodeClosure({ node, authoritySk: key(AUTHORITY), operation, now: T }) },
      key(by),
    );
    return { state: 'closed', proof: { id, sig, createdAt: created_at, operation, expiration: created_at + 30 * DAY } };
  };
  // By default one second younger than the grant from T, which it therefore ends. One from T - 1
  // is older than the grant and must not count.
  const resetBy = (by: number, changes: object = {}) => ({
    state: 'reset',
    event: createNodeReset({ roomId: ROOM, server: 'node.example', createdAt: T + 1, ...changes }, key(by)),
  });
  const revokedBy = (by: number, changes: object = {}) => ({
    state: 'removed',
    event: createNodeRevocation(readGrant(grantFor(ben.pubkey, changes, by)), key(by), T + 1),
  });
  // "none" means that the node's statement was believed, not that Ben has access.
  const isTaken = (answer: object) =>
    reasonOf(checkNodeAccess({ ...needs, load: async () => Response.json(answer) }, room, grant, ben));

  test('only valid statements count', async () => {
    // Shows that the helpers make valid statements. Without this, the refusals below could come
    // from a mistake in the helpers.
    const words = [closureBy(AUTHORITY), resetBy(AUTHORITY), revokedBy(AUTHORITY)];
    expect(await Promise.all(words.map(isTaken))).toEqual(['none', 'none', 'none']);
  });

  test.each<[string, object]>([
    ['an end by another key', closureBy(OTHER)],
    ['the end of another room', closureBy(AUTHORITY, descriptorOf({ room: 'ab'.repeat(32) }))],
    ['a reset by another key', resetBy(OTHER)],
    ['a reset of another room', resetBy(AUTHORITY, { roomId: 'ab'.repeat(32) })],
    ['a reset of another server', resetBy(AUTHORITY, { server: 'other.example' })],
    ['an old reset after a new grant', resetBy(AUTHORITY, { createdAt: T - 1 })],
    ['a removal by another key', revokedBy(OTHER)],
    ['the removal of an earlier grant', revokedBy(AUTHORITY, { grantId: 'ef'.repeat(16) })],
    ['the removal from another server', revokedBy(AUTHORITY, { server: 'other.example' })],
    ['a state without a proof', { state: 'closed' }],
  ])('%s', async (_what, answer) => {
    expect(await isTaken(answer)).toBe('invalid');
  });

  test('refuses other call servers than the room’s', async () => {
    const access = (await checkNodeAccess(needs, room, grant, ben)) as ActiveNodeAccess;
    const login = await nodeTurnCredentials(needs, room, access, ben);
    // Changes single fields of a real answer. The unchanged one has to pass first, or the refusals
    // would prove nothing.
    const take = (changes: object) =>
      reasonOf(
        nodeTurnCredentials({ ...needs, load: async () => Response.json({ ...login, ...changes }) }, room, access, ben),
      );
    expect(await take({})).toBe('none');
    // In turn: an address listed twice, another host, a user name whose leading number no longer
    // fits, and an end one day after the grant's 30 days.
    for (const wrong of [
      { urls: [...room.turnUrls, room.turnUrls[0]] },
      { urls: ['turn:other.example:3478?transport=udp'] },
      { username: login.username.replace(/^\d+/, String(T + 9)) },
      { accessExpiresAt: T + 31 * DAY },
    ]) {
      expect(await take(wrong)).toBe('invalid');
    }
  });

  // The rows hold functions because a response's body can be read only once. The status is that of
  // the HTTP answer, so a bad body with status 200 is "invalid", while 425 and 503 count as
  // "unavailable".
  test.each<[string, () => Response, string, number]>([
    ['65,537 bytes', () => longAnswer(65_537), 'invalid', 200],
    ['a body that never ends', () => new Response(new ReadableStream(), { headers: JSON_TYPE }), 'invalid', 200],
    ['a refusal that never ends', () => new Response(new ReadableStream(), { status: 503 }), 'unavailable', 503],
    [
      'its web server’s page',
      () => new Response('<h1>Hello</h1>', { headers: { 'Content-Type': 'text/html' } }),
      'invalid',
      200,
    ],
    ['"not found"', () => new Response('', { status: 404 }), 'refused', 404],
    ['"later"', () => new Response('', { status: 425 }), 'unavailable', 425],
  ])('%s', async (_what, answer, reason, status) => {
    // A world of its own, because this test moves the clock and the shared one has to stay at T.
    const { clock, room, grant, ben } = await nodeWithRoom();
    const asking = checkNodeAccess({ clock, load: async () => answer() }, room, grant, ben);
    // Attached before the clock moves. Otherwise the rejection would come while nobody handles it,
    // and the run would report it as an error.
    const ended = expect(asking).rejects.toMatchObject({ reason, status });
    await clock.pass(6000);
    await ended;
  });

  test('reads the longest valid answer', async () => {
    const load = async () => longAnswer(65_536);
    expect(await reasonOf(checkNodeAccess({ ...needs, load }, room, grant, ben))).toBe('none');
  });

  // Declared after the table that names it. This works because the rows' functions run later; used
  // directly in a row, it would throw a ReferenceError.
  const JSON_TYPE = { 'Content-Type': 'application/json; charset=utf-8' };
  // JSON allows spaces after its value, so the padded answer stays valid and its length alone
  // decides: 65,536 bytes are read, 65,537 are not.
  const longAnswer = (length: number) =>
    new Response(JSON.stringify(closureBy(AUTHORITY)).padEnd(length), { headers: JSON_TYPE });
});
