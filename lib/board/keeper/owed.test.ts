import { expect, test } from 'vitest';
import type { BoardCounters } from '../store/board-rows.ts';
import type { KeeperRekeyRow } from '../store/keeper-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { createKeeperDevice } from './keeper-fixture.ts';
import { owesKeeperChange } from './owed.ts';

const counting = (changes: Partial<BoardCounters>) => async (rows: BoardRows) =>
  rows.put('counters', { ...((await rows.get('counters')) as BoardCounters), ...changes });

const moving = (move: { readonly [field: string]: number }) => (rows: BoardRows) =>
  rows.device.put({ id: `keeper:relay-change:${BOARD}`, move });

const changing = (intent: Partial<KeeperRekeyRow>) => (rows: BoardRows) =>
  rows.put('keeperRekeys', { boardId: BOARD, epoch: 1, phase: 'adopted', ...intent } as KeeperRekeyRow);

test.each<[string, (rows: BoardRows) => Promise<void>, boolean]>([
  ['wanted nothing', async () => {}, false],
  ['wants another key', counting({ keeperRekeyHold: { epoch: 1, intentId: null } }), true],
  ['wants to close it', counting({ closeRequested: { person: 'ab', at: 1, discardUnsent: false } }), true],
  ['moves it', moving({ epoch: 0 }), true],
  ['has moved it', moving({ epoch: 0, installedAt: 1 }), false],
  ['began to move it before its key changed', moving({ epoch: -1 }), false],
  ['has changed the key, which some relays lack', changing({}), true],
  ['has changed the key', changing({ finishedAt: 1 }), false],
])('whether a board is opened at the next start when its keeper %s', async (_what, write, isOwed) => {
  const { rows } = await createKeeperDevice();
  await rows(write);
  expect(await rows((all) => owesKeeperChange(all, BOARD))).toBe(isOwed);
});
