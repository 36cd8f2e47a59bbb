import { expect, test, vi } from 'vitest';
import { sha256 } from '../crypto/hash.ts';
import { publicKeyOf, signDigest } from '../crypto/nostr-keys.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { issueRozudovProof } from '../room/access/room-policy.ts';
import { createDeviceCredential } from '../room/credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { ROOM_EVENT_KINDS } from '../room/kinds.ts';
import { deriveEpoch } from '../room/room-keys.ts';
import { sealRosterEntry } from '../room/wire/roster-event.ts';
import { createWorld, openSession, roomId, secret, type World } from './session-fixture.ts';

const { ROSTER } = ROOM_EVENT_KINDS;

const namesIn = (session: ReturnType<typeof openSession>) => session.participants().map(({ name }) => name);

/** A device whose connection can break without notice. */
function breakable({ relay }: World) {
  const transport = relay.connect();
  let isBroken = false;
  const breaking: Transport = {
    ...transport,
    publish: (event) => (isBroken ? new Promise(() => {}) : transport.publish(event)),
    subscribe: (filters, onEvent, onStoredEnd) =>
      transport.subscribe(filters, (event) => isBroken || onEvent(event), onStoredEnd),
  };
  const connect = (isOn: boolean) => {
    isBroken = !isOn;
  };
  return { transport: breaking, connect };
}

test('every member sees when others enter, change their name, leave, vanish without notice and return', async () => {
  const world = createWorld();
  const line = breakable(world);
  const ann = openSession(world, 'Ann');
  const ben = openSession(world, 'Ben', { device: { transport: line.transport } });
  expect(namesIn(ann)).toEqual(['Ann']);
  await Promise.all([ann.join(), ben.join()]);
  await world.clock.pass(1000);
  expect([namesIn(ann), namesIn(ben)]).toEqual([
    ['Ann', 'Ben'],
    ['Ben', 'Ann'],
  ]);

  // a member who enters later need not wait for the next regular entry
  const cid = openSession(world, 'Cid');
  await cid.join();
  await world.clock.pass(1000);
  expect(namesIn(cid).toSorted()).toEqual(['Ann', 'Ben', 'Cid']);

  const heard = vi.fn();
  ann.onChange(heard);
  await world.clock.pass(60_000);
  expect(heard).not.toHaveBeenCalled();
  ben.setDisplayName('Benjamin');
  await world.clock.pass(0);
  expect([namesIn(ann), namesIn(ben)[0]]).toEqual([['Ann', 'Benjamin', 'Cid'], 'Benjamin']);

  await cid.leave();
  await world.clock.pass(0);
  expect(namesIn(ann)).toEqual(['Ann', 'Benjamin']);

  line.connect(false);
  await world.clock.pass(79_000);
  expect(namesIn(ann)).toEqual(['Ann', 'Benjamin']);
  await world.clock.pass(26_000);
  expect(namesIn(ann)).toEqual(['Ann']);
  expect(heard).toHaveBeenCalledTimes(3);
  line.connect(true);
  await world.clock.pass(20_000);
  expect(namesIn(ann)).toEqual(['Ann', 'Benjamin']);
});

test('a member who is connected on a call stays present without any relay, until that connection breaks too', async () => {
  const world = createWorld();
  const line = breakable(world);
  const ann = openSession(world, 'Ann');
  const ben = openSession(world, 'Ben', { device: { transport: line.transport } });
  await Promise.all([ann.join(), ben.join()]);
  await world.clock.pass(1000);
  const [device] = ann.participants()[1]?.devices ?? [];
  const hangUp = ann.calls.keepInTouch((asked) => asked === device);
  line.connect(false);
  await world.clock.pass(300_000);
  expect(namesIn(ann)).toEqual(['Ann', 'Ben']);
  hangUp();
  await world.clock.pass(106_000);
  expect(namesIn(ann)).toEqual(['Ann']);
});

test('of two entries of one second the later one counts, whatever their order of arrival', async () => {
  const world = createWorld();
  const said: NostrEvent[] = [];
  const transport = world.relay.connect();
  const publish = async (event: NostrEvent) => void said.push(event);
  const ann = openSession(world, 'Ann');
  const ben = openSession(world, 'Ben', { device: { transport: { ...transport, publish } } });
  await Promise.all([ann.join(), ben.join()]);
  await world.clock.pass(1000);
  ben.calls.setCall({ id: 'a'.repeat(32), since: nowSeconds(world.clock) });
  ben.calls.setCall({ id: 'b'.repeat(32), since: nowSeconds(world.clock) + 1 });
  for (const event of said.toReversed()) await transport.publish(event);
  await world.clock.pass(0);
  expect(ann.participants()[1]?.call?.id).toBe('b'.repeat(32));
});

