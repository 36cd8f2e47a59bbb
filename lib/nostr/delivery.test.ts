import { expect, test } from 'vitest';
import { A, ann, B, C, scriptedPool } from '../../testing/scripted-pool.ts';
import type { ScriptedSocket } from '../../testing/scripted-socket.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { ROOM_EVENT_KINDS } from '../room/kinds.ts';
import { type EventSigner, type NostrEvent, signEvent } from './event.ts';
import type { RelayAuthenticationEntry } from './relay-identities.ts';

const NOTE = 1;

/** Plays a relay that accepts each event at once. */
const take = (socket: ScriptedSocket, { id }: NostrEvent) => socket.say('OK', id, true, '');

test('an acknowledgement is checked by asking the relay for the event, once for each kind', async () => {
  const { clock, pool, latest, event } = scriptedPool([A, B]);
  const first = event('first', undefined, NOTE);
  const published = pool.publish(first);
  latest(A).open();
  await clock.pass(0);
  take(latest(A), first);
  await published;
  expect(pool.publishing).toBe(true);
  expect(pool.publishEvidence(first.id)).toMatchObject({ kind: NOTE, pending: 1, relays: [{ url: A, acked: true }] });

  latest(B).open();
  await clock.pass(0);
  take(latest(B), first);
  await pool.settled();
  await clock.pass(500);
  for (const url of [A, B]) expect(latest(url).all('REQ')[0]?.[2]).toEqual({ ids: [first.id] });
  latest(A).say('EOSE', latest(A).request);
  latest(B).say('EVENT', latest(B).request, first);
  latest(B).say('EOSE', latest(B).request);
  await clock.pass(0);
  // the relay may need a moment: it is asked once more before it counts as one that keeps nothing
  expect(pool.publishEvidence(first.id)?.relays.map(({ found }) => found)).toEqual([undefined, true]);
  await clock.pass(2_500);
  latest(A).say('EOSE', latest(A).request);
  await clock.pass(0);
  expect(pool.health()).toMatchObject([{ unreturned: [NOTE] }, { unreturned: undefined }]);
  expect(pool.publishEvidence(first.id)).toMatchObject({
    pending: 0,
    relays: [
      { url: A, found: false, lost: true, keeps: false },
      { url: B, found: true, lost: false, keeps: true },
    ],
  });

  const second = event('second', undefined, NOTE);
  const again = pool.publish(second);
  for (const url of [A, B]) take(latest(url), second);
  await again;
  await clock.pass(3_000);
  expect(latest(A).all('REQ')).toHaveLength(2);
  pool.askBack(second.id);
  latest(A).say('EVENT', latest(A).request, second);
  latest(A).say('EOSE', latest(A).request);
  await clock.pass(0);
  expect(pool.health()[0]?.unreturned).toBeUndefined();
});

test('receipts are not asked back: a hundred rooms with news send one each', async () => {
  const { clock, pool, latest, event } = scriptedPool();
  const receipt = event('seen', undefined, ROOM_EVENT_KINDS.DELIVERY_RECEIPT);
  const published = pool.publish(receipt);
  latest().open();
  await clock.pass(0);
  take(latest(), receipt);
  await published;
  await clock.pass(10_000);
  expect(latest().all('REQ')).toEqual([]);
});

test('a relay that accepts an event late was tried in between, with pauses', async () => {
  const { clock, pool, sockets, latest, event } = scriptedPool();
  const hello = event('hello');
  const arrives = pool.publish(hello);
  const began = clock.nowMs();
  const dialledAt: number[] = [];
  while (sockets.length < 4) {
    if (dialledAt.length < sockets.length) {
      dialledAt.push(clock.nowMs() - began);
      latest().cut();
    }
    await clock.pass(100);
  }
  expect(dialledAt).toEqual([0, 1_000, 4_000]);
  latest().open();
  await clock.pass(0);
  take(latest(), hello);
  await arrives;
  expect(pool.health()).toMatchObject([{ publishLatencyMs: clock.nowMs() - began, lastError: undefined }]);
});

test('each relay shows its own failure', async () => {
  const { clock, pool, latest, event } = scriptedPool([A, B, C], {});
  const hello = event('hello');
  const failure = pool.publish(hello).catch((error) => error);
  for (const url of [A, B]) latest(url).open();
  latest(C).cut();
  await clock.pass(0);
  latest(A).say('OK', hello.id, false, 'blocked: no');
  await clock.pass(4_400);
  expect(pool.health().map(({ lastError }) => lastError)).toEqual([
    'Write refused: not accepted from this account or kind',
    'Publish timed out',
    'Connection failed',
  ]);
  pool.close();
  expect((await failure).message).toContain(`${A}: blocked: no; ${B}: relay connection closed by us`);
});

