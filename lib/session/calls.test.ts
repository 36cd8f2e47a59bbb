import { expect, test, vi } from 'vitest';
import { toHex } from '../crypto/bytes.ts';
import { hkdfSha256 } from '../crypto/hash.ts';
import { decryptNip44 } from '../crypto/nip44.ts';
import { nowSeconds } from '../flow/clock.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { ROOM_EVENT_KINDS } from '../room/kinds.ts';
import { deriveRoom } from '../room/room-keys.ts';
import { callsAmong, peopleHere } from './people-view.ts';
import { authoritySk, createWorld, openSession, secret, type World } from './session-fixture.ts';

/** Returns the bells since the last call. */
function createBellWatch({ relay, clock }: World) {
  const key = hkdfSha256(deriveRoom(secret).roomKey, 'quendle/v1/call-bell-key');
  let heard = 0;
  return async () => {
    await clock.pass(0);
    const bells = relay.events.filter(({ kind }) => kind === ROOM_EVENT_KINDS.CALL_BELL).slice(heard);
    heard += bells.length;
    return bells.map(({ content }) => JSON.parse(decryptNip44(content, key)).state);
  };
}

test('a member who enters or leaves a call rings, unless others have been on it for a while', async () => {
  const world = createWorld();
  const [ann, ben, cid] = [openSession(world, 'Ann'), openSession(world, 'Ben'), openSession(world, 'Cid')];
  for (const session of [ann, ben, cid]) await session.join();
  await world.clock.pass(1000);
  const bells = createBellWatch(world);
  const call = (digit: string) => ({ id: digit.repeat(32), since: nowSeconds(world.clock) });

  const first = call('a');
  ann.calls.setCall(first);
  expect(await bells()).toEqual(['start']);
  await world.clock.pass(119_000);
  ben.calls.setCall(first);
  expect(await bells()).toEqual(['answer']);
  await world.clock.pass(2000);
  cid.calls.setCall({ ...first, since: nowSeconds(world.clock) });
  expect(await bells()).toEqual([]);
  expect(ann.participants().map(({ call }) => call?.since)).toEqual([first.since, first.since, first.since + 121]);

  ann.calls.setCall(call('b'));
  expect(await bells()).toEqual(['start']);
  ben.calls.setCall(null);
  expect(await bells()).toEqual([]);
  await cid.leave();
  expect(await bells()).toEqual(['end']);
  ann.calls.setCall(null);
  expect(await bells()).toEqual(['end']);
});

test('a person with two devices on two calls is on the one that they entered last', () => {
  const [ann, ben, cid] = ['1', '2', '3'].map((digit) => digit.repeat(64)) as [string, string, string];
  const on = (participant: string, id: string, since: number, updatedAt: number) => ({
    participant,
    device: `${id}${participant}`,
    updatedAt,
    tracks: [],
    claims: new Map(),
    call: { id, since },
  });
  const [desk, phone] = [on(ann, 'a', 100, 500), on(ann, 'b', 200, 300)];
  for (const entries of [
    [desk, phone],
    [phone, desk],
  ]) {
    expect(peopleHere(entries)[0]?.call).toMatchObject({ id: 'b', since: 200, devices: [{ callProfile: 1 }] });
  }
  const calls = callsAmong(peopleHere([desk, phone, on(ben, 'c', 50, 1), on(cid, 'b', 150, 1)]));
  expect(calls.map(({ id, since, participants }) => [id, since, participants.length])).toEqual([
    ['b', 150, 2],
    ['c', 50, 1],
  ]);
});

test('the microphone belongs to the device that claimed it last', async () => {
  const world = createWorld();
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const [desk, phone, ben] = [
    openSession(world, 'Ann', { person: { identity } }),
    openSession(world, 'Ann', { person: { identity } }),
    openSession(world, 'Ben'),
  ];
  for (const session of [desk, phone, ben]) await session.join();
  await world.clock.pass(1000);
  const holder = () => ben.participants()[1]?.mic;
  const claim = async ({ calls }: typeof desk, at = calls.nextRoleClaim('mic')) => {
    calls.advertise([{ trackId: 'one', role: 'mic' }], new Map([['mic', at]]));
    await world.clock.pass(0);
    return holder();
  };
  const first = await claim(desk);
  const second = await claim(phone);
  expect(second).not.toBe(first);
  expect(await claim(desk)).toBe(first);

  const now = nowSeconds(world.clock);
  await claim(phone, now + 59);
  expect(desk.calls.nextRoleClaim('mic')).toBe(now + 60);
  phone.calls.advertise([], new Map([['mic', now + 60]]));
  await world.clock.pass(0);
  expect(() => desk.calls.nextRoleClaim('mic')).toThrow('Device clocks disagree');
});

test('servers for calls are offered to the room, and the newest offer of a device counts', async () => {
  const world = createWorld();
  const [ann, ben] = [openSession(world, 'Ann'), openSession(world, 'Ben')];
  await expect(ann.descriptors.offer({})).rejects.toThrow('join the room before publishing its descriptor');
  await Promise.all([ann.join(), ben.join()]);
  const heard = vi.fn();
  ben.descriptors.onChange(heard);
  for (const url of ['wss://one.example/', 'wss://two.example/']) {
    await ann.descriptors.offer({ forwarders: [{ url }] });
    await world.clock.pass(1000);
  }
  expect(ben.descriptors.all()).toMatchObject([{ forwarders: [{ url: 'wss://two.example/' }], iceServers: [] }]);
  expect(heard).toHaveBeenCalledTimes(2);
});

test('the key of a call’s media changes with the room’s key', async () => {
  const world = createWorld();
  const [ann, ben] = [openSession(world, 'Ann', { room: { authoritySk } }), openSession(world, 'Ben')];
  await Promise.all([ann.join(), ben.join()]);
  const [annsKeys, bensKeys] = [ann, ben].map(({ calls }) => {
    const keys: string[] = [];
    calls.followKey((key) => keys.push(toHex(key)));
    return keys;
  });
  await ann.rekey({ scheduled: true });
  await world.clock.pass(1000);
  expect(new Set(annsKeys).size).toBe(2);
  expect(bensKeys).toEqual(annsKeys);
});

test('a profile is seen by members who are present and by those who come later', async () => {
  const world = createWorld();
  const personSk = generateDeviceKeys().secretKey;
  const identity = localIdentity(personSk);
  const profile = async (name: string) => ({
    event: await identity.signEvent({
      kind: 0,
      created_at: nowSeconds(world.clock),
      tags: [],
      content: JSON.stringify({ name }),
    }),
  });
  const [ann, ben, cid] = [
    openSession(world, 'Ann', { person: { identity } }),
    openSession(world, 'Ben'),
    openSession(world, 'Cid'),
  ];
  const seenBy = (session: typeof ann) => session.profileOf(ann.participant)?.event.content;
  const old = await profile('Ann');
  expect(() => ann.shareProfile(old)).toThrow('Profile sharing is unavailable in this room.');
  await Promise.all([ann.join(), ben.join()]);
  await world.clock.pass(1000);
  ann.shareProfile(await profile('Ann Lee'));
  await world.clock.pass(0);
  expect(seenBy(ben)).toBe('{"name":"Ann Lee"}');
  await cid.join();
  await world.clock.pass(1000);
  expect(seenBy(cid)).toBe('{"name":"Ann Lee"}');
  expect(() => ann.shareProfile(old)).toThrow('Use your current signed kind 0.');
  expect(() => ben.shareProfile(old)).toThrow('Use your current signed kind 0.');
});
