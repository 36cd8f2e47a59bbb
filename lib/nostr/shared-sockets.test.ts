import { expect, inject, onTestFinished, test } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { listenTo, type ScriptedSocket, scriptedSockets } from '../../testing/scripted-socket.ts';
import { nowSeconds, systemClock } from '../flow/clock.ts';
import { signEvent } from './event.ts';
import { RelayBackoff } from './relay-backoff.ts';
import { RelayPool } from './relay-pool.ts';
import { SocketMultiplexer } from './shared-sockets.ts';

const RELAY = 'ws://127.0.0.1:7777';
const EVENT_ID = 'ab'.repeat(32);
const CHAT = { kinds: [1] };
const SECRET = new Uint8Array(32).fill(1);
const LOOKUP = { ids: [EVENT_ID] };

function setUp() {
  const clock = createFakeClock();
  const { opened, openSocket } = scriptedSockets();
  const backoff = new RelayBackoff(clock);
  const sockets = new SocketMultiplexer({ openSocket, clock, backoff });
  const openLane = (url = RELAY) => {
    const lane = sockets.openSocket(url);
    const told = listenTo(lane);
    const send = (...frame: unknown[]) => lane.send(JSON.stringify(frame));
    const ask = (count: number, name: string, filter: object = CHAT) => {
      for (let index = 0; index < count; index++) send('REQ', `${name}${index}`, filter);
    };
    return { lane, told, send, ask };
  };
  const socket = (index: number) => opened[index] as ScriptedSocket;
  return { clock, opened, socket, sockets, backoff, openLane };
}

test('two pools share one connection, and each gets only its own answers', async () => {
  const { clock, opened, socket, openLane } = setUp();
  const ann = openLane(RELAY);
  const bob = openLane(`${RELAY}/`);
  expect(() => ann.send('REQ', 'sub', CHAT)).toThrow('Shared relay socket is still connecting');
  socket(0).open();
  const late = openLane();
  expect(late.told).toEqual([]);
  await clock.pass(0);
  expect([ann.told, bob.told, late.told]).toEqual([[['open']], [['open']], [['open']]]);

  ann.send('REQ', 'sub', CHAT);
  bob.send('REQ', 'sub', CHAT, LOOKUP);
  bob.send('REQ', 'sub', CHAT); // a new request under the same name
  socket(0).sayText(' [ "EVENT" , "k2" , {"content": "[\\"k1\\"]"} ]');
  socket(0).say('EOSE', 'k1');
  socket(0).say('EVENT', 'k9', {});
  socket(0).say('CLOSED', 'k1', 'error: bye');
  ann.send('CLOSE', 'sub'); // this one has ended already
  ann.send('REQ', 'sub', CHAT);
  expect(opened).toHaveLength(1);
  expect(socket(0).sent).toEqual([
    ['REQ', 'k1', CHAT],
    ['REQ', 'k2', CHAT, LOOKUP],
    ['REQ', 'k2', CHAT],
    ['REQ', 'k3', CHAT],
  ]);
  expect(ann.told.slice(1)).toEqual([
    ['message', '["EOSE","sub"]'],
    ['message', '["CLOSED","sub","error: bye"]'],
  ]);
  expect(bob.told.slice(1)).toEqual([['message', ' [ "EVENT" , "sub" , {"content": "[\\"k1\\"]"} ]']]);
  expect(late.told).toHaveLength(1);
});

