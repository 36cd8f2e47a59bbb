import { IDBFactory } from 'fake-indexeddb';
import { deleteDB, openDB } from 'idb';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { toHex, utf8 } from '../../crypto/bytes.ts';
import { DatabaseErasedError } from '../../storage/database-connection.ts';
import { DatabaseTooNewError } from '../../storage/open-database.ts';
import { SealedRecordError } from '../../storage/seal.ts';
import type { BoardRow } from './board-rows.ts';
import type { RegistryRow } from './keeper-rows.ts';
import { DatabaseUpgradeBlockedError, openPlosketDatabase } from './open-database.ts';
import type { InboxRow } from './received-rows.ts';
import { STORE_NAMES } from './schema.ts';
import type { OutboxEntry } from './sent-rows.ts';

const BOARD = '0b6e1f0a-3c5d-4e7f-8a9b-0c1d2e3f4a5b';
const OTHER = '1b6e1f0a-3c5d-4e7f-8a9b-0c1d2e3f4a5b';
const PERSON = 'ab'.repeat(32);
const DEVICE = 'cd'.repeat(32);

beforeEach(() => {
  globalThis.indexedDB = new IDBFactory();
});

const entry = (boardId: string, changes: Partial<OutboxEntry> = {}): Omit<OutboxEntry, 'id'> => ({
  boardId,
  docSeq: 1,
  bytes: utf8('what somebody wrote'),
  k: 0,
  hi: 1,
  queuedAt: 1000,
  hold: null,
  batchId: null,
  ...changes,
});

const device = (participant: string): RegistryRow => ({
  boardId: BOARD,
  participant,
  device: DEVICE,
  prefix: DEVICE.slice(0, 16),
  latestSubKey: DEVICE,
  latestSubKeyEpoch: 0,
  credentialExpiresAt: 1,
  firstSeen: 1,
  lastSeen: 1,
  firstReceived: 1,
  revoked: false,
  conflicted: false,
});

test('every row comes back as it was written, also after a restart', async () => {
  const board: BoardRow = { boardId: BOARD, created: 2 ** 40, localOnly: false, creator: PERSON };
  const credential = { id: `identity:credential:${PERSON}:${DEVICE}`, credential: { tags: [['d', PERSON]], at: null } };
  const first = await openPlosketDatabase();
  const id = await first.write(STORE_NAMES, async (rows) => {
    const own = rows.ofBoard(BOARD);
    await own.put('boards', board);
    await own.put('hi', { boardId: BOARD, k: 3, hi: 9 });
    await own.put('registry', device(PERSON));
    await rows.device.put(credential);
    return own.outbox.add(entry(BOARD));
  });
  await first.close();

  const second = await openPlosketDatabase();
  await second.read(STORE_NAMES, async (rows) => {
    const own = rows.ofBoard(BOARD);
    expect(await rows.boards()).toEqual([board]);
    expect(await own.get('boards')).toEqual(board);
    expect(await own.get('hi', 3)).toEqual({ boardId: BOARD, k: 3, hi: 9 });
    expect(await own.get('registry', PERSON, DEVICE)).toEqual(device(PERSON));
    expect(await own.all('registry', PERSON)).toEqual([device(PERSON)]);
    expect(await rows.device.get(credential.id)).toEqual(credential);
    expect(await rows.device.startingWith(`identity:credential:${PERSON}:`)).toEqual([credential]);
    expect(await rows.device.startingWith(`identity:credential:${DEVICE}:`)).toEqual([]);
    expect(await own.outbox.all()).toEqual([{ ...entry(BOARD), id }]);
  });
});

test('a database that was first opened on a full disk says so, and opens as soon as there is space', async () => {
  const { put } = IDBObjectStore.prototype;
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, ...row) {
    const request = put.apply(this, row);
    // as engines do, which tell the reason only with the transaction
    (this.transaction as unknown as { _abort(name: string): void })._abort('QuotaExceededError');
    return request;
  });
  onTestFinished(() => full.mockRestore());
  for (let look = 0; look < 2; look++)
    await expect(openPlosketDatabase()).rejects.toMatchObject({ name: 'QuotaExceededError' });
  full.mockRestore();
  const database = await openPlosketDatabase();
  await database.write(['device'], (rows) => rows.device.put({ id: 'a', at: 1 }));
});

