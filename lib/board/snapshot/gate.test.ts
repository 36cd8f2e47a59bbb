import { expect, test } from 'vitest';
import type { RecordsRow } from '../store/epoch-rows.ts';
import type { InboxRow, WholeRow } from '../store/received-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { BatchRow } from '../store/sent-rows.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { createDuty } from './duty-fixture.ts';
import { findSnapshotWait } from './gate.ts';

const OTHER = 'ef'.repeat(32);
const batch: BatchRow = {
  boardId: BOARD,
  batchId: 'b',
  epoch: 0,
  entryIds: [],
  mergedBytes: new Uint8Array(),
  k: [0],
  variants: {},
};
const waiting: InboxRow = {
  boardId: BOARD,
  eventId: 'aa',
  epoch: 0,
  event: {} as never,
  participant: OTHER,
  device: OTHER,
  reason: 'ready',
  byteLength: 1,
  receivedAt: 0,
  missing: [{ client: 7, clock: 3 }],
};
const whole = { boardId: BOARD, epoch: 0, stream: 's', device: OTHER, sh: 'h', of: 2, k: [0], partIds: [] };

/** Names the device of client 7 as one that came along from the epoch before. */
async function carry(rows: BoardRows): Promise<void> {
  const devicePrefix = OTHER.slice(0, 16);
  const records = (await rows.get('records', 0)) as RecordsRow;
  const priorClosings = [{ epoch: -1, keep: [devicePrefix], sv: [] }];
  await rows.put('records', { ...records, view: { ...records.view, priorClosings } });
  await rows.put('clients', { boardId: BOARD, clientId: 7, devicePrefix, madeEpochs: [], postedEpochs: [] });
}

test.each<[string, (rows: BoardRows, now: number) => Promise<unknown>, string | null]>([
  ['an edit is on its way', (rows) => rows.put('batches', batch), 'batch'],
  [
    'one was on its way when the key changed',
    (rows) => rows.put('batches', { ...batch, closed: { at: 0, intoEpoch: 1 } }),
    null,
  ],
  ['an edit waits for one that nobody has', (rows) => rows.put('inbox', waiting), null],
  [
    'the one that is missing came along from the epoch before',
    (rows) => rows.put('inbox', waiting).then(() => carry(rows)),
    'inbox',
  ],
  ['an edit is about to be taken', (rows) => rows.put('inbox', { ...waiting, missing: [] }), 'inbox'],
  ['somebody is not approved yet', (rows) => rows.put('inbox', { ...waiting, reason: 'quarantined' }), null],
  [
    'half of an edit has just come',
    (rows, now) => rows.put('receiverWholes', { ...whole, status: 'incomplete', firstReceivedAt: now } as WholeRow),
    'inbox',
  ],
  [
    'the other half never came',
    (rows) => rows.put('receiverWholes', { ...whole, status: 'incomplete', firstReceivedAt: 0 } as WholeRow),
    null,
  ],
])('%s', async (_what, prepare, wait) => {
  const { rows, clock, turn } = await createDuty();
  await rows((all) => prepare(all, clock.nowMs()));
  expect(await turn(findSnapshotWait)).toBe(wait);
});
