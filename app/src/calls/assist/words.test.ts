import { expect, test } from 'vitest';
import { type AssistState, assistLine, costNote } from './words.ts';

const state: AssistState = {
  isWanted: true,
  isImpossible: false,
  blocks: [],
  perPeerBps: 400_000,
  isMeasured: true,
  isFormKnown: true,
  isCostly: false,
  pairs: [],
  most: 3,
  bytes: 0,
};

test('the person reads what speaks against helping, and what it costs', () => {
  const line = (more: Partial<AssistState>) => assistLine({ ...state, ...more });
  const pairs = [['Ann', 'Ben'] as const, ['Cem', 'Dan'] as const];
  expect(line({ pairs, bytes: 12_400_000 })).toBe(
    'Helping 2 of 3: Ann and Ben, Cem and Dan. About 1.6 Mbps going out, 12 MB passed on so far.',
  );
  expect(line({})).toBe('Offering to help. Nobody has needed it yet.');
  expect(line({ isWanted: false })).toMatch(/^Your connection has room to spare.* About 800 kbps of what you send,/);
  expect(line({ isWanted: false, isImpossible: true, isMeasured: false, blocks: ['no-spare-uplink', 'mobile'] })).toBe(
    'Your connection has not been measured yet. Join a room, give it a few seconds, and this fills in. This is a phone. Helping somebody uses its battery and its signal for as long as they need it.',
  );
  expect(line({ blocks: ['mobile'], isFormKnown: false })).toMatch(/If it is, leave this off\.$/);
  expect(line({ isCostly: true })).toMatch(/^Not offered on a phone/);
  expect(costNote({ perPeerBps: 0 })).toMatch(/^Nothing has been measured yet/);
});
