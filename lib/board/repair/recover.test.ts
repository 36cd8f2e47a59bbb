import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { receiveMemberNote } from '../notes/receive-note.ts';
import { receiveUpdateEvent } from '../receive/receive.ts';
import { createOther } from '../receive/receive-fixture.ts';
import { createRelayPace } from '../relays/budget.ts';
import { createMemberDevice, settleDisk } from '../session/session-fixture.ts';
import type { ReadSnapshot, SnapshotReadOutcome } from '../snapshot/read-snapshot.ts';
import { createRecovery, type PeerRecovery } from './recover.ts';
import { createRepairing, noteOf, snapshotOf } from './repair-fixture.ts';

const [A, B] = ['wss://a.example/', 'wss://b.example/'] as const;
const [MINUTE_MS, DAY_MS] = [60_000, 24 * 60 * 60 * 1000];
/** Ann keeps the board. Her other device says what it has, and so does Ben's. */
const [ANN, BEN] = [
  [1, 77],
  [5, 105],
] as const;

async function createRecovering() {
  const ann = await createMemberDevice(1, 2, { relays: [A, B] }, createFakeClock(undefined, settleDisk));
  const session = await ann.open();
  const needs = await createRepairing(ann, session);
  const { clock } = ann;
  const sent: { readonly relay: string; readonly id: string; readonly atMs: number }[] = [];
  const world = {
    snapshot: null as ReadSnapshot | null,
    caughtUp: [A, B] as readonly string[],
    readings: 0,
    snapshots: 0,
  };
  const found: PeerRecovery['status'][] = [];
  const held = new Map<string, NostrEvent[]>([A, B].map((relay) => [relay, []]));
  const recovery = createRecovery({
    ...needs,
    pace: createRelayPace(clock),
    relays: {
      async publish(relay, { id }) {
        sent.push({ relay, id, atMs: clock.steadyMs() });
        return { status: 'returned' };
      },
      stored: async () => ({ queried: [A, B], eosed: [A, B], unavailable: [] }),
      storedAt: (relay) => async (_filters, onEvent) => {
        for (const event of held.get(relay) ?? []) onEvent(event, relay);
        return { queried: [relay], eosed: [relay], unavailable: [] };
      },
    },
    feed: {
      isCaughtUp: (relay) => world.caughtUp.includes(relay),
      async catchUp() {
        world.readings += 1;
        return world.caughtUp;
      },
    },
    onCompared: ({ status }) => void found.push(status),
    async readSnapshot(): Promise<SnapshotReadOutcome> {
      world.snapshots += 1;
      return world.snapshot ? { status: 'found', tried: [], snapshot: world.snapshot } : { status: 'none', tried: [] };
    },
  });
  const recover = () => recovery.recoverPeerSync(session.signal);
  return {
    ...ann,
    session,
    world,
    found,
    sent,
    recovery,
    recover,
    held,
    receive(event: NostrEvent, relay: string = A) {
      held.get(relay)?.push(event);
      return receiveUpdateEvent(needs, event, { epoch: 0, relay });
    },
    async hearNote([person, device]: readonly [number, number], doc: Y.Doc) {
      const event = await noteOf(person, device, doc, nowSeconds(clock));
      expect(await receiveMemberNote(needs, event, { epoch: 0, relay: A })).toEqual({ status: 'stored' });
      return recover();
    },
    later(minutes: number) {
      return clock.pass(minutes * MINUTE_MS).then(recover);
    },
  };
}