test('an entry from before a goodbye does not bring its sender back when it arrives late', async () => {
  const world = createWorld();
  const transport = world.relay.connect();
  const deliveries: (() => void)[] = [];
  const subscribe: typeof transport.subscribe = (filters, onEvent, onStoredEnd) => {
    const hear = (event: NostrEvent) => {
      deliveries.push(() => onEvent(event));
      onEvent(event);
    };
    return transport.subscribe(filters, hear, onStoredEnd);
  };
  const ann = openSession(world, 'Ann', { device: { transport: { ...transport, subscribe } } });
  const ben = openSession(world, 'Ben');
  await Promise.all([ann.join(), ben.join()]);
  await world.clock.pass(1000);
  await ben.leave();
  await world.clock.pass(1000);
  const heard = vi.fn();
  ann.onChange(heard);
  for (const deliverAgain of [...deliveries]) deliverAgain();
  await world.clock.pass(0);
  expect(namesIn(ann)).toEqual(['Ann']);
  expect(heard).not.toHaveBeenCalled();
});

test('two windows and a phone are one person, until the last of them leaves', async () => {
  const world = createWorld();
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const deviceSk = generateDeviceKeys().secretKey;
  const ben = openSession(world, 'Ben');
  const [window, second, phone] = [
    openSession(world, 'Ann', { person: { identity }, device: { deviceSk } }),
    openSession(world, 'Ann', { person: { identity }, device: { deviceSk } }),
    openSession(world, 'Anna', { person: { identity } }),
  ];
  for (const session of [ben, window, second]) await session.join();
  await world.clock.pass(10);
  await phone.join();
  await world.clock.pass(1000);
  const name = 'Anna'; // the name that was given last
  expect(ben.participants()).toMatchObject([{ name: 'Ben' }, { name, devices: { length: 2 } }]);
  await phone.leave();
  await window.leave();
  await world.clock.pass(10);
  expect(ben.participants()).toMatchObject([{ name: 'Ben' }, { name: 'Ann' }]);
  await second.leave();
  await world.clock.pass(10);
  expect(namesIn(ben)).toEqual(['Ben']);
});

test('leaving waits three seconds for a relay that never answers, but the goodbye has been sent by then', async () => {
  const world = createWorld();
  const published = vi.fn((_event: NostrEvent) => new Promise(() => {}));
  const ann = openSession(world, 'Ann', { device: { transport: { ...world.relay.connect(), publish: published } } });
  await ann.join();
  await world.clock.pass(1000);
  const gone = vi.fn();
  const before = published.mock.calls.length;
  void ann.leave().then(gone);
  expect(published.mock.calls.slice(before).map(([{ kind }]) => kind)).toEqual([ROSTER]);
  await world.clock.pass(2999);
  expect(gone).not.toHaveBeenCalled();
  await world.clock.pass(1);
  expect(gone).toHaveBeenCalled();
});

test('where agents must belong to a member, one is present only while its owner is', async () => {
  const world = createWorld();
  const owner = generateDeviceKeys();
  const policy = { tier: 'open', agents: 'owned-by-members' } as const;
  const ann = openSession(world, 'Ann', { room: { policy } });
  const ben = openSession(world, 'Ben', {
    room: { policy },
    person: { identity: localIdentity(owner.secretKey) },
  });
  await ann.join();
  await world.clock.pass(1000);

  const [agent, device] = [generateDeviceKeys(), generateDeviceKeys()];
  const now = () => nowSeconds(world.clock);
  const terms = { roomId, now: now(), expiresAt: now() + 600, devicePubkey: device.pubkey };
  const credential = await createDeviceCredential({ ...terms, identity: localIdentity(agent.secretKey) });
  const term = { agent: agent.pubkey, principal: owner.pubkey, issuedAt: now(), expiresAt: now() + 600 };
  const words = ['quendle/v1/agent-owner', term.agent, term.principal, term.issuedAt, term.expiresAt, ''].join(':');
  const attestation = { ...term, sig: signDigest(sha256(words), owner.secretKey) };
  const say = async (proof?: typeof attestation) => {
    const scribe = {
      participant: agent.pubkey,
      device: device.pubkey,
      credential,
      agent: true,
      name: 'Scribe',
    } as const;
    const entry = { ...scribe, updatedAt: now(), tracks: [], claims: new Map(), owner: proof };
    const epoch = deriveEpoch({ secret, epoch: 0 });
    await world.relay.connect().publish(sealRosterEntry(entry, { epoch, deviceSk: device.secretKey }));
    await world.clock.pass(1000);
  };
  await say(attestation);
  expect(namesIn(ann)).toEqual(['Ann']);
  await ben.join();
  await world.clock.pass(1000);
  await say();
  expect(namesIn(ann)).toEqual(['Ann', 'Ben']);
  await say(attestation);
  expect(namesIn(ann)).toEqual(['Ann', 'Ben', 'Scribe']);
  await ben.leave();
  await world.clock.pass(6000);
  expect(namesIn(ann)).toEqual(['Ann']);
});

