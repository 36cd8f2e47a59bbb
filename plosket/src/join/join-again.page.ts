import { render } from 'preact';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { Board, BoardSession } from '../../../lib/board/ports.ts';
import type { DeviceBoard } from '../../../lib/board/store/boards-here.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { BoardHere } from '../boards/board-here.ts';
import type { PersonBoards, Screen } from '../boards/person-boards.ts';
import { showEndedInvitation } from './join-again.tsx';

const TEA = { boardId: 'tea', name: 'Tea' } as DeviceBoard;

/** A link to a board that has ended here, while its read-only copy is still being read. */
function showLink() {
  const root = document.body.appendChild(document.createElement('main'));
  const [life, copy] = [createLife(), createLife()];
  const changed = createListeners('copy of a board');
  const here = { ...copy, board: null, session: null, served: null, onChange: changed.add } as unknown as BoardHere;
  const comeBack = vi.fn(async () => ({ boardId: 'tea', status: 'joined' }));
  const boards = {
    person: life,
    open: { open: () => here },
    ways: { comeBack },
    hold: () => () => {},
    announce: vi.fn(),
    go: vi.fn(),
    show({ view }: Screen) {
      const redraw = () => render(view(), root);
      redraw();
      return { ...life, redraw };
    },
  };
  showEndedInvitation(boards as unknown as PersonBoards, TEA, { link: 'https://boards.example/#link', name: 'Tea' });
  onTestFinished(async () => {
    await life.close();
    root.remove();
  });
  return {
    comeBack,
    copy,
    read(session: BoardSession | null) {
      Object.assign(here, { board: {} as Board, session });
      changed.tell();
    },
  };
}

const join = () => page.getByRole('button', { name: 'Join again' }).click();

test('"Join again" waits until the read-only copy has been read, and then joins', async () => {
  const { comeBack, read } = showLink();
  await join();
  await expect.element(page.getByRole('status')).toHaveTextContent('Joining.');
  expect(comeBack).not.toHaveBeenCalled();
  read({} as BoardSession);
  await expect.poll(() => comeBack.mock.calls.length).toBe(1);
});

test('"Join again" says what is in the way', async () => {
  const taken = showLink();
  taken.read(null);
  await join();
  await expect.element(page.getByRole('alert')).toHaveTextContent('open in another tab or window');
  document.querySelector('main')?.remove();

  const broken = showLink();
  await join();
  await broken.copy.close();
  await expect.element(page.getByRole('alert')).toHaveTextContent('remove the read-only copy first');
});
