/*
 * Drives the authenticating socket through scripted relays and a fake clock, then through a pool,
 * and at the end over real WebSockets to a test relay. Two helpers carry the socket tests: one
 * opens a connection, the other also lets the relay send a challenge and collects the signed
 * answer. From there a test plays the relay's side and compares three records: the frames that the
 * relay got, the events that the socket's listener was told, and the failures reported to the
 * pool.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { startRelay } from '../../testing/relay.ts';
import { A, scriptedPool } from '../../testing/scripted-pool.ts';
import { listenTo, scriptedSockets } from '../../testing/scripted-socket.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds, systemClock } from '../flow/clock.ts';
import { AuthenticatingRelaySocket, type AuthenticationNeeds, type RelayIdentity } from './auth-socket.ts';
import { type NostrEvent, signEvent, type UnsignedEvent } from './event.ts';
import { RelayPool } from './relay-pool.ts';

/**
 * Has no final slash, while the expected tags and failures have one, because the socket normalizes
 * the address that it signs and reports.
 */
const RELAY = 'ws://127.0.0.1:7777';
const START = 1_700_000_000;
/**
 * A fixed key keeps the public key the same in each run, and with it the ids of the signed events.
 */
const secret = new Uint8Array(32);
secret[31] = 1;

type Sign = RelayIdentity['signEvent'];
const honest: Sign = async (template) => signEvent(template, secret);

/**
 * Opens a socket with an identity and a deadline of 30 seconds. The remaining options are spread
 * last, so a test can replace any default, including `identityFor` and `isCurrent`.
 */
function connect({
  signEvent = honest,
  node,
  ...needs
}: Partial<AuthenticationNeeds> & { signEvent?: Sign; node?: RelayIdentity['node'] } = {}) {
  // The clock counts milliseconds and events count seconds, so an answer signed at once has START
  // as its `created_at`.
  const clock = createFakeClock(START * 1000);
  const { opened, openSocket } = scriptedSockets();
  const failures: string[] = [];
  const identity: RelayIdentity = { pubkey: publicKeyOf(secret), signEvent, ...(node && { node }) };
  const socket = new AuthenticatingRelaySocket(RELAY, {
    openSocket,
    clock,
    deadlineMs: 30_000,
    // Must return the same object at each call, because the socket compares identities by
    // reference and closes when they differ.
    identityFor: () => identity,
    isCurrent: () => true,
    onFailure: (url, text) => failures.push(`${url} ${text}`),
    ...needs,
  });
  // Undefined when the pool does not want the connection, since no socket is opened then. The cast
  // hides this from the types, hence the optional call below.
  const relay = opened[0] as (typeof opened)[number];
  const told = listenTo(socket);
  relay?.open();
  return { socket, relay, clock, failures, told };
}

/** Connects as `connect` does, and signs in at the relay. */
async function introduce(options?: Parameters<typeof connect>[0]) {
  const connection = connect(options);
  connection.relay.say('AUTH', 'c1');
  // Signing is asynchronous even with a ready key. Passing no time lets the pending promises
  // settle without bringing the deadline nearer.
  await connection.clock.pass(0);
  // The first frame is `["AUTH", event]`. With a signer that fails nothing was sent, and the
  // answer is undefined.
  const answer = connection.relay.sent[0]?.[1] as NostrEvent;
  return { ...connection, answer };
}

test('the relay learns who signs in before it gets a request', async () => {
  const { socket, relay, clock, told, answer } = await introduce();
  expect(relay.sent).toEqual([['AUTH', answer]]);
  // The id is a hash over public key, time, kind, tags and content, all fixed here. A change to
  // the order or form of the tags shows up as another id.
  expect(answer.id).toBe('f50b9d2f35f8e849e3f20c6c0e8bc6b38df947521a42424b314408ed9fd6b7b6');

  relay.say('AUTH', 'c1'); // some relays ask twice
  relay.say('OK', 'f'.repeat(64), true, '');
  relay.say('NOTICE', 'welcome');
  // Stays one second below the deadline, but goes well past the second after which an unasked
  // socket sends its own request. The challenge has stopped that timer, so the answer remains the
  // only frame.
  await clock.pass(29_000);
  expect(() => socket.send('["REQ","a",{}]')).toThrow('Relay is not authenticated or connected');
  expect(relay.sent).toHaveLength(1);
  expect(told).toEqual([]);

  relay.say('OK', answer.id, true, '');
  socket.send('["REQ","a",{}]');
  relay.say('EOSE', 'a');
  // Twice the deadline passes after the relay's yes. Had opening not stopped the timer, the socket
  // would have closed here.
  await clock.pass(60_000);
  expect(relay.sent.slice(1)).toEqual([['REQ', 'a', {}]]);
  expect(told).toEqual([['open'], ['message', '["EOSE","a"]']]);
});