test('where people need a proof to enter, it travels with every entry', async () => {
  const world = createWorld();
  const issuerSk = new Uint8Array(32).fill(9);
  const policy = { tier: 'kith', admitted: [publicKeyOf(issuerSk)] } as const;
  const enter = (name: string, isVouchedFor = true) => {
    const personSk = generateDeviceKeys().secretKey;
    const terms = { tier: 'kith', participant: publicKeyOf(personSk), roomId } as const;
    const proof = issueRozudovProof({ ...terms, expiresAt: nowSeconds(world.clock) + 3600 }, issuerSk);
    const person = { identity: localIdentity(personSk), ...(isVouchedFor && { proof }) };
    return openSession(world, name, { room: { policy }, person });
  };
  const [ann, ben] = [enter('Ann'), enter('Ben')];
  for (const session of [ann, ben]) await session.join();
  await expect(enter('Cid', false).join()).rejects.toThrow('no rozudov proof');
  await world.clock.pass(1000);
  expect(ben.participants().map(({ name }) => name)).toEqual(['Ben', 'Ann']);
  await ann.chat.send('Who brings the tea?');
  await world.clock.pass(1000);
  expect(ben.texts()).toEqual(['Ann: Who brings the tea?']);
});

test('a name that a person has said on one device stays when another one comes with the name before', async () => {
  const world = createWorld();
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const nameAt = world.clock.nowMs();
  const [ben, desk] = [openSession(world, 'Ben'), openSession(world, 'Ann', { person: { identity, nameAt } })];
  for (const session of [ben, desk]) await session.join();
  await world.clock.pass(3000);
  desk.setDisplayName('Ann Miller');
  await world.clock.pass(3000);
  const laptop = openSession(world, 'Ann', { person: { identity, nameAt } });
  await laptop.join();
  await world.clock.pass(3000);
  expect([ben, desk, laptop].map((session) => namesIn(session).toSorted())).toEqual(
    Array.from({ length: 3 }, () => ['Ann Miller', 'Ben']),
  );
  await desk.leave();
  await world.clock.pass(3000);
  expect(namesIn(ben)).toEqual(['Ben', 'Ann Miller']);
  for (const session of [ben, laptop]) await session.leave();
});

test('a name that a person has said stays when a computer with an earlier version comes with the name before, as if it were new', async () => {
  const world = createWorld();
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const nameAt = world.clock.nowMs() - 60_000;
  const [ben, desk] = [openSession(world, 'Ben'), openSession(world, 'Ann Miller', { person: { identity, nameAt } })];
  for (const session of [ben, desk]) await session.join();
  await world.clock.pass(3000);

  const { secretKey: deviceSk, pubkey: device } = generateDeviceKeys();
  const now = nowSeconds(world.clock);
  const terms = { identity, devicePubkey: device, roomId, now, expiresAt: now + 600 };
  const laptop = {
    participant: identity.pubkey,
    device,
    credential: await createDeviceCredential(terms),
    sid: '0a1b2c3d',
    updatedAt: now,
    name: 'Ann',
    nameAt: now * 1000,
    tracks: [],
    claims: new Map(),
  };
  await world.relay.connect().publish(sealRosterEntry(laptop, { epoch: deriveEpoch({ secret, epoch: 0 }), deviceSk }));
  await world.clock.pass(3000);
  expect(ben.participants()).toMatchObject([{ name: 'Ben' }, { name: 'Ann Miller', devices: { length: 2 } }]);
  expect(namesIn(desk)).toEqual(['Ann Miller', 'Ben']);
});