test('a socket that refuses to send fails the publication at once', async () => {
  const { clock, pool, latest, event } = scriptedPool();
  const failure = pool.publish(event('hello')).catch((error) => error);
  latest().send = () => {
    throw new Error('not now');
  };
  latest().open();
  await clock.pass(0);
  expect(await failure).toMatchObject({ message: `every relay rejected the event (${A}: not now)` });
});

test('an event is tried once at one relay, and never again', async () => {
  const { clock, pool, latest, event } = scriptedPool([A, { url: B, read: true, write: false }]);
  await expect(pool.publishQuietly(B, event('hello'))).rejects.toThrow('not a writable relay of this pool');
  const hello = event('hello');
  const refused = pool.publishQuietly('wss://a.example', hello);
  latest().open();
  await clock.pass(0);
  latest().say('OK', hello.id, false, 'invalid: no');
  await expect(refused).rejects.toThrow('invalid: no');
  expect(pool.health()[0]?.lastError).toBeUndefined();
  expect(pool.publishEvidence(hello.id)).toBeNull();
});

test('an event that may no longer leave is not sent', async () => {
  const { clock, pool, latest, sockets, event } = scriptedPool([A, B]);
  let authorised = true;
  const hello = event('hello');
  const failure = pool.publishGuarded(hello, () => authorised).catch((error) => error);
  latest(A).open();
  authorised = false;
  await clock.pass(0); // the guard has not been asked again yet
  latest(B).open();
  await clock.pass(25);
  expect(await failure).toMatchObject({ message: 'Publication is no longer authorised.' });
  expect(sockets.flatMap(({ sent }) => sent)).toEqual([]);
  expect(sockets.map(({ readyState }) => readyState)).toEqual([3, 3]);
  await expect(pool.publishGuarded(hello, () => false)).rejects.toThrow('Publication is no longer authorised.');
});

test('a guarded event goes over connections of its own, and the pool learns which relays have it', async () => {
  const { clock, pool, latest, sockets, event } = scriptedPool([A, B]);
  pool.subscribe([{ kinds: [NOTE] }], () => {});
  for (const url of [A, B]) latest(url).open();
  const own = [latest(A), latest(B)] as const;
  const hello = event('hello', undefined, NOTE);
  const published = pool.publishGuarded(hello, () => true);
  expect(sockets).toHaveLength(4);
  for (const url of [A, B]) latest(url).open();
  await clock.pass(0);
  take(latest(A), hello);
  await published;
  expect(sockets.map(({ readyState }) => readyState)).toEqual([1, 1, 3, 3]);
  expect(pool.publishEvidence(hello.id)?.relays).toMatchObject([
    { url: A, acked: true },
    { url: B, acked: false },
  ]);
  await clock.pass(3_000);
  for (const socket of own) expect(socket.all('REQ').at(-1)?.[2]).toEqual({ ids: [hello.id] });
});

test('the event that hands a room over must reach every relay', async () => {
  const { clock, pool, latest, event } = scriptedPool([A, B]);
  const hello = event('hello');
  const failure = pool.publishGuarded(hello, () => true, { allRelays: true }).catch((error) => error);
  latest(A).open();
  await clock.pass(0);
  take(latest(A), hello);
  await clock.pass(25_000);
  expect(await failure).toMatchObject({ message: `Room relay handover was not acknowledged by ${B}` });
});

test('an event waits for a person who still decides whether to authenticate at the relay', async () => {
  let approve = () => {};
  const approval = new Promise<void>((resolve) => {
    approve = resolve;
  });
  const signer: EventSigner = {
    pubkey: publicKeyOf(ann),
    signEvent: (template) => approval.then(() => signEvent(template, ann)),
  };
  const { clock, pool, latest, event } = scriptedPool([A], { authentication: [{ url: A, identity: signer }] });
  const hello = event('hello');
  const arrives = pool.publish(hello);
  latest().open();
  latest().say('AUTH', 'c1');
  await clock.pass(25_000);
  approve();
  await clock.pass(0);
  latest().say('OK', latest().all('AUTH')[0]?.[1].id, true, '');
  await clock.pass(0);
  take(latest(), hello);
  await arrives;
});

const someone = { pubkey: 'ab'.repeat(32), signEvent: async () => Promise.reject(new Error('never asked')) };
test.each<[string, RelayAuthenticationEntry[]]>([
  ['Authentication must name one configured relay', [{ url: B, identity: someone }]],
  ['Authentication must name one configured relay', [A, 'wss://A.example'].map((url) => ({ url, identity: someone }))],
  ['Authentication needs an explicit signing identity', [{ url: A, identity: { ...someone, pubkey: 'Ab' } }]],
  [
    'Node authentication needs an explicit room and door',
    [{ url: A, identity: someone, node: { room: 'x', mode: 'ask' } }],
  ],
])('a pool goes on as before when it is told "%s"', async (text, entries) => {
  const { pool, sockets } = scriptedPool();
  pool.subscribe([{ kinds: [NOTE] }], () => {});
  expect(() => pool.setAuthentication(entries)).toThrow(text);
  expect(sockets).toHaveLength(1);
});