test('edits that a trusted device has had for long are read from relays, and then taken from a snapshot', async () => {
  const ann = await createRecovering();
  const ben = await createOther(5);
  await ann.receive(ben.write('a', 1));
  await ann.session.dispatch({ type: 'setName', name: 'Not sent' });
  ben.write('b', 2);
  expect(await ann.hearNote(ANN, ben.board.doc)).toEqual({ status: 'healthy' });
  expect(await ann.later(9)).toEqual({ status: 'healthy' });

  ann.world.caughtUp = [A];
  await expect(ann.later(1)).rejects.toThrow('Not all');
  ann.world.caughtUp = [A, B];
  expect(await Promise.all([ann.recover(), ann.recover()])).toEqual(
    Array(2).fill({ status: 'repairing', step: 'refetch' }),
  );
  expect(ann.world.readings).toBe(2);
  expect(await ann.later(9)).toEqual({ status: 'healthy' });
  expect(await ann.later(1)).toEqual({ status: 'waiting-snapshot' });

  ann.world.snapshot = await snapshotOf(...ben.board.edits.slice(0, 1));
  expect(await ann.recover()).toEqual({ status: 'repairing', step: 'reload' });
  await ann.later(5);
  expect(await ann.later(11)).toEqual({ status: 'w3', reason: 'ahead' });
  ann.world.snapshot = await snapshotOf(...ben.board.edits);
  expect(await ann.recover()).toEqual({ status: 'repairing', step: 'reload' });
  expect(await ann.later(11)).toEqual({ status: 'healthy' });
  expect(await ann.session.turn([], async ({ doc }) => doc.getMap('meta').toJSON())).toEqual({
    a: 1,
    b: 2,
    name: 'Not sent',
  });
});

test('as long as nothing helps, the others’ copy of the board is looked for less and less often', async () => {
  const ann = await createRecovering();
  const ben = await createOther(5);
  ben.write('a', 1);
  await ann.hearNote(ANN, ben.board.doc);
  expect(await ann.later(10)).toEqual({ status: 'repairing', step: 'refetch' });
  await ann.clock.pass(10 * MINUTE_MS);
  for (let minute = 0; minute < 60; minute++) {
    await ann.recovery.keepInStep(ann.session.signal);
    await ann.clock.pass(MINUTE_MS);
  }
  expect(ann.found).toEqual(Array(5).fill('waiting-snapshot'));
  // and once at the beginning, for a board without cards
  expect(ann.world.snapshots).toBe(6);
});

test('the claim of any one member leads to one full reading a day, and to no more', async () => {
  const ann = await createRecovering();
  ann.world.snapshot = await snapshotOf();
  const ben = await createOther(5);
  ben.write('a', 1);
  await ann.hearNote(BEN, ben.board.doc);
  expect(await ann.later(10)).toEqual({ status: 'repairing', step: 'refetch' });
  for (let hour = 0; hour < 23; hour++) expect(await ann.later(60)).toEqual({ status: 'healthy' });
  expect(await ann.later(60)).toEqual({ status: 'repairing', step: 'refetch' });
  expect(ann.world.readings).toBe(2);
});

test('boards of the same edits that look different are no longer trusted', async () => {
  const ann = await createRecovering();
  const [ben, twin] = [await createOther(5), await createOther(5)];
  await ann.receive(ben.write('a', 1));
  twin.write('a', 2);
  await ann.hearNote(BEN, twin.board.doc);
  expect(await ann.later(10)).toEqual({ status: 'healthy' });
  expect(await ann.hearNote(ANN, twin.board.doc)).toEqual({ status: 'repairing', step: 'refetch' });
});

