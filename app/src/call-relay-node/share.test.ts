import { expect, test } from 'vitest';
import { deviceRelayKey } from '../../../lib/call-relay-node/node-keys.ts';
import { roomWithNode } from './share-fixture.ts';

const keyOf = (device: number) => deviceRelayKey(new Uint8Array(32).fill(device));

test('the relay of one member carries the calls of all members, also of those who come later', async () => {
  const { clock, own, enter, asked } = roomWithNode();
  const ann = enter(1, 'a', { pairing: own });
  const ben = enter(2, 'b');
  await clock.pass(5000);
  expect(ann.share.hostedEndpoint).toBe(own.endpoint);
  expect([ann.logins.length, ben.logins.length]).toEqual([1, 1]);
  expect(ben.share.testOffer(own.endpoint)).toEqual({ host: ann.participant, usable: true });

  const cem = enter(3, 'c');
  await clock.pass(20_000);
  expect(cem.logins).toHaveLength(1);
  // Ben vouches for Cem at the node, once
  expect(asked.filter(({ path }) => path === '/v1/grants/vouch')).toHaveLength(1);

  // a login ends after six minutes, and is replaced before
  const [first] = ben.logins;
  await clock.pass(400_000);
  expect(ben.logins).toHaveLength(1);
  expect(ben.logins[0]).not.toEqual(first);
});

test('the node refuses members who were removed, and all other members once its owner ends sharing', async () => {
  const { clock, own, enter, asked, remove, keysAdded } = roomWithNode();
  const ann = enter(1, 'a', { pairing: own });
  for (const device of [2, 3, 4]) enter(device, 'b');
  const cem = enter(5, 'c');
  await clock.pass(10_000);
  expect(keysAdded().slice(0, 4)).toEqual([1, 2, 3, 5].map(keyOf));
  remove('b'.repeat(64));
  await clock.pass(5000);
  const removals = asked.flatMap(({ body }) => (body.remove as string[] | undefined) ?? []);
  expect(removals).toEqual(expect.arrayContaining([2, 3].map(keyOf)));

  const over = ann.share.setShare(false);
  await clock.pass(0);
  expect(await over).toBe(true);
  await clock.pass(400_000);
  expect([cem.logins, ann.share.hostedEndpoint]).toEqual([[], null]);
});

test('a member who hides their address uses another one’s relay only after they have agreed', async () => {
  const { clock, own, enter } = roomWithNode();
  const ann = enter(1, 'a', { pairing: own });
  const trusted = new Set<string | null>();
  const ben = enter(2, 'b', { mayUse: (host) => trusted.has(host) });
  await clock.pass(5000);
  expect(ben.share.blocked).toEqual({ endpoint: own.endpoint, host: ann.participant });
  expect(ben.logins).toEqual([]);
  trusted.add(ann.participant);
  const ready = ben.share.prepare(true);
  await clock.pass(0);
  await ready;
  expect([ben.logins.length, ben.share.blocked]).toEqual([1, null]);
});

test('a device that the node does not know yet asks again, for a while', async () => {
  const { clock, own, enter, asked } = roomWithNode();
  const ann = enter(1, 'a', { pairing: own });
  await clock.pass(5000);
  await ann.life.close();
  asked.length = 0;
  const dan = enter(4, 'd', { kept: ann.kept });
  const refusals = () => asked.filter(({ status }) => status === 403).length;
  const ready = dan.share.prepare(true);
  ready.catch(() => {});
  await clock.pass(2900);
  const atOnce = refusals();
  await clock.pass(200);
  expect(refusals()).toBe(atOnce + 1);
  await clock.pass(9800);
  expect(refusals()).toBe(atOnce + 1);
  await clock.pass(200);
  await expect(ready).rejects.toThrow('not available right now');
  expect(refusals()).toBe(atOnce + 2);
});

test('without any relay a call waits no longer than it has to', async () => {
  const { clock, enter, asked } = roomWithNode();
  const ben = enter(2, 'b');
  const [direct, hidden] = [ben.share.prepare(false), ben.share.prepare(true)];
  await direct;
  let isReady = false;
  void hidden.then(() => {
    isReady = true;
  });
  await clock.pass(2400);
  expect(isReady).toBe(false);
  await clock.pass(200);
  expect([isReady, asked]).toEqual([true, []]);
});
