import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { fromHex } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { ROOM_EVENT_KINDS as KINDS } from '../kinds.ts';
import { deriveEpoch, type EpochKey } from '../room-keys.ts';
import { requestRoomEpoch } from './epoch-asker.ts';
import {
  authority,
  authorityKeys,
  bytesFrom,
  createMember,
  type Epochs,
  type Member,
  openEpochs,
  roomId,
  roomKey,
  roomSecret,
} from './epochs-fixture.ts';
import { requestMemberEpochs } from './member-epoch-asker.ts';
import { hostMemberEpochs, type MemberEpochHostOptions } from './member-epoch-host.ts';
import {
  decodeMemberEpochGrant,
  type EpochLink,
  type ExpectedMemberGrant,
  encodeMemberEpochGrant,
  encodeMemberEpochRequest,
} from './member-epoch-wire.ts';
import { encodeRekeyEvent, type Rekey, type RekeyRecipient } from './rekey-writer.ts';

const dan = 'dd'.repeat(32);
const requestId = 'ab'.repeat(32);

/** Sends these links to the member, and gives what they read: the same, whether relays have shown them the rekeys or not. */
function handOn(
  { device, participant }: Member,
  links: readonly EpochLink[],
  expected: Partial<ExpectedMemberGrant> & { readonly now: number },
) {
  const rekeys = links.map(({ rekey }) => rekey);
  const answers = [null, [], rekeys.map(({ id }) => id)].map((seen) => {
    const terms = { roomId, device: device.pubkey, request: requestId, links, now: nowSeconds(createFakeClock()) };
    const grant = encodeMemberEpochGrant({ ...terms, seen });
    return decodeMemberEpochGrant(grant ?? expect.fail(), {
      roomId,
      authority,
      deviceSk: device.secretKey,
      sealSks: [],
      participant,
      requests: [requestId],
      seen: rekeys.filter(({ id }) => seen?.includes(id)),
      current: deriveEpoch({ secret: roomSecret, epoch: 0 }),
      removed: [],
      ...expected,
    });
  });
  for (const answer of answers) expect(answer).toEqual(answers[0]);
  return answers[0] ?? null;
}

function createRoom(changes: readonly Partial<Rekey>[] = [{}, { removed: [dan], members: [authority] }, {}]) {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const epochs = openEpochs(nowSeconds(clock) - 3600, changes);

  /** An up-to-date member, except for the changes in `has`. */
  function openHost(
    { device }: Member,
    random: number,
    has: Epochs = epochs,
    more: Partial<MemberEpochHostOptions> = {},
  ) {
    const linkAt = (epoch: number) => has.links.find((link) => link.epoch === epoch);
    return hostMemberEpochs({
      transport: relay.connect(),
      clock,
      random: () => random,
      roomId,
      roomKey,
      authority,
      deviceSk: device.secretKey,
      current: () => has.links.at(-1) ?? null,
      secretAt: (epoch) => linkAt(epoch)?.secret,
      rekeyAt: (epoch) => linkAt(epoch)?.rekey,
      removed: () => new Set(),
      known: () => true,
      closed: () => false,
      credentialFor: () => null,
      ...more,
    });
  }

  function request(
    { device, seal, credential }: Member,
    current = epochs.keys[0] as EpochKey,
    timeoutMs = 30_000,
    seen: readonly NostrEvent[] = [],
  ) {
    const common = { transport: relay.connect(), clock, roomId, roomKey, authority, credential };
    const keys = { deviceSk: device.secretKey, sealSks: () => [seal.secretKey] };
    const options = { ...common, ...keys, current: () => current, removed: () => [], seen: () => seen };
    const answer = requestRoomEpoch({ ...options, timeoutMs, members: requestMemberEpochs(options) });
    answer.catch(() => {}); // the test looks at the result only after time has passed
    return answer;
  }
  const grants = () => relay.events.filter(({ kind }) => kind === KINDS.MEMBER_EPOCH_GRANT);
  const member = () => createMember(nowSeconds(clock));
  return { clock, relay, epochs, openHost, request, grants, member };
}

