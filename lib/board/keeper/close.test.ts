import { expect, test, vi } from 'vitest';
import { endBoardMembership } from '../epochs/ending.ts';
import { createEpochWatch } from '../epochs/epoch-watch.ts';
import { followBoardEpoch } from '../epochs/follow.ts';
import { epochKeys, rekeyAfter } from '../epochs/rekey-fixture.ts';
import { createOther } from '../receive/receive-fixture.ts';
import { removeBoardFromDevice } from '../remove-from-device/remove-board.ts';
import { createMemberDevice } from '../session/session-fixture.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { type CloseNeeds, closeBoard, forgetCalledOff, resumeCloseBoard } from './close.ts';
import { A, B, createKeeperDevice } from './keeper-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const REFUSED = { status: 'waiting', reason: 'changes' } as const;

/** Ann keeps a board, and nothing that she writes is sent. */
async function createAnn() {
  const ann = await createKeeperDevice();
  const { session, needs, run, receive } = await ann.open();
  await receive((await createOther(21)).write('ben', 1));
  const closing: CloseNeeds = { ...needs, flush: async () => {} };
  return {
    ...ann,
    session,
    closing,
    close: (discardUnsent = false) => run(closeBoard(closing, { discardUnsent })),
    resume: (changes: Partial<CloseNeeds> = {}) => run(resumeCloseBoard({ ...closing, ...changes })),
  };
}

test('the keeper closes a board for all members, and each reads which of their edits reached no relay', async () => {
  const ann = await createAnn();
  expect(await ann.resume()).toEqual({ status: 'none' });
  await ann.session.dispatch({ type: 'addColumn', name: 'To do' });
  expect(await ann.close()).toEqual(REFUSED);
  await expect(ann.session.dispatch({ type: 'addColumn', name: 'Done' })).rejects.toThrow('This board is closing');
  expect(await ann.close(true)).toMatchObject({
    status: 'ended',
    ended: { kind: 'closed', epoch: 1, unsentChanges: 1 },
  });
  expect(ann.session.snapshot()).toMatchObject({ status: 'read-only', ended: { kind: 'closed' } });

  const ben = await createMemberDevice(5, 6, { relays: [A, B] });
  const session = await ben.open();
  for (const name of ['Mine', 'Mine, too']) await session.dispatch({ type: 'addColumn', name });
  const { clock, member, database } = ben;
  const epochs = createEpochWatch({ session, clock, relays: ann.ports, person: member.person });
  const person = { ...session, pubkey: member.person, signer: {} as never };
  await clock.pass(60_000);
  expect(await followBoardEpoch({ session, person, clock, epochs })).toMatchObject({ outcome: 'closed' });
  expect(await endBoardMembership({ session, person, clock }, 1)).toMatchObject({ kind: 'closed', unsentChanges: 2 });

  const removal = { boardId: BOARD, person: member.person };
  await session.close();
  const lock = <T>(_name: string, work: () => Promise<T>) => work();
  expect(await removeBoardFromDevice({ database, clock, lock }, removal)).toEqual({ unsentChanges: 2 });
});

test('a board that no relay closes stays open for all others, and closes when one is back', async () => {
  const ann = await createAnn();
  for (const address of [A, B]) ann.relay(address).answer = () => 'unavailable';
  expect(await ann.close()).toEqual({ status: 'waiting', reason: 'relay' });
  expect(await ann.resume({ isOnline: () => false })).toEqual({ status: 'waiting', reason: 'offline' });
  ann.relay(B).answer = () => 'returned';
  await ann.clock.pass(60_000);
  expect(await ann.resume()).toMatchObject({ status: 'ended', ended: { kind: 'closed' } });
});

