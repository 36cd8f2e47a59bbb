import { expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import type { NostrEvent } from '../../nostr/event.ts';
import { deriveClientId } from '../encoding/client-ids.ts';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import { drainReceiverInbox } from './drain.ts';
import { createOther, createReceiving } from './receive-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const HOUR = 60 * 60;

test('an edit is taken once, and kept', async () => {
  const ann = await createReceiving();
  const ben = await createOther(21);
  const edit = ben.write('name', 'Tea');
  expect(await ann.receive(edit)).toMatchObject({ status: 'applied' });
  expect(await ann.receive(edit)).toEqual({ status: 'duplicate' });
  expect(ann.session.snapshot().name).toBe('Tea');
  await ann.session.close();
  const again = await ann.open();
  expect(again.snapshot().name).toBe('Tea');
  await again.close();
});

test('edits that build on a missing one wait until it comes', async () => {
  const ann = await createReceiving();
  const ben = await createOther(21);
  const [first, ...others] = ['a', 'b', 'c', 'd'].map((key) => ben.write(key, 1));
  for (const edit of others) expect(await ann.receive(edit)).toMatchObject({ status: 'staged' });
  expect(await drainReceiverInbox(ann.needs)).toBe(0);
  expect(await ann.receive(first as NostrEvent)).toMatchObject({ status: 'applied', freesOthers: true });
  expect(await drainReceiverInbox(ann.needs)).toBe(3);
  expect(await ann.meta()).toEqual({ a: 1, b: 1, c: 1, d: 1 });
  const left = await ann.rows((rows) => Promise.all([rows.count('inbox'), rows.get('counters')]));
  expect(left).toMatchObject([0, { missedClients: [], inboxShares: [] }]);
});

test('edits that wait for each other are taken as one', async () => {
  const ann = await createReceiving();
  const [ben, carl] = [await createOther(21), await createOther(31)];
  ben.write('name', 'Tea');
  carl.hear(...ben.board.edits);
  const answer = carl.write('name', 'Tea?');
  ben.hear(...carl.board.edits);
  ben.write('name', 'Tea!');
  const [both] = ben.sign(Y.mergeUpdates(ben.board.edits));

  expect(await ann.receive(answer)).toMatchObject({ status: 'staged' });
  expect(await ann.receive(both as NostrEvent)).toMatchObject({ status: 'staged', freesOthers: true });
  expect(await drainReceiverInbox(ann.needs)).toBe(2);
  expect(await ann.meta()).toEqual({ name: 'Tea!' });
});

test('they are also taken when others wait that came while the clock was ahead', async () => {
  const ann = await createReceiving();
  const [ben, carl] = [await createOther(21), await createOther(31)];
  ben.write('name', 'Tea');
  carl.hear(...ben.board.edits);
  const answer = carl.write('name', 'Tea?');
  ben.hear(...carl.board.edits);
  const dated = ben.write('name', 'Tea!', NOW + 24 * HOUR);
  const [both] = ben.sign(Y.mergeUpdates(ben.board.edits));

  ann.clock.setBack(-24 * HOUR * 1000);
  expect(await ann.receive(dated)).toMatchObject({ status: 'staged' });
  ann.clock.setBack(24 * HOUR * 1000);
  for (const event of [answer, both as NostrEvent]) await ann.receive(event);
  await drainReceiverInbox(ann.needs);
  expect(await ann.meta()).toEqual({ name: 'Tea!' });
});

test('an edit is put together from parts that come in any order', async () => {
  const ann = await createReceiving();
  const ben = await createOther(21);
  ben.board.meta.set('text', 'x'.repeat(60_000));
  const parts = ben.sign(ben.board.edits[0] as Uint8Array);
  expect(parts).toHaveLength(3);
  const results: string[] = [];
  for (const part of parts.toReversed()) results.push((await ann.receive(part)).status);
  expect(results).toEqual(['staged', 'staged', 'applied']);
  expect(await ann.meta()).toEqual({ text: 'x'.repeat(60_000) });
  expect(await ann.rows((rows) => rows.count('inbox'))).toBe(0);
});

test('an edit whose sending was cut short is taken once it has been signed anew, and keeps no later one out', async () => {
  const ann = await createReceiving();
  const ben = await createOther(21);
  const write = (text: string) => {
    ben.board.meta.set(text, text.repeat(60_000));
    return ben.board.edits.at(-1) as Uint8Array;
  };
  for (const [index, text] of ['a', 'b', 'c', 'd'].entries()) {
    const edit = write(text);
    const [[first, second], again] = [ben.sign(edit), ben.sign(edit, NOW + 60)];
    await ann.receive(first as NostrEvent);
    const results: string[] = [];
    for (const part of again) results.push((await ann.receive(part)).status);
    expect(results.at(-1)).toBe('applied');
    // another relay gives it later
    expect(await ann.receive(second as NostrEvent)).toEqual({ status: 'duplicate' });
    expect(Object.keys(await ann.meta())).toHaveLength(index + 1);
  }
  expect(await ann.rows((rows) => rows.count('inbox'))).toBe(0);
});

test('an edit that is dated ahead is taken once its time has come', async () => {
  const ann = await createReceiving();
  const ben = await createOther(21);
  expect(await ann.receive(ben.write('name', 'Tea', NOW + 2 * HOUR))).toEqual({ status: 'future' });
  expect(await drainReceiverInbox(ann.needs)).toBe(0);
  await ann.clock.pass(2 * HOUR * 1000);
  expect(await drainReceiverInbox(ann.needs)).toBe(1);
  expect(await ann.rows((rows) => rows.count('future'))).toBe(0);
});

test('an edit that can’t be judged yet is kept, and one that never counts is settled', async () => {
  const ann = await createReceiving();
  const { boardId } = ann.session;
  const other = (byte: number) => createOther(byte);
  const [collided, busy, harmful] = [await other(21), await other(31), await other(41)];
  await ann.rows(async (rows) => {
    const clientId = deriveClientId(BOARD, collided.member.device, 0);
    const devicePrefix = 'f'.repeat(16);
    await rows.put('clients', { boardId, clientId, devicePrefix, madeEpochs: [0], postedEpochs: [0] });
    const window = Math.floor(NOW / 600);
    await rows.put('receiverRates', { boardId, device: busy.member.device, window, count: 640, chargedIds: [] });
    for (const eventId of ['a', 'b', 'c']) {
      await rows.put('blocked', { boardId, eventId, participant: harmful.member.person });
    }
  });
  for (const [writer, result, again] of [
    [collided, { status: 'refused', reason: 'client id collision' }, 'duplicate'],
    [busy, { status: 'rate-dropped' }, 'duplicate'],
    [harmful, { status: 'staged', reason: 'quarantined' }, 'duplicate'],
  ] as const) {
    const edit = writer.write('name', 'Tea');
    expect(await ann.receive(edit)).toEqual(result);
    expect(await ann.receive(edit)).toEqual({ status: again });
  }
  expect(await ann.receive({ ...collided.write('a', 1), sig: '00' } as NostrEvent)).toMatchObject({
    status: 'refused',
  });
  expect(await ann.receive(collided.write('b', 1), 'wss://strange.example/')).toMatchObject({ status: 'deferred' });
  expect(await ann.meta()).toEqual({});
});

test('a writer sees which of their values another member has replaced', async () => {
  const ann = await createReceiving();
  // its ids are higher than Ann's, so its writer wins
  const others = await Promise.all([21, 31, 41, 51, 61].map((byte) => createOther(byte)));
  const ben = others.toSorted((a, b) => b.board.doc.clientID - a.board.doc.clientID)[0];
  if (!ben) throw new Error();
  await ann.session.dispatch({ type: 'addColumn', name: 'To do' });
  const [column] = ann.session.snapshot().columns;
  const card = { status: column?.id ?? '', title: 'Milk' };
  const { id = '' } = await ann.session.dispatch({ type: 'createRecord', input: card });
  const edits = await ann.rows((rows) => rows.all('docUpdates'));
  ben.hear(...edits.map(({ bytes }) => bytes));
  (ben.board.records.get(id) as Y.Map<unknown>).set('title', 'Oat milk');
  await ann.session.dispatch({ type: 'updateRecordFields', id, patch: { title: 'Soy milk' } });
  await ann.receive(ben.sign(ben.board.edits.at(-1) as Uint8Array)[0] as NostrEvent);
  expect(ann.session.snapshot().replaced).toMatchObject([{ recordId: id, mine: 'Soy milk', theirs: 'Oat milk' }]);
});
