import { expect, test, vi } from 'vitest';
import { nowSeconds } from '../flow/clock.ts';
import { type NostrEvent, signEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { createDeviceCredential } from '../room/credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { KINDS } from '../room/kinds.ts';
import { authoritySk, createWorld, openSession, roomId, type World } from './session-fixture.ts';
import type { PersonHere, SessionRoom } from './session-options.ts';

const CLOSED = 'This conversation has closed or changed its key.';

const rekey = ({ clock }: World, epoch: string, secretKey: Uint8Array = authoritySk): NostrEvent => {
  const tags = [
    ['d', roomId],
    ['epoch', epoch],
  ];
  return signEvent({ kind: KINDS.ROOM_REKEY, created_at: nowSeconds(clock), tags, content: 'sealed' }, secretKey);
};

test('two people write to each other, in the room and beside it', async () => {
  const world = createWorld();
  const [ann, ben] = [openSession(world, 'Ann'), openSession(world, 'Ben')];
  await Promise.all([ann.join(), ben.join()]);
  await ann.chat.send('Hello');
  await world.clock.pass(1000);
  await ben.chat.send('Hello, Ann');
  await ben.channel('minutes').send('Not for the main chat');
  await world.clock.pass(1000);
  for (const person of [ann, ben]) expect(person.texts()).toEqual(['Ann: Hello', 'Ben: Hello, Ann']);
  expect(ann.channel('minutes').messages()).toHaveLength(0);

  ann.setDisplayName('Anna');
  await ann.chat.send('My whole name');
  await world.clock.pass(1000);
  expect(ben.texts().at(-1)).toBe('Anna: My whole name');
  expect(ann.channel('minutes').messages()).toHaveLength(1);
});

test('a member who left returns with the same credential, without asking their signer, and finds all messages', async () => {
  const world = createWorld();
  const deviceSk = generateDeviceKeys().secretKey;
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const kept: Partial<PersonHere>[] = [];
  const retainCredential = async (resume: NostrEvent, sealSk: Uint8Array) => {
    kept.push({ resume, sealKeys: [sealSk.slice()] });
  };
  const first = openSession(world, 'Ann', { device: { deviceSk }, person: { identity, retainCredential } });
  await first.join();
  await first.chat.send('Back soon');
  await first.leave();
  await expect(first.chat.send('Too late')).rejects.toThrow();
  await expect(first.join()).rejects.toThrow();

  const offline = { pubkey: identity.pubkey, signEvent: () => Promise.reject(new Error('not connected')) };
  const second = openSession(world, 'Ann', { device: { deviceSk }, person: { ...kept[0], identity: offline } });
  await second.join();
  await world.clock.pass(1000);
  expect(second.texts()).toEqual(['Ann: Back soon']);
  await second.chat.send('Here again');

  await world.clock.sleep(12 * 3600 * 1000);
  await expect(second.chat.send('Too old')).rejects.toMatchObject({ reason: 'signer', message: 'not connected' });
});

test('until the relays have answered about newer keys, messages are read at once and sent a little later', async () => {
  const world = createWorld();
  let storedEnd = () => {};
  const slow = (): Transport => {
    const transport = world.relay.connect();
    return {
      ...transport,
      subscribe(filters, onEvent, onStoredEnd) {
        const isRekeys = filters.some(({ kinds }) => kinds?.includes(KINDS.ROOM_REKEY));
        if (isRekeys) storedEnd = () => onStoredEnd?.();
        return transport.subscribe(filters, onEvent, isRekeys ? undefined : onStoredEnd);
      },
    };
  };
  const ann = openSession(world, 'Ann');
  await ann.join();
  await ann.chat.send('Hello');
  await world.clock.pass(1000);

  for (const settle of [async () => storedEnd(), () => world.clock.pass(1000)]) {
    const ben = openSession(world, 'Ben', { device: { transport: slow() } });
    await ben.join();
    const sent = vi.fn();
    const sending = ben.chat.send('Hello, Ann').then(sent);
    await world.clock.pass(500);
    expect([ben.texts()[0], sent.mock.calls.length]).toEqual(['Ann: Hello', 0]);
    await settle();
    await sending;
    await ben.leave();
  }
});

test('once the room has a key that this device lacks, the device still reads and sends nothing more', async () => {
  const world = createWorld();
  const waiting = vi.fn();
  const ann = openSession(world, 'Ann', { on: { waiting } });
  await ann.join();
  await ann.chat.send('Hello');
  const prepared = ann.chat.prepare('In between');

  const publish = world.relay.connect().publish;
  await publish(rekey(world, '0'));
  await publish(rekey(world, '1', generateDeviceKeys().secretKey));
  await publish({ ...rekey(world, '1'), content: 'changed' });
  await world.clock.pass(1000);
  expect(waiting).not.toHaveBeenCalled();

  await publish(rekey(world, '1'));
  await publish(rekey(world, '2'));
  await world.clock.pass(1000);
  await expect(ann.chat.send('Anybody?')).rejects.toThrow(CLOSED);
  await expect(prepared.publish()).rejects.toThrow(CLOSED);
  await expect(ann.publish(prepared.event)).rejects.toThrow(CLOSED);
  await expect(ann.channel('minutes').send('Anybody?')).rejects.toThrow(CLOSED);
  expect(ann.texts()).toEqual(['Ann: Hello']);
  await world.clock.pass(30_000);
  expect(waiting.mock.calls).toEqual([[true, 'unanswered']]);

  // a device that comes later sends nothing at all under the old key, not even events that never wait
  const ben = openSession(world, 'Ben');
  await ben.join();
  await expect(ben.chat.send('Hello, Ann')).rejects.toThrow(CLOSED);
  expect(world.relay.events.filter(({ kind }) => kind === KINDS.CHAT)).toHaveLength(1);
});

test('a person who may not enter, or comes too late, is told so and leaves no trace', async () => {
  const world = createWorld();
  const [now, other] = [nowSeconds(world.clock), localIdentity(generateDeviceKeys().secretKey)];
  const cases: readonly [Partial<SessionRoom>, string][] = [
    [{ endsAt: now }, 'this conference room has ended'],
    [{ policy: { tier: 'open', members: [other.pubkey] } }, 'not a member'],
    [{ policy: { tier: 'kith' } }, 'no rozudov proof'],
  ];
  for (const [room, message] of cases) {
    const session = openSession(world, 'Ann', { room });
    await expect(session.join()).rejects.toThrow(message);
    await expect(session.join()).rejects.toThrow('room admission cancelled');
  }
  expect(world.relay.events).toHaveLength(0);
});

test('a credential from another device opens the room for its person, and only for the device that it names', async () => {
  const world = createWorld();
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const { secretKey: deviceSk, pubkey: devicePubkey } = generateDeviceKeys();
  const now = nowSeconds(world.clock);
  const credential = await createDeviceCredential({ identity, devicePubkey, roomId, now, expiresAt: now + 60 });
  const paired = { credential, identity: undefined };

  const ann = openSession(world, 'Ann', { person: paired, device: { deviceSk } });
  await ann.join();
  await ann.chat.send('From my phone');
  expect(ann.chat.messages()[0]?.participant).toBe(identity.pubkey);
  expect(() => openSession(world, 'Ann', { person: paired })).toThrow('device credential names a different device');
  await world.clock.pass(60_000);
  expect(() => openSession(world, 'Ann', { person: paired, device: { deviceSk } })).toThrow(
    'device credential rejected: expired',
  );
  await expect(ann.chat.send('Still there?')).rejects.toMatchObject({ reason: 'cannot-renew' });
});

test('a blocked member is neither seen nor heard, and the room does not notice it', async () => {
  const world = createWorld();
  const blocked = new Set<string>();
  let changed = () => {};
  const list = {
    has: (participant: string) => blocked.has(participant),
    onChange(listener: () => void) {
      changed = listener;
      return () => {};
    },
  };
  const ann = openSession(world, 'Ann', { person: { blocked: list } });
  const ben = openSession(world, 'Ben');
  await Promise.all([ann.join(), ben.join()]);
  await ben.chat.send('Hello');
  await world.clock.pass(1000);
  const names = () => ann.participants().map(({ name }) => name);
  expect([names(), ann.texts()]).toEqual([['Ann', 'Ben'], ['Ben: Hello']]);

  const said = world.relay.events.length;
  for (const person of [ben, ann]) blocked.add(person.participant);
  changed();
  await world.clock.pass(0);
  expect([names(), ann.texts(), world.relay.events.length]).toEqual([['Ann'], [], said]);
  await ann.chat.send('Is anybody here?');
  await ben.chat.send('I am');
  await world.clock.pass(1000);
  expect(ann.texts()).toEqual(['Ann: Is anybody here?']);
  expect(ann.nextMembers()).toContain(ben.participant);

  // a call relay that Ann lends the room is also for those who come later
  const lent: number[] = [];
  ann.onChange(() => lent.push(ann.relayDevices().length));
  const cid = openSession(world, 'Cid');
  blocked.add(cid.participant);
  await cid.join();
  await world.clock.pass(1000);
  expect([lent, names()]).toEqual([[3], ['Ann']]);

  blocked.clear();
  changed();
  await world.clock.pass(0);
  expect(names()).toEqual(['Ann', 'Ben', 'Cid']);
  expect(ann.texts()).toContain('Ben: Hello');
});
