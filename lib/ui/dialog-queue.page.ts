/*
 * Answers question dialogs with key presses and checks what each promise gives. Each test has one
 * queue, so it can ask several questions at once and see them one by one. It waits for a title
 * before it presses keys, because the dialog must be open to receive them. The key sequences count
 * from the declining button, which has the focus at first.
 */
import { afterEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createDialogQueue } from './dialog-queue.ts';

afterEach(() => document.body.replaceChildren());

function open() {
  const question = (title: string) => ({ title, message: '', confirmLabel: 'Leave' });
  const title = () => document.querySelector('dialog h2')?.textContent;
  return { ...createDialogQueue(document), question, title };
}

test('questions appear one after the other, and only the confirming button says yes', async () => {
  const { confirmAction, question, title } = open();
  const answers = ['first', 'second', 'third'].map((each) => confirmAction(question(each)));

  await expect.poll(title).toBe('first');
  // One Tab is enough here, as no third answer stands between the declining and the confirming
  // button.
  await userEvent.keyboard('{Tab}{Enter}');
  expect(await answers[0]).toBe(true);

  await expect.poll(title).toBe('second');
  await userEvent.keyboard('{Escape}');
  expect(await answers[1]).toBe(false);

  await expect.poll(title).toBe('third');
  await userEvent.keyboard('{Enter}');
  expect(await answers[2]).toBe(false);
  expect(document.querySelector('dialog')).toBeNull();
});

test('a question closes with the room that it is about', async () => {
  const { confirmInRoom, confirmAction, question, title } = open();
  const room = new AbortController();
  const owner = { current: () => !room.signal.aborted, signal: room.signal };
  const shown = confirmInRoom(owner, question('Leave?'));
  // This one never reaches the screen: at its turn the room is no longer current, so the queue
  // answers cancel without opening a dialog.
  const waiting = confirmInRoom(owner, question('Really?'));
  const other = confirmAction(question('Something else?'));

  await expect.poll(title).toBe('Leave?');
  room.abort();
  expect(await Promise.all([shown, waiting])).toEqual([false, false]);
  await expect.poll(title).toBe('Something else?');
  await userEvent.keyboard('{Escape}');
  expect(await other).toBe(false);
});

test('a third answer differs from the other two', async () => {
  const { chooseAction, question, title } = open();
  const choice = { ...question('Forget this room?'), alternativeLabel: 'Only here' };
  // The third answer stands between the other two, so one Tab reaches it and two reach the
  // confirming button.
  for (const [keys, answer] of [
    ['{Tab}{Enter}', 'alternative'],
    ['{Tab}{Tab}{Enter}', 'confirm'],
    ['{Escape}', 'cancel'],
  ]) {
    const chosen = chooseAction(choice);
    await expect.poll(title).toBe(choice.title);
    await userEvent.keyboard(keys ?? '');
    expect(await chosen).toBe(answer);
  }
});

test('an offer is accepted only when the person ticks it, and Enter alone does not reach it', async () => {
  const { chooseAction, question, title } = open();
  const offer = { ...question('Leave?'), offer: 'Tidy up, too' };
  // The tick box comes before the buttons: Shift and Tab go back to it, the space ticks it, and
  // two Tabs lead past the declining button to the confirming one, which then answers alternative.
  for (const [keys, answer] of [
    ['{Enter}', 'cancel'],
    ['{Tab}{Enter}', 'confirm'],
    ['{Shift>}{Tab}{/Shift} {Tab}{Tab}{Enter}', 'alternative'],
  ]) {
    const chosen = chooseAction(offer);
    await expect.poll(title).toBe(offer.title);
    await userEvent.keyboard(keys ?? '');
    expect(await chosen).toBe(answer);
  }
});
