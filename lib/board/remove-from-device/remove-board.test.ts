import { expect, test } from 'vitest';
import { createMemberDevice } from '../session/session-fixture.ts';
import { DEVICE_ROWS } from '../store/device-rows.ts';
import type { AllRows } from '../store/rows.ts';
import { STORE_NAMES } from '../store/schema.ts';
import type { BatchRow, SignedPart } from '../store/sent-rows.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { boardRemovedKey, countUnsentChanges, removeBoardFromDevice } from './remove-board.ts';

const OTHER = BOARD.replace('0b', '1b');
const STRANGER = 'f'.repeat(64);
const RELAY = 'wss://relay.example/';

const part = (changes: Partial<SignedPart>): SignedPart => ({
  eventId: 'e'.repeat(64),
  bytes: new Uint8Array(1),
  createdAt: 1,
  possiblyPublished: false,
  returnedBy: [],
  ...changes,
});

test.each<[string, Partial<SignedPart>, Partial<BatchRow>, unsent: number]>([
  ['a relay has given it back', { returnedBy: [RELAY] }, {}, 0],
  ['a relay may have it', { possiblyPublished: true }, {}, 0],
  ['the only relay that got it refused it', { possiblyPublished: true }, { refusedBy: [RELAY] }, 1],
  ['it was signed and never left', {}, {}, 1],
])('a change counts as sent or not: %s', async (_what, changes, batch, unsent) => {
  const { rows } = await createMemberDevice();
  const entry = { boardId: BOARD, docSeq: 1, bytes: new Uint8Array(1), k: 0, hi: 1, queuedAt: 1, hold: null };
  const count = await rows(async (all) => {
    await all.put('batches', {
      boardId: BOARD,
      epoch: 0,
      batchId: 'b',
      entryIds: [1],
      mergedBytes: new Uint8Array(1),
      k: [0],
      variants: { [RELAY]: [[part(changes)]] },
      ...batch,
    });
    await all.outbox.add({ ...entry, batchId: 'b' });
    await all.outbox.add({ ...entry, batchId: null });
    return countUnsentChanges(all);
  });
  expect(count).toBe(unsent + 1);
});

test('a member who leaves a board reads how many of their changes reached no relay, and only a mark of the board stays', async () => {
  const { database, member, clock, open } = await createMemberDevice();
  const { person } = member;
  const session = await open();
  await session.dispatch({ type: 'addColumn', name: 'To do' });
  await session.close();

  const ofBoard = (boardId: string) => [
    `ui:board-name:${boardId}`,
    `keeper:relay-change:${boardId}`,
    `people:${boardId}:0`,
    `sender:observations:${boardId}:${person}:${member.device}`,
  ];
  const links = [BOARD, OTHER].map((boardId) => ({ id: `ui:joined-link:${person}:${boardId}`, boardId }));
  const staying = [...ofBoard(OTHER), `agent:application:${STRANGER}:${BOARD}:1`];
  const ids = (step: (all: AllRows) => Promise<void>) =>
    database.write(STORE_NAMES, async (all) => {
      await step(all);
      const kinds = DEVICE_ROWS.filter(({ begins }) => begins !== 'row-key');
      const found = await Promise.all(kinds.map(({ begins }) => all.device.startingWith(begins)));
      return [...new Set(found.flat().map(({ id }) => id))];
    });
  const before = await ids(async (all) => {
    await all.ofBoard(OTHER).put('boards', { boardId: OTHER, created: 1, localOnly: false });
    for (const id of [...ofBoard(BOARD), ...staying]) await all.device.put({ id });
    for (const link of links) await all.device.put(link);
  });

  const needs = { database, clock, lock: (_name: string, work: () => Promise<never>) => work() } as never;
  await expect(removeBoardFromDevice(needs, { boardId: BOARD, person: STRANGER })).rejects.toThrow(
    'not on this device',
  );
  expect(await removeBoardFromDevice(needs, { boardId: BOARD, person })).toEqual({ unsentChanges: 1 });

  const marker = boardRemovedKey({ boardId: BOARD, person });
  const gone = new Set([...ofBoard(BOARD), links[0]?.id]);
  const after = await ids(async () => {});
  expect(after.toSorted()).toEqual(
    [...before.filter((id) => !gone.has(id)), marker, `last-counter:${BOARD}`].toSorted(),
  );
  await database.read(STORE_NAMES, async (all) => {
    expect((await all.boards()).map(({ boardId }) => boardId)).toEqual([OTHER]);
    const rows = all.ofBoard(BOARD);
    for (const store of STORE_NAMES) {
      if (store !== 'device' && store !== 'outbox') expect(await rows.count(store), store).toBe(0);
    }
    expect(await rows.outbox.all()).toEqual([]);
    expect(await all.device.get(marker)).toMatchObject({ kind: 'left-local', device: member.device, k: 0 });
  });
});