test('a board that no relay has closed stays open when its keeper has changed its key since, which they read', async () => {
  const ann = await createAnn();
  for (const address of [A, B]) ann.relay(address).answer = () => 'unavailable';
  await ann.close();
  const own = ann.offered[0]?.event;
  if (!own) throw new Error('Nothing was sent');
  const tried = ann.offered.length;
  const rival = rekeyAfter(epochKeys(0), { to: [ann.member.subKeyPubkey], above: own, now: own.created_at + 60 });
  for (const address of [A, B]) {
    ann.relay(address).answer = () => 'returned';
    ann.relay(address).held.set(rival.id, rival);
  }
  await ann.clock.pass(10 * 60_000);
  expect(await ann.resume()).toEqual({ status: 'waiting', reason: 'lower-winner' });
  expect(ann.offered).toHaveLength(tried);

  // the device comes into the epoch of the other key
  await ann.rows(async (rows) => {
    const [board, epoch, counters] = [
      await rows.get('boards'),
      await rows.get('epochs', 0),
      await rows.get('counters'),
    ];
    if (!board?.receiverAnchor || !epoch || !counters) throw new Error('There is no board');
    await rows.put('boards', { ...board, receiverAnchor: { ...board.receiverAnchor, currentEpoch: 1 } });
    const opened = { winnerId: rival.id, rekeyCreatedAt: rival.created_at };
    await rows.put('epochs', { ...epoch, epoch: 1, keys: epochKeys(1, 100), ...opened });
    await rows.put('counters', { ...counters, currentEpoch: 1 });
  });
  await ann.session.close();
  const { needs, run, session } = await ann.open();
  const closing = { ...needs, flush: async () => {} };
  expect(await run(resumeCloseBoard(closing))).toEqual({ status: 'called-off' });
  expect(session.snapshot()).not.toHaveProperty('closing');
  expect(await run(resumeCloseBoard(closing))).toEqual({ status: 'called-off' });
  await forgetCalledOff(session);
  expect(await run(resumeCloseBoard(closing))).toEqual({ status: 'none' });
  expect(ann.offered).toHaveLength(tried);
});

test('nothing closes a board as long as no relay that counts has said which keys it holds', async () => {
  const ann = await createAnn();
  for (const address of [A, B]) ann.relay(address).answer = () => 'unavailable';
  await ann.close();
  const tried = ann.offered.length;
  await ann.session.close();
  await ann.rows(async (rows) => {
    for (const relay of await rows.all('relays')) await rows.put('relays', { ...relay, counting: false });
  });
  for (const address of [A, B]) ann.relay(address).answer = () => 'returned';
  await ann.clock.pass(10 * 60_000);
  const stored = async () => ({ queried: [A, B], eosed: [], unavailable: [A, B] });
  const { needs, run } = await ann.open();
  const closing = { ...needs, relays: { ...ann.ports, stored }, flush: async () => {} };
  expect(await run(resumeCloseBoard(closing))).toEqual({ status: 'waiting', reason: 'relay' });
  expect(ann.offered).toHaveLength(tried);
});

test('a board closes although a computer whose clock is ahead has made its last key', async () => {
  const ann = await createAnn();
  await ann.session.close();
  await ann.rows(async (rows) => {
    const epoch = await rows.get('epochs', 0);
    if (epoch) await rows.put('epochs', { ...epoch, rekeyCreatedAt: Math.floor(ann.clock.nowMs() / 1000) + 60 });
  });
  const { needs, run } = await ann.open();
  expect(await run(closeBoard({ ...needs, flush: async () => {} }))).toMatchObject({ status: 'ended' });
});

test('a key that another computer of the keeper has made comes first', async () => {
  const ann = await createAnn();
  for (const address of [A, B]) ann.relay(address).answer = () => 'unavailable';
  await ann.close();
  const own = ann.offered[0]?.event;
  if (!own) throw new Error('Nothing was sent');
  const rival = rekeyAfter(epochKeys(0), { to: [ann.member.subKeyPubkey], below: own });
  for (const address of [A, B]) {
    ann.relay(address).answer = () => 'returned';
    ann.relay(address).held.set(rival.id, rival);
  }
  // it had the closing event all the time
  ann.relay(A).held.set(own.id, own);
  await ann.clock.pass(60_000);
  expect(await ann.resume()).toEqual({ status: 'waiting', reason: 'lower-winner' });
  const { board, counters, transition } = await ann.rows(async (rows) => ({
    board: await rows.get('boards'),
    counters: await rows.get('counters'),
    transition: await rows.get('epochTransitions', 1),
  }));
  expect(board).not.toHaveProperty('ended');
  expect(counters).toMatchObject({ closingBoard: null, closeRequested: { person: ann.member.person } });
  expect(transition).toMatchObject({ outcome: 'opened', winner: { id: rival.id }, closureLoser: own.id });
});
