import { describe, expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import { ANN, createTestBoard } from '../document/board-fixture.ts';
import { addColumn } from '../document/columns.ts';
import { setName } from '../document/meta.ts';
import { deriveClientId } from '../encoding/client-ids.ts';
import { nextWriterIdentity } from '../receive/identities.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { createDevice, createMemberDevice, type TestDevice } from './session-fixture.ts';

const name = (text: string) => ({ type: 'setName', name: text }) as const;

/** What the disk holds of the board. */
async function onDisk(device: TestDevice) {
  const { outbox, updates } = await device.rows(async (rows) => ({
    outbox: await rows.outbox.all(),
    updates: await rows.all('docUpdates'),
  }));
  const doc = new Y.Doc();
  for (const { bytes } of updates) Y.applyUpdate(doc, bytes);
  return { outbox, updates, name: doc.getMap('meta').get('name') };
}

/** Ben's client id: when two write at the same time, the value of the higher id holds. */
const BEN = Number.MAX_SAFE_INTEGER;

/** An edit of another member. */
function editOfBen(text: string): Uint8Array {
  const board = createTestBoard(BEN);
  setName(board, text);
  return board.edits[0] as Uint8Array;
}

describe('an edit', () => {
  test('stands on the board and waits while the disk is full, and the next one is refused until there is space', async () => {
    const device = await createMemberDevice();
    const session = await device.open();
    await session.dispatch(name('Tea'));
    // the engine closes the database before it says why
    const write = vi.spyOn(device.database, 'write').mockRejectedValue(new DOMException('Full', 'QuotaExceededError'));
    write.mockRejectedValueOnce(new DOMException('Closed', 'AbortError'));
    const milk = session.dispatch(name('Milk'));
    await device.clock.pass(5_000);
    expect(session.snapshot()).toMatchObject({ name: 'Milk', status: 'saving', hasNoSpace: true });
    await expect(session.dispatch(name('Cake'))).rejects.toThrow('Full');

    write.mockRestore();
    await device.clock.pass(5_000);
    await milk;
    await session.dispatch(name('Cocoa'));
    expect(session.snapshot()).not.toHaveProperty('hasNoSpace');
    expect(await onDisk(device)).toMatchObject({ name: 'Cocoa', outbox: { length: 3 } });
  });

  test('is on the disk when its writer is told so, and waits there to be sent', async () => {
    const device = await createMemberDevice();
    const session = await device.open();
    const seen: unknown[] = [];
    session.subscribe((view) => seen.push([view.status, view.name]));
    await session.dispatch(name('Tea'));
    expect(seen).toEqual([
      ['saved', ''],
      ['saving', ''],
      ['saved', 'Tea'],
    ]);
    const { id } = await session.dispatch(
      { type: 'addColumn', name: 'To do' },
      { authorPubkey: device.member.person, text: '' },
    );
    const card = { type: 'createRecord', input: { status: id as string, title: 'Milk' } } as const;
    await session.dispatch(card, { authorPubkey: device.member.person, text: 'added it' });

    const { outbox, updates } = await onDisk(device);
    const clientId = deriveClientId(BOARD, device.device, 0);
    expect(updates).toMatchObject([1, 2, 3].map((seq) => ({ seq, origin: 'local', clientId, k: 0 })));
    expect(outbox).toMatchObject(
      updates.map(({ seq, bytes }) => ({ docSeq: seq, bytes, hold: null, batchId: null, k: 0 })),
    );
    expect(await device.rows((rows) => rows.get('hi', 0))).toMatchObject({ hi: outbox.at(-1)?.hi });

    const before = session.snapshot();
    expect(before.records).toMatchObject([{ title: 'Milk', activity: [{ text: 'added it' }] }]);
    await session.close();
    const again = await device.open();
    expect(again.snapshot()).toEqual({ ...before, status: 'saved', hasUndo: false });
    expect((await again.dispatch({ type: 'undo' })).id).toBeUndefined();
    expect((await onDisk(device)).outbox).toHaveLength(3);
  });

  test('that others could not take is not kept, and all is as before', async () => {
    const device = await createDevice();
    const session = await device.open();
    await session.dispatch(name('Tea'));
    const stored = await onDisk(device);
    const attempts = [
      [() => session.commit((board) => void board.meta.delete('name')), 'bare delete'],
      [() => session.commit((board) => [1, 2].map((each) => board.meta.set('x', each)).join()), 'exactly one'],
      [() => session.dispatch(name('x'.repeat(1_500_000))), 'too large'],
      [() => session.dispatch({ type: 'renameColumn', id: 'gone', name: '' }), 'no such column'],
    ] as const;
    for (const [attempt, reason] of attempts) await expect(attempt()).rejects.toThrow(reason);
    expect(await onDisk(device)).toEqual(stored);
    expect(session.snapshot()).toMatchObject({ name: 'Tea', status: 'error' });
    await session.dispatch(name('Milk'));
    expect(session.snapshot()).toMatchObject({ name: 'Milk', status: 'saved' });
    expect(session.snapshot().error).toBeUndefined();
    expect((await onDisk(device)).name).toBe('Milk');
  });

  test('is stored together with what belongs to it, or not at all', async () => {
    const device = await createDevice();
    const session = await device.open();
    const write = vi.fn(async (rows) => rows.put('hi', { boardId: BOARD, k: 7, hi: 1 }));
    await session.commit((board) => void setName(board, 'Tea'), { stores: ['hi'], write });
    write.mockRejectedValueOnce(new Error('disk full'));
    const failed = session.commit((board) => void setName(board, 'Milk'), { stores: ['hi'], write });
    await expect(failed).rejects.toThrow('disk full');
    expect(session.snapshot().name).toBe('Tea');
    expect((await onDisk(device)).name).toBe('Tea');
  });

  test('of a person does not wait for those that arrive', async () => {
    const session = await (await createDevice()).open();
    const order: string[] = [];
    const turns = [1, 2, 3].map((each) => session.turn([], async () => void order.push(`turn ${each}`)));
    await Promise.resolve();
    const typed = session.dispatch(name('Tea')).then(() => order.push('typed'));
    await Promise.all([...turns, typed]);
    expect(order).toEqual(['turn 1', 'typed', 'turn 2', 'turn 3']);
  });

  test('in another person’s name is refused', async () => {
    const session = await (await createMemberDevice()).open();
    await expect(session.dispatch(name('Tea'), { authorPubkey: ANN, text: '' })).rejects.toThrow('fence');
  });
});

describe('an edit of another member', () => {
  test('is on the board once it is stored', async () => {
    const device = await createDevice();
    const session = await device.open();
    await session.dispatch(name('Tea'));
    const update = editOfBen('Milk');
    const stopped = session.turn([], async (turn) => {
      expect(turn.apply(update).getMap('meta').get('name')).toBe('Milk');
      expect(turn.doc.getMap('meta').get('name')).toBe('Tea');
      throw new Error('disk full');
    });
    await expect(stopped).rejects.toThrow('disk full');
    expect(session.snapshot()).toMatchObject({ name: 'Tea', hasUndo: true });

    const replaced = { recordId: 'tea', field: 'title', mine: 'a', theirs: 'b' } as const;
    await session.turn([], async (turn) => {
      turn.apply(update);
      turn.showReplaced([replaced]);
    });
    expect(session.snapshot()).toMatchObject({ name: 'Milk', hasUndo: false, replaced: [{ id: 1, ...replaced }] });
    session.dismissReplaced(1);
    expect(session.snapshot().replaced).toEqual([]);
  });

  test('that the library cannot take changes nothing, and the next one passes', async () => {
    const session = await (await createDevice()).open();
    await session.dispatch(name('Tea'));
    const board = createTestBoard(BEN);
    setName(board, 'Milk');
    addColumn(board, 'To do');
    const [first, second] = board.edits as [Uint8Array, Uint8Array];
    await session.turn([], async (turn) => {
      expect(() => turn.apply(second)).toThrow('missing');
      turn.apply(first);
      expect(turn.apply(second).getMap('columns').size).toBe(1);
    });
    await session.dispatch({ type: 'addLabel', name: 'Hot', color: 'red' });
    await session.turn([], async (turn) => {
      const copy = turn.apply(editOfBen('Milk'));
      expect(Y.encodeStateVector(copy)).toEqual(Y.encodeStateVector(turn.doc));
    });
    expect(session.snapshot()).toMatchObject({ name: 'Milk', columns: [{ name: 'To do' }], labels: [{ name: 'Hot' }] });
  });
});

describe('two windows', () => {
  test('the second follows, and can take the board', async () => {
    const device = await createDevice();
    const first = await device.open();
    await first.dispatch(name('Tea'));
    const second = await device.follow();
    expect(second.snapshot()).toMatchObject({ name: 'Tea', status: 'read-only' });
    await first.dispatch(name('Milk'));
    await second.refresh();
    expect(second.snapshot().name).toBe('Milk');
    await expect(second.dispatch(name('Cake'))).rejects.toThrow('fence');
    await first.turn(['docState', 'docUpdates'], async ({ rows, reload }) => {
      const board = createTestBoard(BEN);
      setName(board, 'From a snapshot');
      const bytes = Y.encodeStateAsUpdate(board.doc);
      await rows.deleteAll('docUpdates');
      await rows.put('docState', { boardId: BOARD, bytes, throughSeq: 2 });
      reload();
    });
    await second.refresh();
    for (const window of [first, second]) expect(window.snapshot().name).toBe('From a snapshot');

    const typed = first.dispatch(name('Typed')).then(
      () => 'Typed',
      () => 'From a snapshot',
    );
    const thief = await device.open({ steal: true });
    await expect.poll(() => first.isClosed).toBe(true);
    await expect(first.dispatch(name('Lost'))).rejects.toThrow('fence');
    expect(thief.snapshot().name).toBe(await typed);
    await thief.dispatch(name('Mine'));
    expect((await onDisk(device)).updates.at(-1)).toMatchObject({ k: expect.toSatisfy((k: number) => k > 0) });
  });

  test('the second waits until the first has stored all and ended what serves it', async () => {
    const device = await createDevice();
    const first = await device.open();
    const ended = vi.fn(async () => {
      await expect(first.turn([], async () => {})).rejects.toThrow('fence');
    });
    first.onClose(ended);
    const opening = device.open();
    const edits = ['Tea', 'Milk'].map((text) => first.dispatch(name(text)));
    await Promise.resolve();
    const closed = first.close();
    expect(first.snapshot().status).toBe('read-only');
    const second = await opening;
    await Promise.all([closed, ...edits]);
    expect(ended).toHaveBeenCalledOnce();
    expect(second.snapshot().name).toBe('Milk');

    const stopped = new AbortController();
    const third = device.open({ signal: stopped.signal });
    stopped.abort(new Error('gone'));
    await expect(third).rejects.toThrow('gone');
  });
});

test('a device that has lost its last edits writes no others in their place', async () => {
  const device = await createDevice();
  const session = await device.open();
  await session.dispatch(name('Tea'));
  await session.dispatch(name('Milk'));
  await session.close();
  await device.rows((rows) => rows.delete('docUpdates', 2));
  const again = await device.open();
  expect(again.snapshot().name).toBe('Tea');
  await again.dispatch(name('Cake'));
  expect((await onDisk(device)).updates.at(-1)).toMatchObject({ k: 1, start: 0 });
});

const ids = (count: number) => Array.from({ length: count }, (_, k) => k);

test.each<[string, Partial<BoardCounters>, { readonly k: number; readonly writerHold: string | null }]>([
  ['31 used', { k: 30, countedIdsByEpoch: { 0: ids(31) } }, { k: 31, writerHold: null }],
  [
    'all used',
    { k: 40, countedIdsByEpoch: { 0: ids(32) }, lastIdByEpoch: { 0: 31 } },
    { k: 31, writerHold: 'last-id-catchup' },
  ],
  [
    'the last one void',
    { k: 40, countedIdsByEpoch: { 0: ids(32) }, lastIdByEpoch: { 0: 30 } },
    { k: 30, writerHold: 'voided-last-id' },
  ],
  [
    'the last one unknown',
    { k: 5, countedIdsByEpoch: { 0: ids(32) }, lastIdByEpoch: { 0: 99 } },
    { k: 5, writerHold: 'last-id-catchup' },
  ],
  ['no counter left', { k: 2 ** 32 - 1 }, { k: 2 ** 32 - 1, writerHold: 'counter-exhausted' }],
  ['the next one taken by another device', { k: 7 }, { k: 9, writerHold: null }],
])('under which counter a device goes on: %s', async (_what, changes, expected) => {
  const device = await createDevice();
  await (await device.open()).close();
  const identity = await device.rows(async (rows) => {
    const clientId = (k: number) => deriveClientId(BOARD, device.device, k);
    await rows.put('voided', { boardId: BOARD, clientId: clientId(30), from: 1 });
    const other = { devicePrefix: 'ee'.repeat(8), madeEpochs: [], postedEpochs: [] };
    await rows.put('clients', { boardId: BOARD, clientId: clientId(8), ...other });
    const counters = (await rows.get('counters')) as BoardCounters;
    return nextWriterIdentity(rows, { ...counters, ...changes }, device.device);
  });
  expect(identity).toEqual(expected);
});
