import { openDB } from 'idb';
import { expect, test, vi } from 'vitest';
import { runBoardCommand } from '../../../lib/board/document/run-command.ts';
import { createMemberDevice, settleDisk } from '../../../lib/board/session/session-fixture.ts';
import { BOARDS_DATABASE } from '../../../lib/board/store/schema.ts';
import { BOARD } from '../../../lib/board/wire/wire-fixture.ts';
import { keepFirstLook, readFirstLook } from './kept-look.ts';

const CARDS = 300;

test('how a large board looks first is kept when it is quiet, and shown only as long as nothing has changed', async () => {
  vi.stubGlobal('requestIdleCallback', (run: () => void) => run());
  const { open, rows, database, clock } = await createMemberDevice();
  let held: { readonly name: string }[] = [];
  const locks = { query: async () => ({ held }) } as unknown as LockManager;
  const read = () => readFirstLook({ database, locks }, BOARD);
  const quiet = async () => {
    await clock.pass(10_000);
    await settleDisk();
  };

  const session = await open();
  keepFirstLook(session, clock);
  const { id: status = '' } = await session.dispatch({ type: 'addColumn', name: 'To do' });
  await quiet();
  expect(await read()).toBeNull();
  await session.commit((board) => {
    board.doc.transact(() => {
      for (let count = 0; count < CARDS; count++) {
        const input = { status, title: `Card ${count}`, description: 'Nobody sees that' };
        runBoardCommand(board, { type: 'createRecord', input });
      }
    });
    return undefined;
  });
  expect(await read()).toBeNull();
  await quiet();
  const look = await read();
  expect(look).toMatchObject({ status: 'saved', columns: [{ name: 'To do', unread: CARDS - 24 }] });
  expect(look?.records.map(({ title }) => title)).toEqual(Array.from({ length: 24 }, (_, place) => `Card ${place}`));
  expect(JSON.stringify(look)).not.toContain('Nobody');

  held = [{ name: `plosket-board-${BOARD}` }];
  expect(await read()).toBeNull();
  held = [];
  await session.dispatch({ type: 'setName', name: 'Party' });
  expect(await read()).toBeNull();
  await quiet();
  expect(await read()).toMatchObject({ name: 'Party' });

  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const disk = await openDB(BOARDS_DATABASE);
  const id = `ui:first-look:${BOARD}`;
  await disk.put('device', { ...(await disk.get('device', id)), box: new Uint8Array(99) });
  disk.close();
  expect(await read()).toBeNull();
  await session.dispatch({ type: 'setName', name: 'Feast' });
  await quiet();
  expect(await read()).toMatchObject({ name: 'Feast' });

  await session.close();
  await rows(async (all) => {
    const board = await all.get('boards');
    if (!board) throw new Error('The board is gone');
    const ended = { kind: 'removed', epoch: 1, rekeyId: '', rekeyCreatedAt: 1, at: 1, unsentChanges: 0 } as const;
    await all.put('boards', { ...board, ended: { ...ended, acknowledged: false } });
  });
  expect(await read()).toBeNull();
});