test('any member brings a device up to date while the authority is away', async () => {
  const { clock, epochs, openHost, request, grants, member } = createRoom();
  const [ann, ben, cat] = [await member(), await member(), await member()];
  openHost(ben, 0.1);
  openHost(cat, 0.9);
  openHost(ann, 0);
  const answer = request(ann);
  await clock.pass(3000);
  const [one, two, three] = epochs.links as [EpochLink, EpochLink, EpochLink];
  expect(await answer).toEqual({
    epoch: 3,
    secret: three.secret,
    removed: [dan],
    members: [authority],
    passed: [
      { epoch: 1, secret: one.secret, leftAt: two.rekey.created_at },
      { epoch: 2, secret: two.secret, leftAt: three.rekey.created_at },
    ],
    rekeys: [one.rekey, two.rekey, three.rekey],
  });
  // the slower member saw the answer and held back
  expect(grants()).toHaveLength(1);
});

test('a member answers the second request, whoever claims to have answered the first', async () => {
  const { clock, relay, epochs, openHost, request, grants, member } = createRoom();
  const [ann, ben] = [await member(), await member()];
  openHost(ben, 0.5);
  const answer = request(ann);
  await clock.pass(500);
  const links = { links: epochs.links, seen: null };
  const useless = { roomId, device: ann.device.pubkey, request: dan, ...links, now: nowSeconds(clock) };
  await relay.connect().publish(encodeMemberEpochGrant(useless) ?? expect.fail());
  await clock.pass(3000);
  expect(grants()).toHaveLength(1);
  await clock.pass(4000);
  expect((await answer).epoch).toBe(3);
});

test('a member sends only secrets that the asking device will accept', async () => {
  const room = createRoom();
  const { clock, epochs, openHost, request, grants, member } = room;
  const [ann, ben, cat] = [await member(), await member(), await member()];
  // the authority sent two rekeys for epoch 3, and this member followed the other one
  const last = epochs.links[2] as EpochLink;
  openHost(ben, 0, { ...epochs, links: [...epochs.links.slice(0, 2), { ...last, secret: bytesFrom(9) }] });
  // this member must not help people who have not been admitted
  openHost(cat, 0, epochs, { removed: () => new Set([dan]), known: () => false });
  const answer = request(ann);
  await clock.pass(30_000);
  await expect(answer).rejects.toThrow('its keeper is not answering');
  expect(grants()).toHaveLength(0);
});

test('a grant has at most 32 epochs', async () => {
  const { clock, epochs, openHost, request, member } = createRoom(Array.from({ length: 33 }, () => ({})));
  const [ann, ben, cat] = [await member(), await member(), await member()];
  openHost(cat, 0);
  const [answer, none] = [request(ann, epochs.keys[1]), request(ben, epochs.keys[0])];
  await clock.pass(30_000);
  expect(await answer).toMatchObject({ epoch: 33 });
  await expect(none).rejects.toThrow();
});

test('a grant that is larger than relays accept is sent in parts', async () => {
  const members = Array.from({ length: 200 }, (_, index) => index.toString(16).padStart(64, '0'));
  const room = createRoom([{ members }, { members }, { members }]);
  const { clock, relay, epochs, openHost, request, grants, member } = room;
  const [ann, ben, cat] = [await member(), await member(), await member()];
  openHost(ben, 0);
  const slower = openHost(cat, 0.5);
  for (const [have, given] of [
    [0, 2],
    [2, 3],
  ] as const) {
    const answer = request(ann, epochs.keys[have]);
    await clock.pass(1000);
    expect(await answer).toMatchObject({ epoch: given });
  }
  // in a large room, hundreds of members would send each part
  expect(grants()).toHaveLength(2);
  slower.close();
  // older versions ask again and again for all of it
  const { credential, device } = ann;
  const older = { roomId, roomKey, authority, credential, deviceSk: device.secretKey, have: 0, seen: null };
  for (let times = 0; times < 5; times++) {
    await relay.connect().publish(encodeMemberEpochRequest({ ...older, now: nowSeconds(clock) }));
    await clock.pass(4000);
  }
  expect(grants()).toHaveLength(3);
});