test('a search of the disk finds neither words nor people', async () => {
  const database = await openPlosketDatabase();
  const event = { id: DEVICE, pubkey: DEVICE, created_at: 1, kind: 1470, tags: [], content: 'sealed', sig: 'ef' };
  const waiting: InboxRow = {
    boardId: BOARD,
    epoch: 0,
    eventId: DEVICE,
    event,
    participant: PERSON,
    device: DEVICE,
    reason: 'ready',
    byteLength: 1,
    receivedAt: 1,
  };
  await database.write(STORE_NAMES, async (rows) => {
    const own = rows.ofBoard(BOARD);
    await own.put('boards', { boardId: BOARD, created: 1, localOnly: true, joinedPerson: PERSON });
    await own.put('registry', device(PERSON));
    await own.put('inbox', waiting);
    await own.outbox.add(entry(BOARD));
    await own.put('signed', {
      boardId: BOARD,
      eventId: DEVICE,
      epoch: 0,
      createdAt: 1,
      origin: 'local',
      // bytes that are a part of an opened row
      bytes: utf8('sealed, beside what somebody wrote').subarray(0, 6),
      devicePubkey: DEVICE,
      possiblyPublished: false,
      returnedBy: [],
    });
    await rows.device.put({ id: `identity:obrin-login:${PERSON}`, value: 'what somebody wrote' });
  });
  const raw = await openDB('plosket');
  const stored = (await Promise.all(STORE_NAMES.map((store) => raw.getAll(store)))).flat();
  const onDisk = JSON.stringify(stored, (_name, value) =>
    ArrayBuffer.isView(value) ? toHex(new Uint8Array(value.buffer)) : value,
  );
  expect(stored).toHaveLength(7);
  expect(onDisk).toContain('"content":"sealed"');
  for (const secret of [PERSON, 'what somebody wrote', toHex(utf8('what somebody wrote')), toHex(utf8(PERSON))]) {
    expect(onDisk).not.toContain(secret);
  }
});

test('rows are found for one board alone', async () => {
  const database = await openPlosketDatabase();
  await database.write(STORE_NAMES, async (rows) => {
    for (const boardId of [BOARD, OTHER]) {
      const own = rows.ofBoard(boardId);
      for (const epoch of [0, 1, 2]) {
        for (const clientId of [5, 7]) await own.put('seen', { boardId, epoch, clientId, hi: epoch });
      }
      await own.put('docState', { boardId, bytes: new Uint8Array(), throughSeq: 0 });
      await own.outbox.add(entry(boardId, { docSeq: 1, queuedAt: 2000, batchId: 'batch' }));
      await own.outbox.add(entry(boardId, { docSeq: 2, queuedAt: 1000 }));
    }
  });
  await database.write(STORE_NAMES, async (rows) => {
    const own = rows.ofBoard(BOARD);
    expect(await own.count('seen')).toBe(6);
    expect((await own.all('seen', 1)).map(({ clientId }) => clientId)).toEqual([5, 7]);
    expect((await own.after('seen', 1, 5)).map(({ epoch, clientId }) => [epoch, clientId])).toEqual([[1, 7]]);
    // in this order also when the time of day was set back in between
    expect((await own.outbox.all()).map(({ docSeq }) => docSeq)).toEqual([1, 2]);
    expect((await own.outbox.inBatch('batch')).map(({ docSeq }) => docSeq)).toEqual([1]);
    await own.deleteAll('seen', 1);
    await own.deleteAll('docState');
    expect(await own.count('seen')).toBe(4);
    expect(await own.get('docState')).toBeUndefined();
    expect(await rows.ofBoard(OTHER).count('seen')).toBe(6);
    expect(await rows.ofBoard(OTHER).count('docState')).toBe(1);
    await expect(own.put('hi', { boardId: OTHER, k: 0, hi: 0 })).rejects.toThrow('another board');
  });
});

test('all of a step is kept, or nothing', async () => {
  const database = await openPlosketDatabase();
  const failing = database.write(['hi'], async (rows) => {
    await rows.ofBoard(BOARD).put('hi', { boardId: BOARD, k: 0, hi: 1 });
    throw new Error('The fence was replaced.');
  });
  await expect(failing).rejects.toThrow('The fence was replaced.');
  expect(await database.read(['hi'], (rows) => rows.ofBoard(BOARD).count('hi'))).toBe(0);
});

test('values that would not come back as they were are refused, and so are rows that were moved', async () => {
  const database = await openPlosketDatabase();
  const write = (value: unknown) =>
    database.write(['device'], (rows) => rows.device.put({ id: 'a', value: value as never }));
  await expect(write(new Map([[1, 2]]))).rejects.toThrow('cannot be kept');
  await write('kept');
  const raw = await openDB('plosket');
  await raw.put('device', { ...(await raw.get('device', 'a')), id: 'b' });
  await expect(database.read(['device'], (rows) => rows.device.get('b'))).rejects.toThrow(SealedRecordError);
});

test('tables that an older version lacks are added, and a newer version is left alone', async () => {
  const older = await openDB('plosket', 6, {
    upgrade: (fresh) => void fresh.createObjectStore('hi', { keyPath: ['boardId', 'k'] }),
  });
  await older.put('hi', { boardId: BOARD, k: 1, hi: 2 });
  await expect(openPlosketDatabase()).rejects.toThrow(DatabaseUpgradeBlockedError);
  older.close();

  const database = await openPlosketDatabase();
  const kept = await database.read(['hi', 'epochTransitions'], (rows) => rows.ofBoard(BOARD).get('hi', 1));
  expect(kept).toEqual({ boardId: BOARD, k: 1, hi: 2 });

  const hear = vi.fn();
  database.onClosed(hear);
  const newer = await openDB('plosket', 8);
  expect(hear).toHaveBeenCalledOnce();
  await expect(openPlosketDatabase()).rejects.toThrow(DatabaseTooNewError);
  expect(newer.version).toBe(8);
});

test('nothing more is written once another window had the browser forget everything', async () => {
  const database = await openPlosketDatabase();
  await deleteDB('plosket');
  await expect(database.read(['hi'], async () => {})).rejects.toThrow(DatabaseErasedError);
});
