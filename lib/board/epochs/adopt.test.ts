import { expect, test, vi } from 'vitest';
import { runAttempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { KeeperChange } from '../keeper/change.ts';
import { giveUpBeatenChange } from '../keeper/give-up-beaten.ts';
import { buildKeeperRekey, cancelKeeperRekey, type KeeperIntent } from '../keeper/intent.ts';
import { A, B, createKeeperDevice } from '../keeper/keeper-fixture.ts';
import { publishKeeperRekey } from '../keeper/publish.ts';
import type { BoardTurn } from '../ports.ts';
import { createRelayPace } from '../relays/budget.ts';
import { ACTIVITY_STORES, inspectBoardActivity } from '../session/activity.ts';
import { deviceKey, ensureCurrentCertificate } from '../session/installation.ts';
import type { ReadSnapshot } from '../snapshot/read-snapshot.ts';
import { signState } from '../snapshot/sign-state.ts';
import { stateOf } from '../snapshot/snapshot-fixture.ts';
import { uploadsOf } from '../waiting-files/waiting-file.ts';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import { adoptBoardEpoch } from './adopt.ts';
import { endBoardMembership } from './ending.ts';
import { enterBoardAcrossGap } from './gap.ts';
import { giveBackHistory } from './give-back.ts';
import { JOURNAL_STORES, noteObservations } from './journal.ts';
import { joinBoard } from './member-fixture.ts';
import { repairBoardEpoch } from './repair-epoch.ts';
import { switchToWinningRekey } from './switch.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

type KeeperDevice = Awaited<ReturnType<typeof createKeeperDevice>>;
type Keeper = Awaited<ReturnType<KeeperDevice['open']>>;
type Member = Awaited<ReturnType<typeof joinBoard>>;

/** Ann keeps the board, Ben, Carl and Dora are on it. */
async function createBoard() {
  const device = await createKeeperDevice();
  const ann = await device.open();
  const [ben, carl, dora] = [await joinBoard(device, 21), await joinBoard(device, 22), await joinBoard(device, 23)];
  const { needs, run } = ann;
  const build = (change: KeeperChange) =>
    run(runAttempt(needs.person, (attempt) => buildKeeperRekey(attempt, needs, change)));
  const prepare = ({ member }: Member) => build({ kind: 'remove', people: [member.person] });
  const publish = async () => expect(await run(publishKeeperRekey(needs))).toMatchObject({ status: 'adopted' });
  return {
    device,
    ann,
    ben,
    carl,
    dora,
    prepare,
    publish,
    async replaceLink(): Promise<void> {
      await build({ kind: 'replace-link' });
      await publish();
    },
    async remove(member: Member): Promise<void> {
      await prepare(member);
      await publish();
    },
  };
}

test('a member types while being removed: the others go on, with all their own edits', async () => {
  const { ann, ben, carl, prepare, publish } = await createBoard();
  const first = await ben.write('name', 'Tea', NOW + 10);
  for (const each of [ann, carl]) await each.receive(first);
  const own = await carl.write('carl', 'before', NOW + 11);
  for (const each of [ann, ben]) await each.receive(own);

  await prepare(ben);
  const late = await ben.write('name', 'Mine', NOW + 20);
  for (const each of [ann, carl]) await each.receive(late);
  await carl.write('name', 'Our board', NOW + 21);
  await carl.write('other', 'after', NOW + 22);
  await publish();

  expect(await carl.follow()).toEqual({ status: 'followed', epoch: 1, outcome: 'opened' });
  expect(await carl.adopt()).toMatchObject({ status: 'entered', epoch: 1 });
  expect(carl.fullReads()).toBe(0);
  expect(await carl.meta()).toEqual({ name: 'Our board', carl: 'before', other: 'after' });
  expect(await carl.counters()).toMatchObject({ currentEpoch: 1, epochEntry: null, k: 1 });

  expect(await ben.follow()).toEqual({ status: 'followed', epoch: 1, outcome: 'removed' });
  const files = uploadsOf({ person: ben.needs.person.pubkey, boardId: ben.session.boardId });
  await ben.session.turn(['device'], ({ rows }) => rows.device.put({ id: `${files}photo` }));
  expect(await endBoardMembership(ben.needs, 1)).toMatchObject({ kind: 'removed', epoch: 1 });
  expect(ben.session.snapshot().ended).toMatchObject({ kind: 'removed' });
  const readFiles = ({ rows }: BoardTurn) => rows.device.startingWith(files);
  expect(await ben.session.turn(['device'], readFiles, { mayHaveEnded: true })).toEqual([]);
  await expect(ben.write('name', 'Still mine')).rejects.toThrow('read-only');
});

test('a member who was away for several changes of key enters the newest epoch, and sends again what only the first one had', async () => {
  const { ann, ben, carl, dora, remove } = await createBoard();
  const first = [await ben.write('ben', 'a'), await dora.write('dora', 'b'), await carl.write('carl', 'c')];
  for (const event of first) for (const each of [ann, ben, carl, dora]) await each.receive(event);
  await carl.deliver();
  await remove(ben);
  await remove(dora);
  // typed on the way
  await carl.write('draft', 'd');

  expect(await carl.follow()).toMatchObject({ status: 'followed', epoch: 1 });
  expect(await carl.adopt()).toMatchObject({ status: 'entered', epoch: 1, resent: 1 });
  expect(await carl.follow()).toMatchObject({ status: 'followed', epoch: 2 });
  expect(await carl.adopt()).toMatchObject({ status: 'entered', epoch: 2 });
  expect(await carl.follow()).toEqual({ status: 'current' });
  expect(await carl.adopt()).toEqual({ status: 'none' });
  expect(await carl.meta()).toEqual({ ben: 'a', dora: 'b', carl: 'c', draft: 'd' });
  const waiting = await carl.rows((all) => all.outbox.all());
  expect(waiting.map(({ docSeq, resend }) => [docSeq, resend?.fromEpoch])).toEqual([
    [4, undefined],
    [1, 0],
  ]);
  expect(await dora.follow()).toMatchObject({ outcome: 'opened' });
  expect(await dora.adopt()).toMatchObject({ status: 'entered' });
  expect(await dora.follow()).toMatchObject({ outcome: 'removed' });
});

/** A snapshot as the keeper's device writes it and others read it. */
async function snapshotBy({ session, needs }: Keeper, device: KeeperDevice): Promise<ReadSnapshot> {
  const { person, epochs, clock } = needs;
  const now = nowSeconds(clock);
  await ensureCurrentCertificate(session, { person: person.pubkey, now, epochs });
  const signed = await session.turn(ACTIVITY_STORES, async (turn) => {
    const activity = await inspectBoardActivity(turn, { person: person.pubkey, now, epochs });
    const { secretKey: deviceSecretKey } = await deviceKey(turn.rows);
    const board = stateOf(turn.doc);
    const signer = { activity, deviceSecretKey, at: now };
    return { board, ...signState({ signer, state: board.state, what: 'snapshot' }) };
  });
  const parts = signed.snapshot.map(({ bytes }) => JSON.parse(new TextDecoder().decode(bytes)) as NostrEvent);
  return { ...signed.board, parts, participant: person.pubkey, device: device.device, createdAt: now };
}

test('edits that relays have lost come with the keeper’s snapshot', async () => {
  const { device, ann, ben, carl, dora, remove } = await createBoard();
  const first = await ben.write('ben', 'a');
  const doraSays = dora.write('dora', 'd');
  await ann.receive(first);
  await ann.receive(await carl.write('carl', 'b'));
  for (const each of [ann, carl]) await each.receive(await doraSays);
  await carl.deliver();
  await carl.write('draft', 'c');
  await remove(ben);

  await carl.follow();
  expect(await carl.adopt()).toEqual({ status: 'gapped', epoch: 1 });
  expect(carl.fullReads()).toBe(1);

  // it does not stop the way
  await remove(dora);
  await carl.follow();
  expect(await carl.adopt()).toEqual({ status: 'gapped', epoch: 2 });
  const missing = { ...carl.needs, readSnapshot: async () => ({ status: 'none', tried: [] }) as const };
  expect(await repairBoardEpoch(missing)).toEqual({ status: 'waiting-snapshot' });

  const snapshot = await snapshotBy(ann, device);
  const found = { ...carl.needs, readSnapshot: async () => ({ status: 'found', tried: [], snapshot }) as const };
  expect(await repairBoardEpoch(found)).toMatchObject({ status: 'entered', epoch: 2 });
  expect(await carl.meta()).toEqual({ ben: 'a', carl: 'b', dora: 'd', draft: 'c' });
  expect(await repairBoardEpoch(found)).toEqual({ status: 'none' });
});

test('when the first record of an epoch is lost, the board goes on in the next one', async () => {
  const { device, ann, ben, carl, dora, remove } = await createBoard();
  const first = [await ben.write('ben', 'a'), await dora.write('dora', 'b'), await carl.write('carl', 'c')];
  for (const event of first) for (const each of [ann, ben, dora]) await each.receive(event);
  await carl.deliver();
  await carl.write('draft', 'd');
  await remove(ben);
  const lost = (await device.rows((rows) => rows.get('keeperRekeys', 1))) as KeeperIntent;
  for (const address of [A, B]) device.relay(address).held.delete(lost.record.outer.id);

  await carl.follow();
  expect(await carl.adopt()).toMatchObject({ status: 'waiting-record', isLong: false });
  expect(await enterBoardAcrossGap(carl.needs)).toEqual({ status: 'none' });
  await device.clock.pass(7 * HOUR_MS);
  expect(await enterBoardAcrossGap(carl.needs)).toMatchObject({ status: 'waiting-record' });
  await remove(dora);
  carl.comeBack();
  expect(await enterBoardAcrossGap(carl.needs)).toMatchObject({ status: 'waiting-record' });
  await device.clock.pass(HOUR_MS);
  expect(await enterBoardAcrossGap(carl.needs)).toEqual({ status: 'skipped', epoch: 2 });

  const snapshot = await snapshotBy(ann, device);
  const needs = { ...carl.needs, readSnapshot: async () => ({ status: 'found', tried: [], snapshot }) as const };
  expect(await repairBoardEpoch(needs)).toMatchObject({ status: 'entered', epoch: 2 });
  expect(await carl.meta()).toEqual({ ben: 'a', dora: 'b', carl: 'c', draft: 'd' });
  const secrets = (await carl.rows((rows) => rows.all('epochTransitions'))).filter(({ secret }) => secret);
  expect(secrets).toEqual([]);
});

test('when another key turns out to have won, all members go on under it, with their edits since then', async () => {
  const { device, ann, ben, carl, dora, prepare } = await createBoard();
  for (const event of [await ben.write('ben', 'a'), await dora.write('dora', 'b'), await carl.write('carl', 'c')]) {
    for (const each of [ann, ben, carl, dora]) await each.receive(event);
  }
  const rivals: KeeperIntent[] = [];
  for (const each of [ben, dora]) {
    rivals.push((await prepare(each)) as KeeperIntent);
    await cancelKeeperRekey(ann.needs);
  }
  const [lower, higher] = rivals.sort((a, b) => (a.rekey.id < b.rekey.id ? -1 : 1)) as [KeeperIntent, KeeperIntent];
  const send = ({ rekey, record }: KeeperIntent) => {
    for (const event of [rekey, record.outer]) device.relay(A).held.set(event.id, event);
  };
  send(higher);
  await carl.follow();
  expect(await carl.adopt()).toMatchObject({ status: 'entered', epoch: 1 });
  await carl.write('later', 'd');
  await carl.deliver();
  expect(await carl.switch()).toEqual({ status: 'current' });

  send(lower);
  expect(await carl.switch()).toEqual({ status: 'followed', epoch: 1, outcome: 'opened' });
  expect(await carl.adopt()).toMatchObject({ status: 'entered', epoch: 1, resent: 1 });
  expect(await carl.rows((all) => all.get('epochs', 1))).toMatchObject({ winnerId: lower.rekey.id });
  expect(await carl.meta()).toEqual({ ben: 'a', dora: 'b', carl: 'c', later: 'd' });
  expect(await carl.switch()).toEqual({ status: 'current' });
});

test('a change that another computer of the keeper has beaten is made after that one', async () => {
  const { device, ann, ben, carl, dora, prepare, publish } = await createBoard();
  for (const each of [ben, carl, dora]) await ann.receive(await each.write(each.member.person, 'a'));
  const rival = (await prepare(ben)) as KeeperIntent;
  for (let isLower = true; isLower; ) {
    await cancelKeeperRekey(ann.needs);
    isLower = ((await prepare(dora)) as KeeperIntent).rekey.id < rival.rekey.id;
  }
  await publish();
  for (const event of [rival.rekey, rival.record.outer]) device.relay(A).held.set(event.id, event);
  const owner = { boardId: BOARD, person: ann.needs.person.pubkey, device: ann.session.device };
  await ann.session.turn(JOURNAL_STORES, (turn) =>
    noteObservations(turn, owner, { rekeys: [rival.rekey], records: [] }),
  );

  expect(await switchToWinningRekey(ann.needs)).toMatchObject({ status: 'followed', epoch: 1 });
  expect(await adoptBoardEpoch({ ...ann.needs, giveUpBeaten: giveUpBeatenChange })).toMatchObject({
    status: 'entered',
    epoch: 1,
  });
  const change = { kind: 'remove', people: [dora.member.person] };
  expect(await device.rows((rows) => rows.get('counters'))).toMatchObject({
    keeperRekeyHold: { epoch: 2, intentId: null, change, redo: true },
  });
  await publish();
  expect(await device.rows((rows) => rows.get('counters'))).toMatchObject({ currentEpoch: 2, keeperRekeyHold: null });
});

test('a member gives relays back the events that lead to the present epoch, for as long as it lasts', async () => {
  const { device, ann, ben, carl, remove } = await createBoard();
  for (const each of [ben, carl]) await ann.receive(await each.write(each.member.person, 'a'));
  await remove(ben);
  await carl.follow();
  await carl.adopt();
  const { held } = device.relay(B);
  const before = [...held.keys()].slice(0, 2);
  const pace = createRelayPace(device.clock);
  for (const days of [0, 100]) {
    held.clear();
    device.clock.setBack(-days * DAY_MS);
    await ann.run(giveBackHistory({ ...carl.needs, relays: device.ports, pace }));
    expect([...held.keys()]).toEqual(before);
  }
});

test('the keeper gives relays back the way to the present epoch, however many devices a member makes up', async () => {
  const { device, ann, ben, remove } = await createBoard();
  await ann.receive(await ben.write('ben', 'a'));
  await remove(ben);
  const { held } = device.relay(B);
  const before = [...held.keys()].slice(0, 2);
  held.clear();
  await device.rows(async (rows) => {
    const note = { sh: '', dg: '', i: 0, of: 1, first: true, latest: true, complete: true };
    const of = { boardId: BOARD, epoch: 1, createdAt: 0, receivedAt: 0, participant: '', relays: [], note };
    for (let made = 0; made < 1200; made++) {
      const id = made.toString(16).padStart(64, '0');
      const event = { id, pubkey: id, sig: '', kind: 1, content: '', tags: [], created_at: 0 };
      for (const relay of [A, B]) device.relay(relay).held.set(id, event);
      await rows.put('signed', { ...of, eventId: id, event, device: id, origin: 'remote', status: 'note' });
    }
  });
  const storedAt: typeof device.ports.storedAt = (address) => async (filters, onEvent, signal) => {
    // relays take no longer questions
    expect(JSON.stringify(filters).length).toBeLessThan(65_536);
    return device.ports.storedAt(address)(filters, onEvent, signal);
  };
  const relays = { ...device.ports, storedAt };
  await ann.run(giveBackHistory({ ...ann.needs, relays, pace: createRelayPace(device.clock) }));
  expect([...held.keys()].slice(-2)).toEqual(before);
});

test('no edit counts that a removed member sends afterwards, under whichever key', async () => {
  const { ann, ben, carl, replaceLink, remove } = await createBoard();
  const first = [await ben.write('ben', 'a'), await carl.write('carl', 'a')];
  for (const event of first) for (const each of [ann, carl]) await each.receive(event);
  await replaceLink();
  await carl.follow();
  expect(await carl.adopt()).toMatchObject({ status: 'entered', epoch: 1 });
  // Carl hears of the removal later than of this
  expect(await carl.receive(await ben.write('ben', 'b'))).toMatchObject({ status: 'applied' });
  await remove(ben);
  await carl.follow();
  expect(await carl.adopt()).toMatchObject({ status: 'entered', epoch: 2 });
  expect(await carl.meta()).toEqual({ ben: 'a', carl: 'a' });
  const last = await ben.write('ben', 'c');
  for (const each of [ann, carl]) {
    expect(await each.receive(last)).toEqual({ status: 'refused', reason: 'frozen-cut' });
  }
});

test('what a device sends once more for the keeper does not use up its client ids in the next epoch', async () => {
  const { ann, ben, carl, remove } = await createBoard();
  const first = [await ben.write('ben', 'a'), await carl.write('carl', 'a')];
  for (const event of first) for (const each of [ann, carl]) await each.receive(event);
  await carl.deliver();
  await carl.rows(async (rows) => {
    for (let k = 0; k < 32; k++) {
      const entry = { boardId: BOARD, docSeq: 1, bytes: new Uint8Array([0, 0]), k, hi: 1, queuedAt: 0, hold: null };
      await rows.outbox.add({ ...entry, batchId: null, resend: { fromEpoch: 0 } });
    }
  });
  await remove(ben);
  await carl.follow();
  expect(await carl.adopt()).toMatchObject({ status: 'entered', epoch: 1 });
  // the one edit that was under the old key
  expect(await carl.rows((rows) => rows.outbox.all())).toHaveLength(1);
});