test('the relay of a home node also learns for which room the device signs in, and whether it belongs there', async () => {
  // The room and mode become two more tags, after the relay and the challenge.
  const { answer } = await introduce({ node: { room: 'ab'.repeat(32), mode: 'ask' } });
  expect(answer.tags).toEqual([
    ['relay', 'ws://127.0.0.1:7777/'],
    ['challenge', 'c1'],
    ['room', 'ab'.repeat(32)],
    ['mode', 'ask'],
  ]);
});

test('a relay that authenticates only readers of private messages is asked for the person’s own', async () => {
  const { socket, relay, clock, told } = connect();
  // One millisecond short of the wait for a challenge; the next step completes it and sends the
  // request.
  await clock.pass(999);
  expect(relay.sent).toEqual([]);
  await clock.pass(1);
  const own = { kinds: [1059], '#p': [publicKeyOf(secret)], limit: 1 };
  expect(relay.sent).toEqual([['REQ', expect.any(String), own]]);

  relay.say('AUTH', 'c1');
  // The relay has ended the request itself, so the socket must forget it. Otherwise opening would
  // also send a CLOSE for it, and the list of frames below would be longer.
  relay.say('CLOSED', relay.sent[0]?.[1], 'auth-required: who is there?');
  await clock.pass(0);
  expect(told).toEqual([]);
  // The answer is the second frame here, after the request.
  relay.say('OK', relay.sent[1]?.[1].id, true, '');
  socket.send('["REQ","a",{}]');
  expect(relay.sent.slice(1).map(([type]) => type)).toEqual(['AUTH', 'REQ']);
  expect(told).toEqual([['open']]);
});

// The last value tells whether the relay sends a challenge. The signer that never settles holds
// back the answer, so even that case expects no frame at all.
test.each<[string, Parameters<typeof connect>[0], boolean]>([
  ['a home node', { node: { room: 'ab'.repeat(32), mode: 'room' } }, false],
  ['a relay that has asked by itself', { signEvent: () => new Promise(() => {}) }, true],
  ['a relay that the pool no longer wants', { isCurrent: () => false }, false],
])('%s gets no request before it knows the person', async (_name, needs, hasAsked) => {
  // The connection must be wanted while it is made, or no socket would be opened and there would
  // be no relay to watch. The case's own value takes effect only afterwards.
  let isCurrent = true;
  const { relay, clock } = connect({ ...needs, isCurrent: () => isCurrent });
  if (hasAsked) relay.say('AUTH', 'c1');
  isCurrent = needs?.isCurrent?.('') ?? true;
  // Passes the moment for the unasked request, at 1 second, and stays below the deadline at 30.
  await clock.pass(29_000);
  expect(relay.sent).toEqual([]);
});

