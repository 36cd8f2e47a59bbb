import { expect, test, vi } from 'vitest';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { toHex } from '../../crypto/bytes.ts';
import { roomBoardSeed } from '../document/room-seed.ts';
import { type HostedBoard, openHostedBoard } from './hosted-board.ts';

const [ANN, BEN] = ['a', 'b'].map((digit) => digit.repeat(64)) as [string, string];
const clock = { nowMs: () => 1000 };

const SEED =
  '011901002801046d65746107626f6172644964017704726f6f6d2801046d657461046e616d65017705426f6172642801046d65746109637265617465644174017d00270107636f6c756d6e7304746f646f0128000103026964017704746f646f28000103046e616d65017705546f20646f28000103056f726465720177013528000103066973446f6e650179280001030861726368697665640179270107636f6c756d6e7305646f696e670128000109026964017705646f696e6728000109046e616d65017705446f696e6728000109056f72646572017702353528000109066973446f6e650179280001090861726368697665640179270107636f6c756d6e7304646f6e65012800010f026964017704646f6e652800010f046e616d65017704446f6e652800010f056f726465720177033535352800010f066973446f6e6501782800010f0861726368697665640179270105766965777305626f6172640128000115026964017705626f617264280001150474797065017705626f61726428000115046e616d65017705426f61726400';

/** Two people in one room, whose updates reach each other when `pass` is called. */
function openRoom() {
  const waiting: (() => void)[] = [];
  const join = (self: string, other: () => HostedBoard) => {
    const push = vi.fn((update: Uint8Array) => void waiting.push(() => other().applyRemote(update)));
    return { push, board: openHostedBoard({ self, clock, state: () => new Uint8Array(), push }) };
  };
  const ann = join(ANN, () => ben.board);
  const ben = join(BEN, () => ann.board);
  return {
    ann,
    ben,
    pass() {
      for (const arrive of waiting.splice(0)) arrive();
    },
  };
}

const titles = ({ board }: { readonly board: HostedBoard }) => board.snapshot().records.map(({ title }) => title);

test('every room begins with the same board, however often it is applied', () => {
  expect(toHex(roomBoardSeed())).toBe(SEED);
  const board = openHostedBoard({ self: ANN, clock, state: roomBoardSeed, push: vi.fn() });
  board.applyRemote(roomBoardSeed());
  expect(board.snapshot()).toMatchObject({
    boardId: 'room',
    name: 'Board',
    columns: { length: 3 },
    views: { length: 1 },
  });
});

test('two members write on one board, and undo takes back no text into which the other has written', async () => {
  const { ann, ben, pass } = openRoom();
  const { id = '' } = await ann.board.dispatch({ type: 'createRecord', input: { status: 'todo', title: 'Tea' } });
  expect(ann.board.snapshot().hasUndo).toBe(true);
  pass();
  await ben.board.dispatch({ type: 'updateRecordFields', id, patch: { description: 'Two pages' } });
  pass();
  expect(ann.board.snapshot()).toMatchObject({ hasUndo: false, hasRedo: false });
  await ann.board.dispatch({ type: 'undo' });
  expect(ann.board.snapshot().records).toMatchObject([{ title: 'Tea', description: 'Two pages' }]);
  expect(ann.push).toHaveBeenCalledTimes(1);
});

test('a change that the room refuses, or that is too large, leaves the board as the room has it', async () => {
  let kept = new Uint8Array();
  let refuses = false;
  const push = vi.fn(() => {
    if (refuses) throw new Error('The room is closed');
    kept = Uint8Array.from(board.state());
  });
  const board = openHostedBoard({ self: ANN, clock, state: () => kept, push });
  const add = (title: string) => board.dispatch({ type: 'createRecord', input: { status: 'todo', title } });
  await add('Tea');
  refuses = true;
  await expect(add('Cake')).rejects.toThrow('The room is closed');
  await expect(add('x'.repeat(1_500_000))).rejects.toThrow('Edit too large to share');
  expect(titles({ board })).toEqual(['Tea']);
  expect(board.snapshot().hasUndo).toBe(false);
  refuses = false;
  await add('Bread');
  expect(titles({ board }).sort()).toEqual(['Bread', 'Tea']);
});

test('no edit is written in another person’s name, by a file command or after the end', async () => {
  expectWarning('an update from the room cannot be read');
  const { ann } = openRoom();
  const { id = '' } = await ann.board.dispatch({ type: 'createRecord', input: { status: 'todo', title: 'Tea' } });
  const comment = { type: 'addComment', recordId: id, authorPubkey: BEN, text: 'Hello' } as const;
  await expect(ann.board.dispatch(comment)).rejects.toThrow('A comment is written in your own name');
  const note = { authorPubkey: BEN, text: 'moved it' };
  const archive = { type: 'archiveRecord', id } as const;
  await expect(ann.board.dispatch(archive, note)).rejects.toThrow('An activity line is written in your own name');
  ann.board.applyRemote(Uint8Array.of(9, 9, 9));
  expect(titles(ann)).toEqual(['Tea']);
  ann.board.close();
  await expect(ann.board.dispatch(archive)).rejects.toThrow('This board is closed');
});