test('events are counted and compared on the same connection, each request under its own name', () => {
  const { socket, openLane } = setUp();
  const [ann, ben] = [openLane(), openLane()];
  socket(0).open();
  for (const { send } of [ann, ben]) send('COUNT', 'all', CHAT);
  ann.send('NEG-OPEN', 'sync', CHAT, '61');
  socket(0).say('COUNT', 'k1', { count: 5 });
  socket(0).say('NEG-MSG', 'k3', '6100');
  ann.send('NEG-MSG', 'sync', '6101');
  ann.send('NEG-CLOSE', 'sync');
  ann.send('NEG-MSG', 'sync', '6102'); // this frame belongs to no open request
  ben.send('NEG-OPEN', 'sync', CHAT, '61');
  socket(0).say('NEG-ERR', 'k4', 'blocked: too many');
  expect(socket(0).sent).toEqual([
    ['COUNT', 'k1', CHAT],
    ['COUNT', 'k2', CHAT],
    ['NEG-OPEN', 'k3', CHAT, '61'],
    ['NEG-MSG', 'k3', '6101'],
    ['NEG-CLOSE', 'k3'],
    ['NEG-OPEN', 'k4', CHAT, '61'],
  ]);
  const heard = [ann, ben].map(({ told }) => told.slice(1).map(([, frame]) => frame));
  expect(heard).toEqual([
    ['["COUNT","all",{"count":5}]', '["NEG-MSG","sync","6100"]'],
    ['["NEG-ERR","sync","blocked: too many"]'],
  ]);
});

test('one answer to an event reaches every pool that published it, and no other', () => {
  const { socket, openLane } = setUp();
  const [ann, bob, other] = [openLane(), openLane(), openLane()];
  socket(0).open();
  ann.send('EVENT', { id: EVENT_ID });
  bob.send('EVENT', { id: EVENT_ID });
  socket(0).say('OK', EVENT_ID, true, '');
  socket(0).say('OK', EVENT_ID, true, 'duplicate:'); // this is the answer to the second copy
  socket(0).say('NOTICE', 'hello');
  const [ok, notice] = [
    ['message', `["OK","${EVENT_ID}",true,""]`],
    ['message', '["NOTICE","hello"]'],
  ];
  expect(ann.told).toEqual([['open'], ok, notice]);
  expect(bob.told).toEqual([['open'], ok, notice]);
  expect(other.told).toEqual([['open'], notice]);
});

test('subscriptions that do not fit open a second connection, which ends soon after them', async () => {
  const { clock, opened, socket, openLane } = setUp();
  const lane = openLane();
  socket(0).open();
  lane.ask(8, 'chat');
  lane.ask(1, 'lookup', LOOKUP); // a short lookup may exceed the limit
  expect(opened).toHaveLength(1);
  expect(socket(0).sent).toHaveLength(9); // the tenth place stays free for the probe
  lane.send('REQ', 'too many', CHAT);
  expect(opened).toHaveLength(2);
  socket(1).open();
  expect(socket(1).sent).toEqual([['REQ', 'k1', CHAT]]);
  expect(lane.told).toEqual([['open']]);

  lane.send('CLOSE', 'too many');
  expect(socket(1).sent.at(-1)).toEqual(['CLOSE', 'k1']);
  await clock.pass(2_999);
  expect(socket(1).readyState).toBe(1);
  await clock.pass(1);
  expect(socket(1).readyState).toBe(3);
  expect(socket(0).readyState).toBe(1);
});

test('a pool stays on its connection as long as there is room on it', () => {
  const { opened, socket, openLane } = setUp();
  const ann = openLane();
  socket(0).open();
  ann.ask(8, 'chat');
  const bob = openLane();
  socket(1).open();
  ann.send('CLOSE', 'chat0');
  bob.ask(1, 'chat');
  expect(socket(1).sent).toEqual([['REQ', 'k1', CHAT]]);
  expect(opened).toHaveLength(2);
});

test('a connection with too many subscriptions gets fewer, and a new one as many as the relay has carried', () => {
  const { opened, socket, openLane } = setUp();
  const lane = openLane();
  socket(0).open();
  lane.ask(6, 'chat');
  for (const id of ['k1', 'k2', 'k3', 'k4', 'k5']) socket(0).say('EOSE', id);
  // the relay has missed the end of some subscriptions and still counts them
  for (const name of ['chat5', 'chat4', 'chat3', 'chat2']) {
    lane.send('CLOSE', name);
    socket(0).say('NOTICE', 'ERROR: too many concurrent REQs');
  }
  lane.ask(5, 'more');
  expect(opened).toHaveLength(2);
  socket(1).open();
  expect(socket(1).sent).toHaveLength(5);
  lane.ask(1, 'another');
  expect(opened).toHaveLength(3);
});