test('every failure to authenticate ends the connection with a sentence for the person', async () => {
  // Signs a changed template correctly, so the event is valid in itself and differs only from what
  // the socket asked for.
  const changed = (change: Partial<UnsignedEvent>): Sign => {
    return async (template) => ({ ...signEvent({ ...template, ...change }, secret) });
  };
  const invalid = 'Signer returned an invalid relay authentication event';
  const challenge = 'Invalid relay authentication challenge';
  const another = 'Relay authentication challenge changed; reconnect to try again';
  type Case = [sentence: string, Parameters<typeof connect>[0], (c: Awaited<ReturnType<typeof introduce>>) => unknown];
  // Each case has the sentence, the options and what happens after the introduction. The sizes lie
  // just above the limits: 1025 characters against 1024 for a challenge, and 264,196 with brackets
  // and quotes against 264,192 for a message.
  const cases: Case[] = [
    ['Relay authentication timed out; retry to try again', {}, ({ clock }) => clock.pass(30_000)],
    ['Relay refused this authentication key', {}, ({ relay, answer }) => relay.say('OK', answer.id, false, 'no')],
    ['Relay refused this authentication key', {}, ({ relay, answer }) => relay.say('OK', answer.id, true)],
    [another, {}, ({ relay }) => relay.say('AUTH', 'c2')],
    [
      another,
      {},
      ({ relay, answer }) => {
        // Before the yes a repeated challenge is ignored; once the socket is open, even the same
        // one ends the connection.
        relay.say('OK', answer.id, true, '');
        relay.say('AUTH', 'c1');
      },
    ],
    [challenge, {}, ({ relay }) => relay.say('AUTH', 'x'.repeat(1025))],
    [challenge, {}, ({ relay }) => relay.say('AUTH', 'c1', 'more')],
    ['Invalid relay response', {}, ({ relay }) => relay.sayText('hello')],
    ['Invalid relay response', {}, ({ relay }) => relay.sayText('{}')],
    ['Invalid relay authentication response', {}, ({ relay }) => relay.sayText(new Uint8Array(2))],
    ['Invalid relay authentication response', {}, ({ relay }) => relay.sayText(`["${'x'.repeat(264_192)}"]`)],
    [
      'Relay authentication was not approved; retry to try again',
      { signEvent: () => Promise.reject(new Error('declined')) },
      () => {},
    ],
    [invalid, { signEvent: changed({ tags: [] }) }, () => {}],
    [invalid, { signEvent: changed({ created_at: START + 1 }) }, () => {}],
    [invalid, { signEvent: async (template) => signEvent(template, new Uint8Array(32).fill(2)) }, () => {}],
    [
      invalid,
      {
        // The event agrees with the template as the signer left it. A comparison with that same
        // object would find no difference, so the expected tags must be kept apart from it.
        signEvent: async (template) => {
          (template.tags as string[][]).pop(); // the signer changes the template that it was given
          return signEvent(template, secret);
        },
      },
      () => {},
    ],
  ];
  for (const [sentence, options, happens] of cases) {
    // With a failing signer the connection has already ended when this returns, which is why those
    // cases do nothing more.
    const connection = await introduce(options);
    await happens(connection);
    // The exact list also proves that a failure is reported once, although closing the relay's
    // socket follows it.
    expect(connection.failures).toEqual([`ws://127.0.0.1:7777/ ${sentence}`]);
    expect(connection.told.at(-1)).toEqual(['close', 4003, sentence, false]);
    expect(connection.relay.readyState).toBe(3);
  }
});

test('a pool that has moved on signs nothing and sends nothing', async () => {
  let wanted = false;
  const isCurrent = () => wanted;
  const tooLate = connect({ isCurrent });
  // The close is told in a microtask, after the constructor has returned. A listener attached
  // right after construction can still hear it.
  expect(tooLate.told).toEqual([]);
  await tooLate.clock.pass(0);
  expect(tooLate.relay).toBeUndefined();
  expect(tooLate.told).toEqual([['close', 1006, 'Connection cancelled', false]]);

  wanted = true;
  const whileAsking = connect({
    isCurrent,
    signEvent: async (template) => {
      // The pool loses interest while the signature is being made. The socket looks again after
      // signing, drops the event and reports no failure.
      wanted = false;
      return signEvent(template, secret);
    },
  });
  whileAsking.relay.say('AUTH', 'c1');
  await whileAsking.clock.pass(0);
  expect(whileAsking.relay.sent).toEqual([]);
  expect(whileAsking.failures).toEqual([]);

  wanted = true;
  let identity: RelayIdentity | null = { pubkey: publicKeyOf(secret), signEvent: honest };
  const open = await introduce({ isCurrent, identityFor: () => identity });
  open.relay.say('OK', open.answer.id, true, '');
  // The connection is still wanted, but its identity is no longer the one it was opened with. This
  // alone makes the next `send` close it instead of passing the frame on.
  identity = null;
  open.socket.send('["REQ","a",{}]');
  expect(open.relay.sent).toHaveLength(1);
  expect(open.told).toEqual([['open'], ['close', 1000, 'Connection cancelled', true]]);
});