test('a member hands on the key of a room of any size, and only names the rekeys that the device has', async () => {
  const people = Array.from({ length: 900 }, (_, index) => index.toString(16).padStart(64, '0'));
  const change = {
    members: people.slice(0, 500),
    removedBefore: people.slice(500),
    recipients: [] as RekeyRecipient[],
  };
  for (const device of people.slice(0, 60))
    change.recipients.push({ device: publicKeyOf(fromHex(`1${device.slice(1)}`)) });
  const { clock, epochs, openHost, request, grants, member } = createRoom([change, change]);
  const [ann, ben] = [await member(), await member()];
  openHost(ben, 0);
  const rekeys = epochs.links.map(({ rekey }) => rekey);
  for (const [seen, epoch, longest] of [
    [[], 1, 65_000],
    [rekeys, 2, 1500],
  ] as const) {
    const answer = request(ann, undefined, undefined, seen);
    await clock.pass(100);
    expect(await answer).toMatchObject({ epoch, members: change.members, rekeys: rekeys.slice(0, epoch) });
    expect(JSON.stringify(grants().at(-1)).length).toBeLessThan(longest);
  }
});

test('a device trusts no member: it refuses everything that does not follow from the authority’s rekeys', async () => {
  const { clock, epochs, member } = createRoom();
  const now = nowSeconds(clock);
  const ann = await member();
  const [one, two, three] = epochs.links as [EpochLink, EpochLink, EpochLink];
  const before = epochs.keys[2] as EpochKey;
  const last = (changes: Partial<Rekey>): EpochLink => {
    const { epoch, secret } = three;
    const common = { roomId, authoritySk: authorityKeys.secretKey, recipients: [], removed: [], commit: true };
    const rekey = encodeRekeyEvent({ ...common, current: before, next: { epoch, secret }, now, ...changes });
    return { epoch, secret, rekey };
  };
  const read = (links: readonly EpochLink[], changes: object = {}) => handOn(ann, links, { now, ...changes });
  expect(read(epochs.links)?.epoch).toBe(3);
  expect(read([one, two, last({})])?.epoch).toBe(3);

  const wrong: [string, ReturnType<typeof read>][] = [
    ['a wrong secret in the middle', read([one, { ...two, secret: bytesFrom(9) }, three])],
    ['a wrong last secret', read([one, two, { ...three, secret: bytesFrom(9) }])],
    ['a last rekey that promises nothing', read([one, two, last({ commit: false })])],
    ['a rekey that removes the one who asks', read([one, two, last({ removed: [ann.participant] })])],
    ['a rekey that closes the room', read([one, two, last({ closed: true })])],
    ['a rekey of somebody else', read(epochs.links, { authority: dan })],
    ['not from the epoch that the device has', read([two, three])],
    ['an answer to another request', read(epochs.links, { requests: [dan] })],
    ['an old answer', read(epochs.links, { now: now + 91 })],
  ];
  for (const [name, grant] of wrong) expect(grant, name).toBeNull();
});

test('a device without the earlier keys trusts no member either', async () => {
  const past = nowSeconds(createFakeClock()) - 40 * 24 * 3600;
  const changes = [{}, { removed: [dan] }, { removedBefore: [dan], now: past }, { removedBefore: [dan] }];
  const { clock, epochs, member } = createRoom(changes);
  const now = nowSeconds(clock);
  const ann = await member();
  const [one, two, three, four] = epochs.links as [EpochLink, EpochLink, EpochLink, EpochLink];
  const read = (links: EpochLink | readonly EpochLink[], changes: object = {}) =>
    handOn(ann, [links].flat(), { now, ...changes });
  expect(read(three)).toMatchObject({ epoch: 3, secret: three.secret, removed: [dan], passed: [] });
  const wrong: [string, ReturnType<typeof read>][] = [
    ['a wrong secret', read({ ...three, secret: bytesFrom(9) })],
    ['a wrong secret before one with a notice for newcomers', read([one, { ...two, secret: bytesFrom(9) }, three])],
    ['without what was said in the last month', read(four)],
    ['the number of another epoch', read({ ...three, epoch: 2 })],
    ['a rekey without a notice for newcomers', read(two)],
    ['the one who asks was removed earlier', read(three, { participant: dan })],
    ['a rekey of somebody else', read(three, { authority: dan })],
    ['not after the epoch that the device has', read(three, { current: epochs.keys[3] })],
  ];
  for (const [name, grant] of wrong) expect(grant, name).toBeNull();
});