test('a subscription that fits on no full connection moves to another, and all later connections hold fewer', () => {
  const { opened, socket, openLane } = setUp();
  const [ann, bob] = [openLane(), openLane()];
  socket(0).open();
  ann.ask(5, 'chat');
  bob.ask(1, 'lookup', LOOKUP);
  const refuse = (at: number, id: string) => socket(at).say('CLOSED', id, 'error: too many concurrent REQs');
  refuse(0, 'k6');
  socket(1).open();
  expect(socket(1).sent).toEqual([['REQ', 'k1', LOOKUP]]);
  expect(bob.told).toEqual([['open']]);
  ann.ask(5, 'more');
  expect(opened).toHaveLength(3);

  socket(2).open(); // a relay that accepts not even one is not tried again, or this would never end
  refuse(2, 'k1');
  expect(ann.told.at(-1)).toEqual(['message', '["CLOSED","more4","error: too many concurrent REQs"]']);
});

test('a dead connection is found, and the others to the same relay stay', async () => {
  const { clock, socket, sockets, openLane } = setUp();
  const ann = openLane();
  socket(0).open();
  ann.ask(8, 'chat');
  const bob = openLane();
  socket(1).open();
  bob.ask(1, 'chat');
  socket(0).say('EOSE', 'k1');
  sockets.probe(); // the relay has just sent something
  await clock.pass(30_000);
  expect(socket(0).all('REQ')).toHaveLength(8);

  bob.send('EVENT', { id: EVENT_ID });
  sockets.probe();
  socket(0).say('EOSE', 'probe');
  await clock.pass(3_000);
  expect(socket(0).sent.at(-1)).toEqual(['CLOSE', 'probe']);
  expect(bob.told).toEqual([['open']]); // a large event may keep the connection busy

  await clock.pass(60_000);
  sockets.probe();
  socket(0).say('EOSE', 'probe');
  await clock.pass(3_000);
  expect(bob.told.at(-1)).toEqual(['close', 1006, 'relay stopped answering', false]);
  expect(ann.told.map(([type]) => type)).not.toContain('close');
});

test('of many quiet connections ten are probed, the longest silent first, and all of them once one is dead', async () => {
  const { clock, opened, sockets, openLane } = setUp();
  const lane = openLane();
  opened[0]?.open();
  lane.ask(8 * 12, 'chat');
  for (const socket of opened.slice(1)) socket.open();
  for (const socket of opened) {
    socket.say('EOSE', 'k1');
    await clock.pass(1_000);
  }
  await clock.pass(30_000);
  const probed = () => opened.map((socket) => socket.sent.filter(([, id]) => id === 'probe').length);
  sockets.probe();
  expect(probed()).toEqual([...Array(10).fill(1), 0, 0]);
  for (const socket of opened.slice(1, 10)) socket.say('EOSE', 'probe');
  await clock.pass(3_000);
  expect(probed().slice(10)).toEqual([1, 1]);
});

test('a relay that asked for a pause learns only afterwards which subscriptions ended meanwhile', async () => {
  const { clock, socket, sockets, backoff, openLane } = setUp();
  const lane = openLane(RELAY);
  socket(0).open();
  lane.ask(2, 'chat');
  await clock.pass(60_000);
  backoff.readRateLimited(`${RELAY}/`);
  lane.send('CLOSE', 'chat0');
  sockets.probe();
  await clock.pass(5_000);
  expect(socket(0).sent).toHaveLength(2);
  await clock.pass(1_000);
  expect(socket(0).sent.slice(2)).toEqual([['CLOSE', 'k1']]);
});

test('an unused connection waits a moment for the next pool', async () => {
  const { clock, opened, socket, openLane } = setUp();
  const first = openLane();
  socket(0).open();
  first.send('REQ', 'sub', CHAT);
  first.lane.close();
  expect(socket(0).sent.at(-1)).toEqual(['CLOSE', 'k1']);
  await clock.pass(2_000);
  expect(first.told).toEqual([['open'], ['close', 1000, '', true]]);
  const second = openLane();
  await clock.pass(0);
  second.send('REQ', 'sub', CHAT);
  second.send('CLOSE', 'sub');
  await clock.pass(10_000);
  expect(second.told).toEqual([['open']]);
  expect(opened).toHaveLength(1);

  second.lane.close();
  const unused = openLane('wss://slow.example');
  unused.lane.close();
  await clock.pass(3_000);
  expect(unused.told).toEqual([['close', 1006, 'closed before open', false]]);
  expect(opened.map(({ readyState }) => readyState)).toEqual([3, 3]);
});