test('a relay gets back what it has lost, a little at a time', async () => {
  const ann = await createRecovering();
  const ben = await createOther(5);
  const events = ['a', 'b', 'c', 'd'].map((key) => ben.write(key, 1));
  for (const [index, event] of events.entries()) {
    await ann.receive(event);
    if (index === 0) await ann.receive(event, B);
  }
  // it had this one, and has cleaned up
  ann.held.get(A)?.shift();
  const before = new Y.Doc();
  await ann.hearNote(ANN, before);
  await ann.clock.pass(61 * MINUTE_MS);
  await ann.hearNote(ANN, before);
  await ann.recovery.keepInStep(ann.session.signal);
  for (let second = 0; second < 30; second++) await ann.clock.pass(1000);
  expect(ann.sent.map(({ relay, id }) => [relay, id]).sort()).toEqual(
    events.map(({ id }, index) => [index === 0 ? A : B, id]).sort(),
  );
  const atB = ann.sent.filter(({ relay }) => relay === B);
  const pauses = atB.slice(1).map(({ atMs }, index) => atMs - (atB[index]?.atMs ?? 0));
  expect(Math.min(...pauses)).toBeGreaterThanOrEqual(2000);
  expect(await ann.rows((rows) => rows.device.get(`peer-sync:${ann.session.boardId}`))).toMatchObject({
    memberBehind: [],
  });
});

test('a device that has lost its last edits finds them by itself on a board that it knows whole', async () => {
  const ann = await createRecovering();
  const ben = await createOther(5);
  await ann.receive(ben.write('a', 1));
  const { k = 0 } = (await ann.rows((rows) => rows.get('counters'))) ?? {};
  const lost = await createOther(1, { deviceByte: 2, k });
  lost.hear(...ben.board.edits);
  await ann.receive(lost.write('b', 'lost'));
  await ann.session.dispatch({ type: 'setName', name: 'Tea' });
  expect(await ann.recovery.recoverOwnClock(ann.session.signal)).toBeNull();
  const read = () => ann.session.turn([], async ({ doc }) => doc.getMap('meta').toJSON());
  expect(await read()).toEqual({ a: 1, b: 'lost', name: 'Tea' });

  // a device does not know the beginning of a board that it entered later
  const again = await createOther(1, { deviceByte: 2, k: k + 1 });
  const event = again.write('c', 'lost');
  await ann.clock.pass(DAY_MS);
  await ann.rows((rows) => rows.deleteAll('signed'));
  const counters = await ann.rows((rows) => rows.get('counters'));
  expect(counters?.k).toBe(k + 1);
  await ann.receive(event);
  expect(await ann.recovery.recoverOwnClock(ann.session.signal)).toContain('Waiting for somebody else’s copy');
});

test('missing edits that no relay has are looked for in the newest snapshot, and less and less often', async () => {
  const ann = await createRecovering();
  ann.world.snapshot = await snapshotOf();
  const [ben, carl] = [await createOther(5), await createOther(6)];
  ben.write('a', 1);
  await ann.receive(ben.write('b', 1));
  expect(await ann.later(1)).toEqual({ status: 'healthy' });
  expect(await ann.later(10)).toEqual({ status: 'repairing', step: 'refetch' });
  await ann.later(9);
  expect(ann.world.snapshots).toBe(0);
  await ann.later(1);
  expect(ann.world.snapshots).toBe(1);
  for (let hour = 0; hour < 7 * 24; hour++) await ann.later(60);
  expect(ann.world.snapshots).toBeLessThan(10);

  ann.world.snapshot = await snapshotOf(...ben.board.edits);
  carl.write('c', 1);
  await ann.receive(carl.write('d', 1));
  for (let hour = 0; hour < 2; hour++) await ann.later(60);
  expect(await ann.session.turn([], async ({ doc }) => doc.getMap('meta').toJSON())).toEqual({ a: 1, b: 1 });
});

test('a device whose clock was a year ahead looks for missing edits all the same', async () => {
  const ann = await createRecovering();
  await ann.recover();
  const id = `peer-sync:${ann.session.boardId}`;
  await ann.rows(async ({ device }) => {
    const sync = await device.get(id);
    if (sync) await device.put({ ...sync, caughtUpAt: Number(sync.caughtUpAt) + 365 * 24 * 3600 });
  });
  const ben = await createOther(5);
  ben.write('a', 1);
  await ann.receive(ben.write('b', 1));
  await ann.recover();
  expect(await ann.later(10)).toEqual({ status: 'repairing', step: 'refetch' });
});