test('a relay for which the pool has no identity is an ordinary connection', () => {
  // Without an identity nothing is parsed or held back: the challenge and even text that is not
  // JSON reach the listener as messages.
  const { socket, relay, told } = connect({ identityFor: () => null });
  relay.say('AUTH', 'c1');
  relay.sayText('anything');
  socket.send('["REQ","a",{}]');
  relay.cut();
  expect(relay.sent).toEqual([['REQ', 'a', {}]]);
  expect(told).toEqual([
    ['open'],
    ['message', '["AUTH","c1"]'],
    ['message', 'anything'],
    ['close', 1006, 'Connection closed', false],
  ]);
});

test('a pool sends no request before the relay knows the person, and does not try again at a relay that refused them', async () => {
  const authentication = [{ url: A, identity: { pubkey: publicKeyOf(secret), signEvent: honest } }];
  const { clock, pool, sockets, latest } = scriptedPool([A], { authentication });
  pool.subscribe([{ kinds: [1] }], () => {});
  // The first round ends with a reconnect, so `latest()` means a second socket in the next round,
  // where the relay says no.
  for (const accepted of [true, false]) {
    latest().open();
    latest().say('AUTH', 'c1');
    await clock.pass(0);
    expect(latest().sent.map(([type]) => type)).toEqual(['AUTH']);
    latest().say('OK', latest().sent[0]?.[1].id, accepted, '');
    if (accepted) {
      // The subscription was made before any socket had opened, and its request goes out only
      // after the yes.
      expect(latest().all('REQ')).toHaveLength(1);
      expect(pool.health()).toMatchObject([{ state: 'connected', authentication: 'authenticated' }]);
      pool.reconnect();
    }
  }
  const lastError = 'Relay refused this authentication key';
  expect(pool.health()).toMatchObject([{ state: 'disconnected', authentication: 'failed', lastError }]);
  // An hour leaves ample time for a retry, yet the count stays at two sockets. Only the explicit
  // reconnect below opens the third.
  await clock.pass(3_600_000);
  expect(sockets).toHaveLength(2);
  pool.reconnect();
  expect(sockets).toHaveLength(3);
});

test('a pool reads private messages from a relay that authenticates late', async () => {
  const relay = await startRelay({ auth: 'private-messages' });
  onTestFinished(relay.close);
  const needs = { clock: systemClock, openSocket: (url: string) => new WebSocket(url), random: () => 0 };
  const identity = { pubkey: publicKeyOf(secret), signEvent: honest };
  const pool = new RelayPool([relay.url], { ...needs, authentication: [{ url: relay.url, identity }] });
  // Vitest runs these hooks in reverse order, so the pool closes before the relay does.
  onTestFinished(() => pool.close());
  const tags = [['p', identity.pubkey]];
  const event = signEvent({ kind: 1059, created_at: nowSeconds(systemClock), tags, content: 'for me' }, secret);
  // Runs on the system clock, so if the relay sends no challenge by itself, the second before the
  // socket's own request is real waiting time.
  await pool.publish(event);
  const found = await pool.query(relay.url, [{ kinds: [1059], '#p': [identity.pubkey] }]);
  expect(found).toMatchObject({ events: [{ id: event.id }], complete: true });
});

test('a pool publishes at the first try to a relay that admits only known people, and authenticates when it asks twice', async () => {
  const relay = await startRelay({
    auth: true,
    // Calls `send` twice for an AUTH frame and once for any other, so the connection has to
    // survive a repetition while it authenticates.
    answer(frame, send) {
      send();
      if (frame[0] === 'AUTH') send();
    },
  });
  onTestFinished(relay.close);
  const pool = new RelayPool([relay.url], {
    clock: systemClock,
    openSocket: (url) => new WebSocket(url),
    random: () => 0,
    authentication: [{ url: relay.url, identity: { pubkey: publicKeyOf(secret), signEvent: honest } }],
  });
  onTestFinished(() => pool.close());
  const event = signEvent({ kind: 1, created_at: nowSeconds(systemClock), tags: [], content: 'it is me' }, secret);
  await pool.publish(event);
  // Compares the whole list of stored ids, so a further event at the relay would fail the test as
  // well.
  expect([...relay.events.keys()]).toEqual([event.id]);
});
