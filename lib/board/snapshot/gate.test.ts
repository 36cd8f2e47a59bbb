import { expect, test } from 'vitest';
import type { InboxRow, WholeRow } from '../store/received-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { BatchRow } from '../store/sent-rows.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { createDuty } from './duty-fixture.ts';
import { findSnapshotWait } from './gate.ts';

const DAY_MS = 24 * 3_600_000;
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

test.each<[string, (rows: BoardRows, now: number) => Promise<unknown>, string | null]>([
  ['an edit is on its way', (rows) => rows.put('batches', batch), 'batch'],
  [
    'one was on its way when the key changed',
    (rows) => rows.put('batches', { ...batch, closed: { at: 0, intoEpoch: 1 } }),
    null,
  ],
  [
    'an edit has waited for another one for a day',
    (rows, now) => rows.put('inbox', { ...waiting, receivedAt: now - DAY_MS }),
    'inbox',
  ],
  [
    'an edit has waited for a week, perhaps for one that a member made up',
    (rows, now) => rows.put('inbox', { ...waiting, receivedAt: now - 7 * DAY_MS }),
    null,
  ],
  [
    'an edit has waited for a day that a removed member left behind',
    (rows, now) => rows.put('inbox', { ...waiting, epoch: -1, receivedAt: now - DAY_MS }),
    null,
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
