import { expect, test } from 'vitest';
import { startCallRelayNode } from '../../testing/call-relay-node.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { createRelayOnClock } from '../../testing/relay-on-clock.ts';
import { toHex } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds } from '../flow/clock.ts';
import { signEvent } from '../nostr/event.ts';
import { RelayBackoff } from '../nostr/relay-backoff.ts';
import { isStandardNode, readNodeAnnouncement } from './call-access.ts';
import { removeWirrelGrant, requestWirrelGrant, updateWirrelGrantDevices } from './grants.ts';
import { normaliseWirrelEndpoint, parseNodeAddress } from './node-address.ts';
import { deviceRelayKey, deviceRelaySecret, roomScope } from './node-keys.ts';
import { wirrelRequests } from './node-request.ts';
import { fetchWirrelTurnCredentials } from './turn-login.ts';

const ROOM = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
const pairingSecret = Uint8Array.from({ length: 32 }, (_, index) => 0x40 + index);
const nodeSecret = new Uint8Array(32).fill(3);
const [ben, dan] = [2, 4].map((byte) => deviceRelaySecret(new Uint8Array(32).fill(byte))) as [Uint8Array, Uint8Array];

test('keys and scopes are the same on every device and in every version', () => {
  expect(publicKeyOf(pairingSecret)).toBe('36b341ece77e1fc4c270c6cedc987f8f3d217be3ad4922cbc64db8c40a77f737');
  expect(roomScope(toHex(pairingSecret), ROOM)).toBe(
    '61c689da43c35dfad94cfdce51225e4dc734f44efd714134fa6167daecd0fa56',
  );
  const device = '13cd1e25c1b5b7ac67686ca17dee1d102ee6c90884752414f6b9dbcde38c9209';
  expect(deviceRelayKey(new Uint8Array(32).fill(2))).toBe(device);
});

test('an address names its node, and relays that all members can reach', () => {
  const key = publicKeyOf(nodeSecret);
  const address = (...relays: string[]) => `wirrel://${key}?${relays.map((relay) => `relay=${relay}`).join('&')}`;
  expect(parseNodeAddress(address('wss://b.example', 'wss://a.example/x')).relays).toEqual([
    'wss://a.example/x',
    'wss://b.example/',
  ]);
  const five = [1, 2, 3, 4, 5].map((number) => `wss://${number}.example`);
  for (const relays of [
    [],
    five,
    ['ws://a.example'],
    ['wss://192.0.2.1'],
    ['wss://localhost'],
    ['wss://a.example', 'wss://a.example/'],
  ]) {
    expect(() => normaliseWirrelEndpoint(address(...relays))).toThrow('Invalid Wirrel');
  }
  expect(normaliseWirrelEndpoint('https://node.example/')).toBe('https://node.example');
  for (const origin of ['http://node.example', 'https://node.example/x', 'https://10.0.0.1', 'https://nas.local']) {
    expect(() => normaliseWirrelEndpoint(origin)).toThrow('public HTTPS address');
  }
});

function world() {
  const clock = createFakeClock();
  const relay = createRelayOnClock(clock);
  const pairing = { id: 'p'.repeat(43), publicKey: publicKeyOf(pairingSecret) };
  const node = startCallRelayNode({
    secretKey: nodeSecret,
    pairing,
    relays: ['wss://relay.example/'],
    turn: { urls: ['turn:198.41.0.4:3478?transport=udp', 'turn:198.41.0.4:3478?transport=tcp'], secret: 'secret' },
    now: () => nowSeconds(clock),
    openSocket: relay.openSocket,
  });
  const backoff = new RelayBackoff(clock);
  const ask = wirrelRequests({ clock, backoff, openSocket: relay.openSocket, load: fetch });
  const own = { v: 1, endpoint: node.endpoint, id: pairing.id, secretKey: toHex(pairingSecret) } as const;
  const passing = async <T>(work: Promise<T>): Promise<T> => {
    work.catch(() => {});
    await clock.pass(11_000);
    return work;
  };
  return { clock, relay, node, ask, own, backoff, passing };
}

