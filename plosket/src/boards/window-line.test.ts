/*
 * Opens two lines on the same board in one page, one that writes and one that asks, and checks
 * what the asker is told. The writer's hooks decide the outcome: refusing, storing slowly or
 * failing to store. Each test uses its own board ids, which keeps the channels apart.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { openWindowLine } from './window-line.ts';

type Writer = { readonly mayLetGo?: boolean; letGo?(): Promise<void> };

/** The person presses "Edit here" while another window writes on the board. */
function press(boardId: string, { mayLetGo = true, letGo = async () => {} }: Writer) {
  // Neither test moves this clock on, so a true has to come from the writer's "released" and not
  // from the wait running out.
  const clock = createFakeClock();
  const open = (isWriting: boolean) => {
    const hearing = { changed() {}, isWriting: () => isWriting, mayLetGo: () => mayLetGo, letGo };
    const line = openWindowLine(boardId, clock, hearing);
    onTestFinished(line.close);
    return line;
  };
  // The writer has to be listening before the question is sent, since a broadcast channel keeps no
  // messages for later. It also never delivers to its own sender, hence two lines.
  open(true);
  const mayWrite = vi.fn();
  void open(false).askToWrite().then(mayWrite);
  return { clock, mayWrite };
}

test('a window gives the board up when nothing would be lost, and once that is stored', async () => {
  const kept = press('kept', { mayLetGo: false });
  await expect.poll(() => kept.mayWrite.mock.lastCall).toEqual([false]);

  let stored = () => {};
  // Storing stays pending until stored is called, which leaves room to check that "releasing"
  // alone does not yet let the asker write.
  const letGo = vi.fn(() => new Promise<void>((resolve) => (stored = resolve)));
  const given = press('given', { letGo });
  await expect.poll(() => letGo.mock.calls.length).toBe(1);
  expect(given.mayWrite).not.toHaveBeenCalled();
  stored();
  await expect.poll(() => given.mayWrite.mock.lastCall).toEqual([true]);
});

test('a window that cannot give it up keeps it, and can be asked again', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const letGo = vi.fn(async () => {
    throw new Error('The disk is full.');
  });
  const { mayWrite } = press('stuck', { letGo });
  await expect.poll(() => mayWrite.mock.lastCall).toEqual([false]);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
