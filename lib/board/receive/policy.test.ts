import { expect, test } from 'vitest';
import type { ClosingCut, RecordsView } from '../store/epoch-rows.ts';
import { judgeUpdatePolicy } from './policy.ts';

const DEVICE = 'd'.repeat(64);
const ranges = new Map([[7, { start: 0, end: 5 }]]);
const cut = (epoch: number, clock: number, keep: readonly string[] = []): ClosingCut => ({
  epoch,
  keep,
  sv: [[7, clock]],
});
const link = (epoch: number) => ({ epoch, mode: 'link', members: [] }) as const;

test.each<[string, number, Partial<RecordsView>, object]>([
  ['first epoch', 0, { current: link(0) }, { kind: 'ready' }],
  ['no record', 0, {}, { kind: 'wait', reason: 'missing-record' }],
  ['record of another epoch', 1, { current: link(0) }, { kind: 'wait', reason: 'missing-record' }],
  [
    'below the first held epoch',
    2,
    { firstHeldEpoch: 3, current: link(2) },
    { kind: 'wait', reason: 'missing-record' },
  ],
  [
    'one closing missing',
    5,
    { firstHeldEpoch: 3, current: link(5), priorClosings: [cut(2, 9), cut(4, 9)] },
    { kind: 'wait', reason: 'missing-closing-record' },
  ],
  [
    'all closings there',
    5,
    { firstHeldEpoch: 3, current: link(5), priorClosings: [cut(2, 9), cut(3, 9), cut(4, 9)] },
    { kind: 'ready' },
  ],
  ['not let in', 0, { current: { ...link(0), mode: 'approve' } }, { kind: 'wait', reason: 'quarantined' }],
  ['before the cut', 0, { current: link(0), closing: cut(0, 5) }, { kind: 'ready' }],
  ['after the cut', 0, { current: link(0), closing: cut(0, 4) }, { kind: 'judge', reason: 'frozen-cut' }],
  ['device that went on', 0, { current: link(0), closing: cut(0, 4, [DEVICE.slice(0, 16)]) }, { kind: 'ready' }],
  ['after an earlier cut', 1, { current: link(1), priorClosings: [cut(0, 4)] }, { kind: 'judge', reason: 'later-cut' }],
])('%s', (_name, epoch, view, verdict) => {
  expect(judgeUpdatePolicy(epoch, 'p', DEVICE, { ranges }, { firstHeldEpoch: 0, ...view })).toEqual(verdict);
});