test('a device to which relays show no change takes the present epoch with the sixteen before it, and no fewer', async () => {
  const { clock, epochs, member } = createRoom(Array.from({ length: 18 }, () => ({ removedBefore: [dan] })));
  const ann = await member();
  const read = (first: number) => handOn(ann, epochs.links.slice(first - 1), { now: nowSeconds(clock) });
  expect(read(2)?.passed).toHaveLength(16);
  expect(read(3)).toBeNull();
});

test('members who have forgotten the earlier secrets bring a device up to date, with what was said in the last month', async () => {
  const past = nowSeconds(createFakeClock()) - 3600;
  const change = (days: number, removed: readonly string[], removedBefore: readonly string[]): Partial<Rekey> => ({
    now: past - days * 24 * 3600,
    removed,
    removedBefore,
    members: [authority],
  });
  const cid = 'cc'.repeat(32);
  const room = createRoom([
    change(90, [dan], []),
    change(60, [], [dan]),
    change(20, [cid], [dan]),
    change(1, [], [cid, dan]),
  ]);
  const { clock, epochs, openHost, request, grants, member } = room;
  const [ann, ben, eve] = [await member(), await member(), await member()];
  const forgetful: Epochs = { ...epochs, links: epochs.links.slice(1) };
  // the device could not tell that removed members have the key as well
  const exposed = openHost(ben, 0, forgetful, { exposed: () => true });
  void request(ann, undefined, 5000);
  await clock.pass(5000);
  expect(grants()).toEqual([]);
  exposed.close();

  openHost(ben, 0, forgetful);
  const answer = request(ann);
  await clock.pass(3000);
  const [, two, three, four] = epochs.links as [EpochLink, EpochLink, EpochLink, EpochLink];
  expect(await answer).toEqual({
    epoch: 4,
    secret: four.secret,
    removed: [cid, dan],
    members: [authority],
    passed: [
      { epoch: 2, secret: two.secret, leftAt: three.rekey.created_at },
      { epoch: 3, secret: three.secret, leftAt: four.rekey.created_at },
    ],
    rekeys: [two.rekey, three.rekey, four.rekey],
  });

  // a member who still has all of them goes first
  openHost(eve, 0.9);
  const whole = request(await member());
  await clock.pass(3000);
  expect((await whole).passed).toHaveLength(3);
  expect(grants()).toHaveLength(2);
});

test('a member whom a removed one gave a key that lost to another still brings a device up to date', async () => {
  const past = nowSeconds(createFakeClock()) - 40 * 24 * 3600;
  const room = createRoom([{}, { removedBefore: [dan], now: past }, { removedBefore: [dan] }]);
  const { clock, epochs, openHost, request, member } = room;
  const [first, ...later] = epochs.links as [EpochLink, ...EpochLink[]];
  openHost(await member(), 0, { ...epochs, links: [{ ...first, secret: bytesFrom(9) }, ...later] });
  const answer = request(await member());
  await clock.pass(30_000);
  expect(await answer).toMatchObject({ epoch: 3, passed: [{ epoch: 2 }] });
});

test('an answer is accepted for the latest sixteen requests', async () => {
  const { clock, relay, epochs, request, member } = createRoom();
  const ann = await member();
  let epoch = 0;
  void request(ann, epochs.keys[0], 90_000).then((grant) => {
    epoch = grant.epoch;
  });
  await clock.pass(66_000);
  const requests = relay.events.filter(({ kind }) => kind === KINDS.MEMBER_EPOCH_REQUEST);
  expect(requests).toHaveLength(17);
  for (const [index, answered] of [0, 3].entries()) {
    const terms = { roomId, device: ann.device.pubkey, links: epochs.links, seen: [], now: nowSeconds(clock) };
    const grant = encodeMemberEpochGrant({ ...terms, request: requests[index]?.id ?? '' });
    await relay.connect().publish(grant ?? expect.fail());
    await clock.pass(1);
    expect(epoch).toBe(answered);
  }
});
