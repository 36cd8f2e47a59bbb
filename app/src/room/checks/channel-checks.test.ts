import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createSharedStore } from '../../records/stores.ts';
import { type ChannelCheck, createChannelChecks } from './channel-checks.ts';
import {
  type CheckAcceptance,
  type CheckRequest,
  type CheckReveal,
  checkWords,
  commitmentTo,
  messageHash,
} from './check-messages.ts';

const hex = (length: number, first: number, step = 1) =>
  Array.from({ length }, (_, index) => (first + index * step).toString(16).padStart(2, '0')).join('');
const [ANN, BEN, EVE] = [1, 2, 3].map((byte) => publicKeyOf(new Uint8Array(32).fill(byte))) as [string, string, string];
const ROOM = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
const T = 1_767_225_600;

test('the same exchange gives the same words everywhere', () => {
  const between = { v: 1, id: hex(16, 0x11, 0), context: ROOM, from: ANN, to: BEN } as const;
  const [annNonce, benNonce] = [hex(32, 0), hex(32, 32)];
  const commitment = commitmentTo(annNonce, between);
  const request: CheckRequest = {
    ...between,
    createdAt: T,
    type: 'channel-check-request',
    expiresAt: T + 600,
    commitment,
  };
  const requestHash = messageHash(request);
  const acceptance: CheckAcceptance = {
    ...between,
    from: BEN,
    to: ANN,
    createdAt: T + 5,
    type: 'channel-check-accept',
    requestHash,
    nonce: benNonce,
  };
  const acceptanceHash = messageHash(acceptance);
  const reveal: CheckReveal = {
    ...between,
    createdAt: T + 9,
    type: 'channel-check-reveal',
    requestHash,
    acceptanceHash,
    nonce: annNonce,
  };
  expect([commitment, requestHash, acceptanceHash]).toEqual([
    'c690930c3421e8535c83178508c4cf229d1abdcbbe9e135e5131b6d6091f8bd1',
    '9e2ae43c0235432b1d704305d7882ce84430ec50d92779c16e11b8b303fcf5d4',
    '60f83c6ce8455d8516faf7f045488afde3de1b7d738d364cb079a9c451bbc575',
  ]);
  expect([...checkWords(reveal)].sort()).toEqual(
    [
      [ANN, 'twinkle cargo internet'],
      [BEN, 'peacock iris gymnast'],
    ].sort(),
  );
});

/** People in one room, whose clocks may differ. What somebody says waits until `arrives`. */
function setUp(clocks: Readonly<Record<string, number>> = {}) {
  const said: [string, string][] = [];
  const blocked = new Set<string>();
  const line = { isBroken: false };
  const person = (own: string) => {
    const clock = createFakeClock((T + (clocks[own] ?? 0)) * 1000);
    const checks = createChannelChecks({
      roomId: ROOM,
      own,
      clock,
      store: createSharedStore(createMemoryStore()),
      lock: (_name, work) => work(),
      isBlocked: (participant) => blocked.has(participant),
      async send(text) {
        if (line.isBroken) throw new Error('No relay took it.');
        said.push([own, text]);
      },
    });
    return { ...checks, clock, latest: (peer: string) => checks.with(peer).at(-1) as ChannelCheck };
  };
  const people = new Map([ANN, BEN, EVE].map((own) => [own, person(own)]));
  const [ann, ben, eve] = [...people.values()] as [
    ReturnType<typeof person>,
    ReturnType<typeof person>,
    ReturnType<typeof person>,
  ];
  async function arrives(change = (text: string) => text) {
    for (const [from, text] of said.splice(0))
      for (const each of people.values()) await each.receive(from, change(text));
  }
  return { ann, ben, eve, arrives, said, blocked, line };
}
const idOf = ({ request }: ChannelCheck) => request.id;

