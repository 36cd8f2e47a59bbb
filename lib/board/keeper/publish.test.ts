import { expect, test, vi } from 'vitest';
import { runAttempt } from '../../flow/attempt.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { KINDS } from '../../session/kit.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { epochKeys, rekeyAfter } from '../epochs/rekey-fixture.ts';
import { createOther } from '../receive/receive-fixture.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { completeKeeperRekey } from './after-win.ts';
import { buildKeeperRekey, cancelKeeperRekey } from './intent.ts';
import { A, B, createKeeperDevice } from './keeper-fixture.ts';
import { publishKeeperRekey } from './publish.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const NAMES = new Map([
  [BOARD_RECORD_KIND, 'record'],
  [KINDS.ROOM_REKEY, 'rekey'],
  [KINDS.GROUP_INVITATION, 'welcome'],
  [KINDS.INVITATION_RETIREMENT, 'retirement'],
]);
const isRekey = ({ kind }: NostrEvent) => kind === KINDS.ROOM_REKEY;

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

/** Ben and Carl write on Ann's board, and she wants Ben off it. */
async function createRemoval() {
  const ann = await createKeeperDevice();
  const [ben, carl] = [await createOther(21), await createOther(22)];
  const first = await ann.open();
  for (const [name, other] of Object.entries({ ben, carl })) {
    expect(await first.receive(other.write(name, 1, NOW + 10))).toMatchObject({ status: 'applied' });
  }
  const change = { kind: 'remove', people: [ben.member.person] } as const;
  return {
    ...ann,
    ben,
    carl,
    first,
    build: ({ needs, run }: typeof first) =>
      run(runAttempt(needs.person, (attempt) => buildKeeperRekey(attempt, needs, change))),
    sentTo: (address: string) =>
      ann.offered.filter(({ relay }) => relay === address).map(({ event }) => NAMES.get(event.kind)),
    counters: () => ann.rows((rows) => rows.get('counters')),
  };
}

test('a removed member is left behind, and all others go on', async () => {
  const { first, build, ben, carl, sentTo, rows, counters } = await createRemoval();
  const { needs, run, receive, session } = first;
  await build(first);
  // Ben types on
  expect(await receive(ben.write('ben', 2, NOW + 20))).toMatchObject({ status: 'staged', reason: 'keeper-rekey' });
  expect(await receive(carl.write('carl', 2, NOW + 20))).toMatchObject({ status: 'applied' });
  expect(await run(publishKeeperRekey(needs))).toEqual({ status: 'adopted', epoch: 1 });
  expect(sentTo(A)).toEqual(['record', 'rekey']);
  expect(await counters()).toMatchObject({ currentEpoch: 1, keeperRekeyHold: null, epochEntry: null });

  await run(completeKeeperRekey(needs));
  expect(sentTo(A)).toEqual(['record', 'rekey', 'welcome', 'retirement']);
  const { closing } = (await rows((all) => all.get('records', 0)))?.view ?? {};
  expect(closing?.keep).toEqual([session.device, carl.member.device].map((key) => key.slice(0, 16)).sort());
  expect(await session.turn([], async ({ doc }) => doc.getMap('meta').toJSON())).toEqual({ ben: 1, carl: 2 });
});

test.each([0, 1, 2, 3, 4, 5, 6, 7, 8])(
  'the keeper’s computer may sleep at any moment: after %i events',
  async (count) => {
    const { first, build, open, relay, offered, counters, clock, rows } = await createRemoval();
    const { needs, run, session } = first;
    for (const address of [A, B]) {
      relay(address).answer = () => {
        if (offered.length + 1 >= count) void session.close();
        return 'returned';
      };
    }
    if (count === 0) {
      // while it is being prepared
      const clockSamples = () => {
        void session.close();
        return [];
      };
      const closing = { ...first, needs: { ...needs, feed: { ...needs.feed, clockSamples } } };
      await expect(build(closing)).resolves.toBeUndefined();
      expect(await counters()).toMatchObject({ keeperRekeyHold: { intentId: null, change: { kind: 'remove' } } });
    } else {
      await build(first);
      await run(publishKeeperRekey(needs)).catch(() => {});
      await run(completeKeeperRekey(needs)).catch(() => {});
    }
    await session.close();
    for (const address of [A, B]) {
      const held = [...relay(address).held.values()].map(({ kind }) => kind);
      // a rekey without its record would stop all devices
      if (held.includes(KINDS.ROOM_REKEY)) expect(held).toContain(BOARD_RECORD_KIND);
      relay(address).answer = () => 'returned';
    }

    clock.setBack(-3 * WEEK_MS);
    const again = await open();
    await again.run(publishKeeperRekey(again.needs));
    await again.run(completeKeeperRekey(again.needs));
    expect(await counters()).toMatchObject({ currentEpoch: 1, keeperRekeyHold: null });
    const winnerId = (await rows((all) => all.get('epochs', 1)))?.winnerId;
    for (const address of [A, B]) {
      const held = [...relay(address).held.values()];
      expect(held.filter(isRekey).map(({ id }) => id)).toEqual([winnerId]);
      // before these, there may be the record of a key that never went out
      const latest = held.map(({ kind }) => NAMES.get(kind)).slice(-4);
      expect(latest).toEqual(['record', 'rekey', 'welcome', 'retirement']);
    }
  },
);

