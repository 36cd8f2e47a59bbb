import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { systemClock } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { relayOnClock } from '../relays/relays-fixture.ts';
import { isSealedByMember } from '../wire/check-event.ts';
import { NOW } from '../wire/wire-fixture.ts';
import type { SnapshotReadInput } from './read-input.ts';
import { readSnapshot } from './read-snapshot.ts';
import { boardCalled, createAuthor, inputFor, OTHER, RELAY, stateOf, storedOn } from './snapshot-fixture.ts';

const [keeper, member] = await Promise.all([createAuthor(), createAuthor(4, 5)]);
const tea = boardCalled('Tea');
const coffee = boardCalled('Coffee');
const needs = { clock: systemClock, fetch };
type Held = Parameters<typeof storedOn>[0];

const read = (held: Held, changes: Partial<SnapshotReadInput> = {}) =>
  readSnapshot(inputFor(keeper, { relays: Object.keys(held), ...changes }), { ...needs, stored: storedOn(held) });

/** Several parts. */
function largeBoard(seed = 1) {
  const doc = Object.assign(new Y.Doc(), { clientID: seed });
  for (let card = 0; card < 60; card++) doc.getMap('records').set(`card ${card}`, `${seed}`.repeat(1000));
  return stateOf(doc);
}

test('the newest snapshot by a trusted member is found, and checked', async () => {
  const large = largeBoard();
  const parts = keeper.sendInline(large, NOW + 20);
  expect(parts.length).toBeGreaterThan(1);
  const others = [...keeper.sendInline(tea, NOW + 10), ...member.sendInline(coffee, NOW + 30)];
  const found = await read({ [RELAY]: [...others, ...parts.slice(1)], [OTHER]: parts.slice(0, 1) });
  const snapshot = { ...large, createdAt: NOW + 20, participant: keeper.person, device: keeper.device };
  expect(found).toEqual({ status: 'found', tried: [], snapshot: { ...snapshot, parts: expect.any(Array) } });
  expect(found.status === 'found' && found.snapshot.parts.map(({ id }) => id).sort()).toEqual(
    parts.map(({ id }) => id).sort(),
  );
  // with one part away, the snapshot before is the newest
  expect(await read({ [RELAY]: [...others, ...parts.slice(1)] })).toMatchObject({ snapshot: { createdAt: NOW + 10 } });
  expect(await read({ [RELAY]: member.sendInline(coffee) })).toEqual({ status: 'none', tried: [] });
});

test.each<[string, Held, Partial<SnapshotReadInput>, object]>([
  ['a relay is away', { [RELAY]: keeper.sendInline(tea), [OTHER]: null }, { counting: [RELAY] }, { status: 'found' }],
  ['one is that counts', { [RELAY]: keeper.sendInline(tea), [OTHER]: null }, { counting: [OTHER] }, {}],
  ['all are', { [RELAY]: null }, { counting: [] }, {}],
  [
    'there are more events in one second than come at once',
    { [RELAY]: ['a', 'b', 'c'].flatMap((name) => keeper.sendInline(boardCalled(name))) },
    { bounds: { page: 2 } },
    {},
  ],
  [
    'there are too many',
    { [RELAY]: ['a', 'b', 'c'].flatMap((name) => keeper.sendInline(boardCalled(name))) },
    { bounds: { authentications: 2 } },
    {},
  ],
])('when %s', async (_, held, changes, outcome) => {
  expect(await read(held, changes)).toMatchObject({ status: 'incomplete', ...outcome });
});

test('pages are read until no part of a newer snapshot can be missing, and three failures are enough', async () => {
  const broken = (at: number) => ({ ...boardCalled(`${at}`), dg: coffee.dg });
  const sent = [10, 20, 30, 40].flatMap((at) => keeper.sendInline(at === 10 ? tea : broken(at), NOW + at));
  const bounds = { page: 2 };
  const reason = 'snapshot digest does not match dg';
  const tried = sent.slice(1).map(({ id }) => ({ eventId: id, reason }));
  expect(await read({ [RELAY]: sent }, { bounds })).toEqual({ status: 'none', tried: tried.toReversed() });
  expect(await read({ [RELAY]: sent.slice(0, 3) }, { bounds })).toMatchObject({
    status: 'found',
    tried: tried.slice(0, 2).reverse(),
    snapshot: { createdAt: NOW + 10 },
  });
  expect(await read({ [RELAY]: sent }, { bounds: { page: 2, rounds: 1 } })).toEqual({ status: 'incomplete' });
});

test('a snapshot goes as far as the epochs before it, and not further', async () => {
  const later = await createAuthor(1, 2, 1);
  const stored = storedOn({ [RELAY]: later.sendInline(tea) });
  const readWith = (changes: Partial<SnapshotReadInput>) =>
    readSnapshot(inputFor(later, changes), { ...needs, stored });
  const cut = (clock: number) => ({ epoch: 0, sv: new Map([[7, clock]]) });
  expect(await readWith({ frozenCuts: [cut(2)], repairCut: cut(1) })).toMatchObject({ status: 'found' });
  expect(await readWith({ frozenCuts: [cut(0)] })).toMatchObject({
    tried: [{ reason: 'snapshot exceeds a held frozen cut' }],
  });
  expect(await readWith({ repairCut: cut(2) })).toMatchObject({ tried: [{ reason: 'below the cut being repaired' }] });
  await expect(readWith({ repairCut: { epoch: 1, sv: new Map() } })).rejects.toThrow(
    'a cut is not of an earlier epoch',
  );
});

test.each<[string, Partial<SnapshotReadInput>]>([
  ['context', { now: -1 }],
  ['context', { keeper: 'ann' }],
  ['invalid durable receiver anchor', { anchor: { ...inputFor(keeper).anchor, authority: '' } }],
  ['relays', { relays: [] }],
  ['relays', { relays: [RELAY, RELAY.toUpperCase().replace('/BOARD/', '/board/')] }],
  ['relays', { relays: ['ws://a.example/'] }],
  ['relays', { counting: [OTHER] }],
])('refuses to read without sound %s', async (what, changes) => {
  const reading = readSnapshot(inputFor(keeper, changes), { ...needs, stored: storedOn({}) });
  await expect(reading).rejects.toThrow(`Invalid snapshot reader input: ${what}`);
});

test('strangers cannot bury a snapshot under their own events', async () => {
  const { scope } = keeper;
  const { relay, relays, settled } = relayOnClock({
    isFromMember: (event) => isSealedByMember(event, scope.key),
    signers: () => [],
  });
  const [sent] = keeper.sendInline(tea, NOW + 20) as [NostrEvent];
  relay.take(sent);
  for (let index = 0; index < 2000; index++) {
    // every other one is a copy of the real one
    const content = index % 2 ? sent.content : 'junk';
    const id = `${index}`.padStart(64, '0');
    relay.take({ ...sent, id, pubkey: 'ee'.repeat(32), created_at: NOW + 20 + (index % 40), content });
  }
  const reading = readSnapshot(inputFor(keeper), { ...needs, stored: relays.stored });
  expect(await settled(reading)).toMatchObject({ status: 'found', snapshot: { parts: [sent] } });
});
