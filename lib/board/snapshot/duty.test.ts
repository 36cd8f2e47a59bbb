import { expect, test } from 'vitest';
import type { NostrEvent } from '../../nostr/event.ts';
import { A, addColumn, B } from '../send/send-fixture.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { createDuty, isSnapshot } from './duty-fixture.ts';
import { keepSnapshotFresh } from './keep-fresh.ts';
import { boardCalled, createAuthor } from './snapshot-fixture.ts';

const DAY_MS = 24 * 3_600_000;
const WEEK_MS = 7 * DAY_MS;

test('the keeper writes a snapshot, and the next one when it has become stale', async () => {
  const { session, run, clock, start, isAllSent, until, snapshotsOn } = await createDuty();
  expect(await run()).toMatchObject({ status: 'written', trigger: 'missing', isComplete: true });
  expect(await run()).toMatchObject({ status: 'nothing-due' });

  await addColumn(session, 'Next');
  expect(await run()).toEqual({ status: 'waiting', reason: 'outbox' });
  start(session);
  await until(isAllSent);
  expect(await run()).toMatchObject({ status: 'nothing-due' });
  await clock.pass(WEEK_MS + 60_000);
  expect(await run()).toMatchObject({ status: 'written', trigger: 'stale', isComplete: true });
  expect(snapshotsOn(B)).toHaveLength(2);
  await clock.pass(WEEK_MS);
  expect(await run()).toMatchObject({ status: 'checked' });
});

test('the keeper notices within a day that relays have lost the snapshot, and writes another one', async () => {
  const { run, clock, relay, snapshotsOn } = await createDuty();
  await run();
  for (const address of [A, B]) relay(address).held.clear();
  await clock.pass(DAY_MS);
  expect(await run()).toMatchObject({ status: 'written', trigger: 'missing', isComplete: true });
  expect(snapshotsOn(A)).toHaveLength(1);
});

test('an open board is looked after until it closes', async () => {
  const { session, needs, clock, until, relay, snapshotsOn } = await createDuty();
  keepSnapshotFresh({ ...needs, random: () => 0, show() {} });
  await clock.pass(19_000);
  expect(relay(A).offered).toEqual([]);
  await until(() => snapshotsOn(A).length === 1);
  await session.close();
  const { length } = relay(A).offered;
  await clock.pass(WEEK_MS);
  expect(relay(A).offered).toHaveLength(length);
});

test('a newcomer who waits for a snapshot under a new key gets it within seconds', async () => {
  const { needs, clock, until, snapshotsOn } = await createDuty();
  const look = keepSnapshotFresh({ ...needs, random: () => 0, show() {} });
  const calledAt = clock.steadyMs();
  look();
  await until(() => snapshotsOn(A).length === 1);
  expect(clock.steadyMs() - calledAt).toBeLessThan(20_000);
});

test('a member leaves snapshots to the keeper until the last one is stale', async () => {
  const { session, run, clock, start, isAllSent, until, relay, snapshotsOn } = await createDuty({
    personByte: 3,
    deviceByte: 13,
  });
  expect(await run()).toEqual({ status: 'not-keeper' });
  const keeper = await createAuthor();
  for (const event of keeper.sendInline(boardCalled('Tea'), NOW)) relay(A).held.set(event.id, event);
  expect(await run()).toEqual({ status: 'checked', newestAt: NOW });

  await clock.pass(1_000);
  await addColumn(session, 'Next');
  start(session);
  await until(isAllSent);
  await clock.pass(WEEK_MS + 1_000);
  expect(await run()).toMatchObject({ status: 'written', trigger: 'stale' });
  expect(snapshotsOn(B)).toHaveLength(1);
});

/** Puts a card on the board that takes several events, and sends it. */
async function writeMuch({ session, start, until, isAllSent }: Awaited<ReturnType<typeof createDuty>>) {
  const { id: status = '' } = await addColumn(session, 'Next');
  const { id = '' } = await session.dispatch({ type: 'createRecord', input: { status, title: 'Long' } });
  const description = Array.from({ length: 12_000 }, (_, index) => index.toString(36)).join(' ');
  await session.dispatch({ type: 'updateRecordFields', id, patch: { description } });
  start(session);
  await until(isAllSent);
}

test('a large snapshot lies on a file server, if one takes it', async () => {
  const held = new Map<string, Blob>();
  const server = 'https://files.example/';
  const duty = await createDuty({ servers: [server] }, async (url, { method, headers, body } = {}) => {
    if (method !== 'PUT') return new Response(held.get(String(url)) ?? null);
    const sha256 = new Headers(headers).get('X-SHA-256') ?? '';
    const blob = body as Blob;
    held.set(server + sha256, blob);
    return Response.json({ url: server + sha256, sha256, size: blob.size, type: blob.type, uploaded: NOW });
  });
  await writeMuch(duty);
  expect(await duty.run()).toMatchObject({ status: 'written', isComplete: true });
  expect([held.size, duty.snapshotsOn(A).length]).toEqual([1, 1]);
  await duty.clock.pass(DAY_MS);
  expect(await duty.run()).toMatchObject({ status: 'checked' });
});

test('the keeper is told when a board is too large for relays alone', async () => {
  const { session, needs, until } = await createDuty();
  await session.turn([], async ({ doc }) => void doc.getMap('meta').set('long', 'x'.repeat(1_500_000)));
  const shown: boolean[] = [];
  keepSnapshotFresh({ ...needs, random: () => 0, show: (isTooLarge) => shown.push(isTooLarge) });
  await until(() => shown.length > 0);
  expect(shown).toEqual([true]);
});

test('a large snapshot goes out no faster than relays take it, and goes on where it was interrupted', async () => {
  const duty = await createDuty();
  await writeMuch(duty);
  const { run, clock, relay, snapshotsOn } = duty;
  const sentAt: number[] = [];
  relay(A).answer = (event: NostrEvent) => {
    if (isSnapshot(event)) sentAt.push(clock.steadyMs());
    return 'returned';
  };
  relay(B).answer = () => 'swallows';
  expect(await run()).toMatchObject({ status: 'written', isComplete: false });
  const pauses = sentAt.slice(1).map((at, index) => at - (sentAt[index] ?? 0));
  expect(pauses.length).toBeGreaterThan(1);
  expect(Math.min(...pauses)).toBeGreaterThanOrEqual(2_000);

  relay(B).answer = () => 'returned';
  await clock.pass(60_000);
  expect(await run()).toMatchObject({ status: 'written', isComplete: true });
  expect(new Set(snapshotsOn(B))).toEqual(new Set(snapshotsOn(A)));
});
