import { expect, onTestFinished, test, vi } from 'vitest';
import type { BoardsStart } from '../../../../lib/board/frame.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { SignedInPerson } from '../../account/while-signed-in.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import type { BoardChats } from '../board-chats.ts';
import { createBoardWindows } from './board-windows.tsx';

const GARDEN = { boardId: 'garden', boardName: 'Garden' };

const leave = async () => '#/b/garden';

function openWindows() {
  const open = vi.spyOn(window, 'open');
  const comeBack = vi.fn(async (_address: string) => {});
  const me = { ...createLife(), pubkey: 'a'.repeat(64), records: personInMemory() } as unknown as SignedInPerson;
  const windows = createBoardWindows({
    me,
    clock: createFakeClock(),
    chats: {} as BoardChats,
    chooseChat: vi.fn(),
    openAccount: vi.fn(),
    failed: vi.fn(),
    page: window,
    comeBack,
  });
  onTestFinished(() => {
    windows.close();
    open.mockRestore();
  });
  const last = () => open.mock.results.at(-1)?.value as Window;
  return {
    windows,
    comeBack,
    last,
    opened: () => open.mock.calls.length,
    /** The page in the newest window has loaded. Gives what it was handed. */
    loads(prepareMove = async () => {}) {
      const frame = last().document.querySelector('iframe') as HTMLIFrameElement;
      const start = vi.fn(async (_options?: BoardsStart) => {});
      const embed = { start, prepareMove, hasPendingEdits: () => true };
      const page = frame.contentWindow as Window;
      page.location.hash = new URL(frame.src).hash;
      Object.assign(page, { plosketEmbed: embed });
      frame.dispatchEvent(new Event('load'));
      return { src: frame.src, ...start.mock.lastCall?.[0] };
    },
  };
}

const press = ({ document }: Window) => document.querySelector('button')?.click();

test('a board moves into a window of its own, and back', async () => {
  const { windows, last, loads, opened, comeBack } = openWindows();
  expect(await windows.open(GARDEN, leave)).toBe(true);
  const { src, isMoved, onBoard } = loads();
  expect([src.endsWith('#/b/garden'), isMoved, windows.hasPendingEdits()]).toEqual([true, true, true]);
  expect(last().document.title).not.toContain('Garden');
  onBoard?.({ boardId: 'garden', name: 'Kitchen garden' });
  expect(last().document.querySelector('h1')?.textContent).toBe('Quendle · Kitchen garden');
  // it has one already
  expect(await windows.open(GARDEN, leave)).toBe(false);
  expect(opened()).toBe(1);

  press(last());
  await expect.poll(() => last().closed).toBe(true);
  expect(comeBack.mock.calls).toEqual([['#/b/garden']]);
  expect(windows.hasPendingEdits()).toBe(false);
});

test('what is not finished stays where it is', async () => {
  const { windows, last, loads, comeBack } = openWindows();
  const refuse = () => Promise.reject(new Error('Finish your card'));
  await expect(windows.open(GARDEN, refuse)).rejects.toThrow('Finish your card');
  await expect.poll(() => last().closed).toBe(true);

  await windows.open(GARDEN, leave);
  loads(refuse);
  press(last());
  await expect.poll(() => last().document.body.textContent).toContain('Finish your card');
  expect(comeBack).not.toHaveBeenCalled();
});