test.each([-30, 0, 30])('both read the same words, with a clock that is %i s off', async (off) => {
  const { ann, ben, eve, arrives } = setUp({ [BEN]: off });
  await ann.start(BEN);
  await arrives();
  expect([ben.with(ANN).length, eve.with(ANN).length, ben.wordsOf(ben.latest(ANN))]).toEqual([1, 0, null]);
  await expect(ben.confirm(idOf(ben.latest(ANN)))).rejects.toThrow('The exchange is not complete');
  await ben.accept(idOf(ben.latest(ANN)));
  await arrives();
  await arrives();
  const [hers, his] = [ann.wordsOf(ann.latest(BEN)), ben.wordsOf(ben.latest(ANN))];
  expect(hers?.youSay).toMatch(/^\w+ \w+ \w+$/);
  expect(his).toEqual({ youSay: hers?.theySay, theySay: hers?.youSay });
  await ben.confirm(idOf(ben.latest(ANN)));
  expect(ben.latest(ANN).checkedAt).toBe(nowSeconds(ben.clock));
});

test('only the two people of a check can take part, and the first answer counts', async () => {
  const { ann, ben, eve, arrives, said } = setUp();
  await ann.start(BEN);
  const [[, request]] = said as [[string, string]];
  await eve.receive(ANN, request);
  await ben.receive(EVE, request);
  expect([eve.with(ANN), ben.with(ANN)]).toEqual([[], []]);
  await arrives();
  await ben.accept(idOf(ben.latest(ANN)));
  const [[, acceptance]] = said as [[string, string]];
  await arrives();
  // his other device answers as well
  await ann.receive(BEN, JSON.stringify({ ...JSON.parse(acceptance), nonce: 'ab'.repeat(32) }));
  // whoever reveals another number than the one promised chooses the words
  await arrives((text) => JSON.stringify({ ...JSON.parse(text), nonce: 'cd'.repeat(32) }));
  expect([ann.wordsOf(ann.latest(BEN)) !== null, ben.wordsOf(ben.latest(ANN))]).toEqual([true, null]);
});

test('what did not leave leaves later, and what ran out makes room', async () => {
  const { ann, ben, arrives, line, blocked } = setUp();
  line.isBroken = true;
  await expect(ann.start(BEN)).rejects.toThrow('No relay took it.');
  line.isBroken = false;
  await ann.start(BEN);
  await arrives();
  expect([ann.with(BEN).length, ben.with(ANN).length]).toEqual([1, 1]);
  await ben.decline(idOf(ben.latest(ANN)));
  await expect(ben.accept(idOf(ben.latest(ANN)))).rejects.toThrow('This check cannot be accepted');

  for (let index = 0; index < 40; index++) {
    await ann.clock.pass(601_000);
    await ben.clock.pass(601_000);
    await ann.start(BEN);
    await arrives();
  }
  expect([ann.with(BEN).length, ben.with(ANN).length]).toEqual([1, 1]);
  blocked.add(BEN);
  await expect(ann.start(BEN)).rejects.toThrow('Invalid check recipient');
});

test('a member who asks under many names keeps no other from asking, and ends no check that has begun', async () => {
  const { ann, ben, arrives } = setUp();
  await ann.start(BEN);
  await arrives();
  await ben.accept(idOf(ben.latest(ANN)));
  const names = Array.from({ length: 20 }, (_, index) => publicKeyOf(new Uint8Array(32).fill(index + 10)));
  const request = (from: string, id: number): CheckRequest => ({
    v: 1,
    id: hex(16, id, 0),
    context: ROOM,
    from,
    to: BEN,
    createdAt: T + id,
    type: 'channel-check-request',
    expiresAt: T + id + 600,
    commitment: 'ab'.repeat(32),
  });
  const requests = names.flatMap((name, index) => [0, 1, 2].map((more) => request(name, 3 * index + more)));
  for (const each of requests) await ben.receive(each.from, JSON.stringify(each));

  const waiting = names.flatMap(ben.with).map(idOf);
  expect(waiting).toEqual(
    requests
      .filter((_, index) => index % 3 > 0)
      .map(({ id }) => id)
      .slice(-16),
  );
  await ben.start(EVE);
  await arrives();
  await arrives();
  expect([ben.with(EVE).length, ben.wordsOf(ben.latest(ANN)) !== null]).toEqual([1, true]);
});