test('members of a room get logins from another member’s node until that member ends the access', async () => {
  const { clock, ask, own, passing } = world();
  const access = await passing(requestWirrelGrant({ ask, clock }, own, ROOM));
  expect(isStandardNode(access)).toBe(true);
  const login = (deviceSecret: Uint8Array) =>
    passing(fetchWirrelTurnCredentials(access, { ask, clock, deviceSecret, pairing: null }));
  expect((await login(ben)).urls).toHaveLength(2);

  const listed = { add: [publicKeyOf(ben)], remove: [], seal: true };
  expect(await passing(updateWirrelGrantDevices(ask, own, access, listed, 5))).toEqual({ sealed: true, devices: 1 });
  await expect(passing(updateWirrelGrantDevices(ask, own, access, listed, 5))).rejects.toMatchObject({ status: 409 });
  await expect(login(dan)).rejects.toMatchObject({ status: 403, message: expect.stringContaining('not available') });
  await login(ben);

  await passing(removeWirrelGrant(ask, own, access));
  await expect(login(ben)).rejects.toMatchObject({ status: 403 });
});

test('tells a node that is away from a relay that asks for a pause', async () => {
  const { clock, node, ask, own, backoff, passing } = world();
  node.close();
  const grant = () => passing(requestWirrelGrant({ ask, clock }, own, ROOM));
  await expect(grant()).rejects.toMatchObject({ status: 0 });
  backoff.throttled('wss://relay.example/');
  await expect(requestWirrelGrant({ ask, clock }, own, ROOM)).rejects.toMatchObject({ status: 429 });
});

test('a device accepts only a login that leads to one public address', async () => {
  const { clock, ask, own, passing } = world();
  const access = await passing(requestWirrelGrant({ ask, clock }, own, ROOM));
  const needs = { clock, deviceSecret: ben, pairing: null };
  const whole = await passing(ask(own.endpoint, '/v1/credentials', { grant: access.token }, ben));
  const take = (change: object, more: object = {}) =>
    fetchWirrelTurnCredentials(access, { ...needs, ...more, ask: async () => ({ ...whole, ...change }) });
  await take({});
  const wrong = [
    { urls: ['turn:192.168.1.1:3478?transport=udp'] },
    { urls: ['turn:127.0.0.1:3478?transport=udp'] },
    { urls: ['turn:198.41.0.4:80?transport=udp'] },
    { urls: ['turn:198.41.0.4:3478?transport=udp', 'turn:198.41.0.5:3478?transport=tcp'] },
    { urls: ['turn:relay.example:3478?transport=udp'] },
    { expiresAt: nowSeconds(clock) + 400 },
    { node: undefined },
  ];
  for (const change of wrong) await expect(take(change), JSON.stringify(change)).rejects.toThrow('not available');
  await take({ urls: ['turn:127.0.0.1:3478?transport=udp'] }, { loopbackTurn: true });
  const local = { pairing: own, localTurn: { host: '192.168.1.5', port: 23456 } };
  expect((await take({}, local)).urls[0]).toBe('turn:192.168.1.5:23456?transport=udp');
});

test('a card is valid for ten minutes, and only in the form that its node wrote', () => {
  const now = 1_767_225_600;
  const card = (end: number, content = '{"profile":"wirrel-standard-v1","v":1}') =>
    signEvent({ kind: 24_183, created_at: now, tags: [['expiration', `${end}`]], content }, nodeSecret);
  expect(readNodeAnnouncement(card(now + 600), now)).not.toBeNull();
  expect(readNodeAnnouncement(card(now + 601), now)).toBeNull();
  expect(readNodeAnnouncement(card(now + 600), now + 600)).toBeNull();
  expect(readNodeAnnouncement(card(now + 600, '{"v":1, "profile":"wirrel-standard-v1"}'), now)).toBeNull();
  expect(readNodeAnnouncement({ ...card(now + 600), created_at: now + 1 }, now)).toBeNull();
});