test('a pool that loses one of its connections loses all, and closes its subscriptions on the others', async () => {
  const { clock, socket, sockets, openLane } = setUp();
  const [ann, bob] = [openLane(), openLane()];
  socket(0).open();
  ann.ask(9, 'chat');
  socket(1).cut();
  expect(ann.told).toEqual([['open'], ['close', 1006, 'relay connection closed', false]]);
  expect(
    socket(0)
      .sent.slice(9)
      .map(([type]) => type),
  ).toEqual(Array(7).fill('CLOSE'));
  expect(bob.told).toEqual([['open']]);

  socket(0).say('NOTICE', 'here');
  const heardAt = clock.nowMs();
  expect(sockets.lastHeard(`${RELAY}/`)).toBe(heardAt);
  sockets.condemnQuiet(RELAY, heardAt);
  expect(socket(0).readyState).toBe(1);
  await clock.pass(1_000);
  const waiting = openLane();
  sockets.condemnQuiet(RELAY, clock.nowMs());
  expect(waiting.told).toEqual([['error'], ['close', 1006, 'relay stopped answering', false]]);
  expect(sockets.lastHeard(RELAY)).toBe(0);
});

test('a lost connection is not dialled again for pools that have not noticed the loss yet', () => {
  const { opened, socket, openLane } = setUp();
  const [ann, bob] = [openLane(), openLane()];
  socket(0).open();
  ann.lane.onclose = () => bob.send('REQ', 'its turn has come', CHAT);
  socket(0).cut();
  expect(bob.told).toEqual([['open'], ['close', 1006, 'relay connection closed', false]]);
  expect(opened).toHaveLength(1);
});

test('a pool does not join a dial that leads nowhere, or a connection of the previous network', async () => {
  const { clock, opened, socket, sockets, openLane } = setUp();
  const first = openLane();
  await clock.pass(6_000);
  first.lane.close(); // the pool gave up, and dials again soon after
  const second = openLane();
  await clock.pass(1_000);
  expect(second.told).toEqual([['error'], ['close', 1006, 'connection failed', false]]);
  const third = openLane();
  socket(1).open();
  await clock.pass(60_000);
  expect(third.told).toEqual([['open']]);

  sockets.closeAll();
  expect(third.told.at(-1)).toEqual(['close', 1006, 'network changed', false]);
  openLane();
  expect(opened).toHaveLength(3);
});

test('an address that the page may not dial fails like any other', async () => {
  const clock = createFakeClock();
  const openSocket = () => {
    throw new Error('not allowed');
  };
  const told = listenTo(new SocketMultiplexer({ openSocket, clock }).openSocket(RELAY));
  expect(told).toEqual([]);
  await clock.pass(0);
  expect(told).toEqual([['error'], ['close', 1006, 'connection failed', false]]);
});

test('pools that share a connection write to each other over it', async () => {
  let opened = 0;
  const openSocket = (url: string) => {
    opened += 1;
    return new WebSocket(url);
  };
  const sharedSockets = new SocketMultiplexer({ openSocket, clock: systemClock });
  const [one, other] = [0, 1].map(() => {
    const pool = new RelayPool([inject('relay')], {
      clock: systemClock,
      openSocket,
      sharedSockets,
      random: () => 0,
    });
    onTestFinished(() => pool.close());
    return pool;
  }) as [RelayPool, RelayPool];
  const kind = 20_106;
  const event = signEvent({ kind, created_at: nowSeconds(systemClock), tags: [], content: 'hello' }, SECRET);
  const heard: string[] = [];
  await new Promise<void>((asked) =>
    one.subscribe(
      [{ kinds: [kind] }],
      ({ id }) => heard.push(id),
      () => asked(),
    ),
  );
  await Promise.all([other.publish(event), one.publish(event)]);
  await expect.poll(() => heard).toEqual([event.id]);
  expect(opened).toBe(1);
});