test.each([
  ['is planned anew as long as nobody has the key', false, { currentEpoch: 1, epochEntry: null }],
  ['is mended on this device once others may have it', true, { currentEpoch: 1, epochEntry: { status: 'pending' } }],
])('a board that was repaired beyond the cut %s', async (_what, isSent, expected) => {
  const { first, build, ben, rows, counters } = await createRemoval();
  const { needs, run, receive } = first;
  const intent = await build(first);
  const { keeperRekeyHold: hold } = (await counters()) ?? {};
  await needs.session.turn([], async ({ save }) => save({ keeperRekeyHold: null }));
  expect(await receive(ben.write('ben', 2, NOW + 20))).toMatchObject({ status: 'applied' });
  await needs.session.turn([], async ({ save }) => save({ keeperRekeyHold: hold ?? null }));
  const sent = { events: { rekey: { possiblyPublishedTo: [A], returnedBy: [], refusedBy: [] } }, relayBackoff: [] };
  if (intent && isSent) await rows((all) => all.put('keeperRekeys', { ...intent, sent }));
  expect(await run(publishKeeperRekey(needs))).toEqual({ status: 'adopted', epoch: 1 });
  expect(await counters()).toMatchObject(expected);
});

test('a removal can be taken back until its key is on its way', async () => {
  const { first, build, relay, sentTo, counters } = await createRemoval();
  const { needs, run } = first;
  for (const address of [A, B]) relay(address).answer = (event) => (isRekey(event) ? 'refused' : 'unavailable');
  await build(first);
  expect(await run(publishKeeperRekey(needs))).toMatchObject({ status: 'not-reached', reason: 'unreturned' });
  expect(sentTo(A)).toEqual(['record']);
  expect(await cancelKeeperRekey(needs)).toBe(true);
  expect(await counters()).toMatchObject({ currentEpoch: 0, keeperRekeyHold: null });

  await build(first);
  for (const address of [A, B]) relay(address).answer = (event) => (isRekey(event) ? 'refused' : 'returned');
  expect(await run(publishKeeperRekey(needs))).toMatchObject({ status: 'not-reached', reason: 'unreturned' });
  expect(await cancelKeeperRekey(needs)).toBe(false);
});

test.each<[string, 'above' | 'below', boolean, 'lost' | 'adopted']>([
  ['nobody can have the own key, and others may have gone on with another one', 'above', false, 'lost'],
  ['others have the own key, and it has the lower id', 'above', true, 'adopted'],
  ['others have the own key, and it has the higher id', 'below', true, 'lost'],
])('two devices of the keeper change the key: %s', async (_what, side, isShown, status) => {
  const { first, build, relay, counters, ben } = await createRemoval();
  const { needs, run } = first;
  const { rekey } = (await build(first)) ?? {};
  const rival = rekeyAfter(epochKeys(0), { [side]: rekey });
  relay(B).held.set(rival.id, rival);
  if (rekey && isShown) relay(A).held.set(rekey.id, rekey);
  expect(await run(publishKeeperRekey(needs))).toMatchObject({ status, epoch: 1 });
  const change = { kind: 'remove', people: [ben.member.person] };
  const redo = { epoch: 1, intentId: null, redo: true, change };
  expect(await counters()).toMatchObject(
    status === 'lost' ? { currentEpoch: 0, keeperRekeyHold: redo } : { currentEpoch: 1, keeperRekeyHold: null },
  );
});

test('a change is over when every relay has it, newcomers can begin, and no rival has turned up for a week', async () => {
  const { first, build, relay, rows, clock } = await createRemoval();
  const { needs, run } = first;
  relay(B).answer = () => 'unavailable';
  await build(first);
  await run(publishKeeperRekey(needs));
  const intent = () => rows((all) => all.get('keeperRekeys', 1));
  const owed = { status: 'pending', retryAfterMs: expect.any(Number) };
  expect(await run(completeKeeperRekey(needs))).toEqual(owed);

  relay(B).answer = () => 'returned';
  await clock.pass(60_000);
  expect(await run(completeKeeperRekey(needs))).toEqual(owed);
  expect(relay(B).held.size).toBe(4);
  const snapshotNote = { epoch: 1, at: NOW, sh: '', credentialId: '' };
  await needs.session.turn([], async ({ save }) => save({ snapshotNote }));
  expect(await run(completeKeeperRekey(needs))).toEqual({ status: 'pending', retryAfterMs: 3_600_000 });
  expect(await intent()).toHaveProperty('secret');

  clock.setBack(-WEEK_MS);
  expect(await run(completeKeeperRekey(needs))).toEqual({ status: 'complete' });
  expect(await intent()).not.toHaveProperty('secret');
});

test('a rival that turns up late is told of', async () => {
  const { first, build, relay } = await createRemoval();
  const { needs, run } = first;
  const { rekey } = (await build(first)) ?? {};
  await run(publishKeeperRekey(needs));
  const rival = rekeyAfter(epochKeys(0), rekey && { below: rekey });
  relay(B).held.set(rival.id, rival);
  first.say(rival);
  await needs.epochs.catchUp(needs.session.signal);
  expect(await run(completeKeeperRekey(needs))).toEqual({ status: 'lost-after-adoption' });
});
