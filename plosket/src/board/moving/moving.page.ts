/*
 * Tests moving cards in a real browser, with mouse, finger, keys and the dialog. Each test builds
 * a board with `showBoard`, lets a second member change it at awkward moments, and checks the
 * spoken words, the text of the columns, the ghosts and the focus. Several steps depend on the
 * thresholds and delays of the code under test, so a change to those may need other distances or
 * waits here. Results that arrive later are polled, while those expected at once are checked
 * directly.
 */
import 'axe-core';
import { expect, test, vi } from 'vitest';
import { type Locator, page, userEvent } from 'vitest/browser';
import { engine } from '../../../../testing/engine.ts';
import { expectWarning } from '../../../../testing/expect-warning.ts';
import { showTestBoard } from '../board-fixture.ts';
import { dragMouse, inWindow, middleOf, mouse, type Point, resize } from '../mouse-fixture.ts';

/** The package has no other way out. */
const { axe } = window as unknown as { readonly axe: typeof import('axe-core') };

const spoken = () => document.querySelector('[data-move-announcement]')?.textContent;
/**
 * Waits for the next animation frame, the beat at which a carried card is moved and its target
 * found.
 */
const frame = () => new Promise(requestAnimationFrame);

/**
 * The end of a touch is sent with no points, since no finger is left on the screen.
 */
const finger = (type: 'touchStart' | 'touchMove' | 'touchEnd', at?: Point) =>
  engine.send('Input.dispatchTouchEvent', { type, touchPoints: at ? [inWindow(at)] : [] });

async function showBoard(...cards: readonly (readonly [title: string, status?: string])[]) {
  await resize(1000, 700);
  const board = showTestBoard();
  const ids = new Map<string, string>();
  // Added one after the other, so that the cards of a column stand in the order in which they are
  // listed.
  for (const [title, status] of cards) ids.set(title, await board.adds(title, status));
  // Looked up anew at each call, because a card that changes column is drawn as another element.
  const tile = (title: string) => board.inside.getByRole('link', { name: title, exact: true }).element() as HTMLElement;
  return {
    ...board,
    tile,
    id: (title: string) => ids.get(title) ?? '',
    // `up` shifts the point above the middle of the tile, and a negative value shifts it below.
    // Which side of the middle is hit decides whether the card lands before or after that one.
    at(title: string, up = 0): Point {
      const { x, y } = middleOf(tile(title));
      return { x, y: y - up };
    },
    column: (name: string) => middleOf(board.inside.getByRole('heading', { name }).element()),
    drags: dragMouse,
  };
}

/** The names of the lists, which then stand above them, move the cards down. */
async function narrow({ inside }: { readonly inside: Locator }, width: number, height: number): Promise<void> {
  // A test calls this before it measures a tile, or the point it took would be above the card.
  await resize(width, height);
  await expect.element(inside.getByRole('navigation', { name: 'Columns' })).toBeVisible();
}

const ghosts = () => document.querySelectorAll('.drag-ghost').length;

test('a card is dragged over three lists while another member writes and moves cards, and lands where it is let go', async () => {
  const others = [...'12345'].map((digit) => [`Ben ${digit}`, 'todo'] as const);
  const board = await showBoard(['Tea'], ['Cake', 'done'], ['Party', 'done'], ...others);
  const { ben, columns, id, drags, at, tile } = board;
  let isDragging = true;
  const works = (async () => {
    let text = '';
    // Goes on until the drag is over, but for at least 200 rounds, so a quick drag still meets
    // many changes.
    for (let count = 0; isDragging || count < 200; count++) {
      text += 'x';
      await ben.dispatch({ type: 'updateRecordFields', id: id('Cake'), patch: { description: text } });
      if (count % 20 === 0) {
        const moved = id(`Ben ${((count / 20) % 5) + 1}`);
        // Rounds 0, 40 and 80 send Ben 1, 3 and 5 to Doing, while rounds 20 and 60 send Ben 2 and
        // 4 to the end of To do.
        const toColumn = count % 40 === 0 ? 'doing' : 'todo';
        await ben.dispatch({ type: 'moveRecord', id: moved, toColumn, before: null, after: null });
      }
      await frame();
    }
  })();
  // Twelve pixels above the middle of Party, so only Cake counts as above and Tea lands at index
  // 1, which is spoken as position 2.
  const there = at('Party', 12);
  await drags(at('Tea'), there, 120);
  // Checked before the release, to show that the card is still held after all those redraws.
  expect(ghosts()).toBe(1);
  await mouse('mouseReleased', there);
  isDragging = false;
  await works;
  await expect.poll(spoken).toBe('Tea moved to Done, position 2.');
  expect(columns()[2]).toBe('Done Cake Tea Party');
  await expect.poll(ghosts).toBe(0);
  expect(document.activeElement).toBe(tile('Tea'));
  // None of the marks that a drag puts on the board may outlast it.
  expect(document.querySelector('.is-gap, .is-dragging, .drag-target')).toBeNull();
  expect(window.location.hash).toBe('');
});

test('a press opens a card, unless the mouse has moved, a key is held, or the card is dropped nowhere', async () => {
  const { drags, at, id, columns } = await showBoard(['Tea'], ['Cake']);
  const tea = at('Tea');
  // Two pixels are fewer than the four that lift a card, so the release counts as a click and
  // opens it.
  await drags(tea, { x: tea.x + 2, y: tea.y }, 1);
  await mouse('mouseReleased', tea);
  await expect.poll(() => window.location.hash).toContain(id('Tea'));
  window.location.hash = '';
  await expect.poll(() => document.querySelector('dialog, [aria-current]')).toBeNull();

  // Six pixels lift the card. It is then let go near the top of the window, where there is no
  // column, and that cancels the move.
  await drags(tea, { x: tea.x + 6, y: tea.y }, 1);
  await expect.poll(spoken).toBe('Picked up Tea.');
  await mouse('mouseMoved', { x: tea.x, y: 10 });
  await mouse('mouseReleased', { x: tea.x, y: 10 });
  await expect.poll(spoken).toBe('Move cancelled. Tea is back in its original position.');
  await expect.poll(ghosts).toBe(0);

  await drags(tea, at('Cake'));
  await userEvent.keyboard('{Escape}');
  // The button is still down after Escape. Its release must neither drop the card nor open it,
  // which the empty hash shows below.
  await mouse('mouseReleased', at('Cake'));
  await expect.poll(ghosts).toBe(0);
  expect(columns()[0]).toBe('To do Tea Cake');
  expect(window.location.hash).toBe('');
});

test('a finger that rests lifts the card, and one that moves at once scrolls', async () => {
  const { at, column, columns, ben, id } = await showBoard(['Tea'], ['Cake']);
  const tea = at('Tea');
  // one right after the other, also on a busy machine
  await Promise.all([finger('touchStart', tea), finger('touchMove', { x: tea.x, y: tea.y + 20 })]);
  // Longer than the 350 ms after which a resting finger lifts the card. The 20 pixels it moved are
  // more than the slack of 8, so the press has already ended.
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(ghosts()).toBe(0);
  await finger('touchEnd');

  await finger('touchStart', tea);
  await expect.poll(ghosts).toBe(1);
  // what the finger has touched is gone then
  await ben.dispatch({ type: 'moveRecord', id: id('Tea'), toColumn: 'doing', before: null, after: null });
  const done = column('Done');
  for (const part of [0.2, 0.4, 0.6, 0.8, 1]) {
    // Goes sideways in five steps with a frame after each, so the carrying loop sees the finger on
    // its way and not just at the end.
    await finger('touchMove', { x: tea.x + (done.x - tea.x) * part, y: tea.y });
    await frame();
  }
  await finger('touchEnd');
  await expect.poll(columns).toEqual(['To do Cake', 'Doing', 'Done Tea']);
});

test('a card that is held at the edge comes to lists that were out of sight', async () => {
  const board = await showBoard(['Tea']);
  const { at, drags, columns, root } = board;
  // At 640 pixels the screen is wider than the 600 of a narrow one, so the board scrolls steadily
  // here and doesn't turn pages.
  await narrow(board, 640, 500);
  const area = root.querySelector('.board-columns') as HTMLElement;
  await drags(at('Tea'), { x: 630, y: 200 });
  // The mouse doesn't move any more, so the scrolling has to go on from frames alone until the
  // last list is reached.
  await expect.poll(() => area.scrollLeft + area.clientWidth).toBe(area.scrollWidth);
  await mouse('mouseMoved', { x: 500, y: 200 });
  await expect.poll(() => root.querySelector('.drag-target')?.textContent).toBe('Done');
  await mouse('mouseReleased', { x: 500, y: 200 });
  await expect.poll(columns).toEqual(['To do', 'Doing', 'Done Tea']);
});

test('on a narrow screen, resting at the edge turns one page', async () => {
  const board = await showBoard(['Tea']);
  const { at, drags, root } = board;
  // Narrow and upright, so here the edge turns pages instead of scrolling.
  await narrow(board, 400, 700);
  const first = () => Math.round(root.querySelector('[data-column-id="doing"]')?.getBoundingClientRect().left ?? 0);
  const before = first();
  await drags(at('Tea'), { x: 390, y: 200 });
  await expect.poll(first).toBeLessThan(before);
  // Twice the 500 ms after which a page turns. A second turn would have come by now and carried
  // Doing past the left edge, making its position negative.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const paged = first();
  expect(paged).toBeGreaterThanOrEqual(0);
  await userEvent.keyboard('{Escape}');
  await mouse('mouseReleased', { x: 390, y: 200 });
  await expect.poll(ghosts).toBe(0);
});

test('a card is carried by keys while others change the board', async () => {
  const { tile, columns, ben, id } = await showBoard(['Tea'], ['Cake'], ['Party', 'done'], ['Lights', 'done']);
  tile('Tea').focus();
  await userEvent.keyboard(' ');
  expect(spoken()).toBe('Picked up Tea. To do, position 1 of 2. Arrow keys move it, Space drops it, Escape cancels.');
  await userEvent.keyboard('{ArrowRight}');
  expect(spoken()).toBe('Doing, position 1 of 1.');
  await userEvent.keyboard('{ArrowRight}');
  for (const title of ['Song', 'Dance']) {
    // Both cards are put straight after Party, just where Tea is held, so the held place has to
    // keep its neighbours.
    await ben.dispatch({ type: 'createRecord', input: { status: 'done', title, before: null, after: id('Party') } });
  }
  // The board moves the held card itself to Doing. It must stay where the keys have carried it,
  // and keep the focus.
  await ben.dispatch({ type: 'moveRecord', id: id('Tea'), toColumn: 'doing', before: null, after: null });
  expect(document.activeElement).toBe(tile('Tea'));
  // Kept to compare with the column after the drop: what was shown while carrying is what must be
  // saved.
  const held = columns()[2];
  await userEvent.keyboard(' ');
  // The total is 5 with Party, Lights, Song, Dance and Tea. The pattern leaves the place open, and
  // the order is checked below.
  await expect.poll(spoken).toMatch(/^Tea moved to Done, position \d of 5\.$/);
  expect(columns()[2]).toBe(held);
  expect(held).toContain('Party Tea Lights');
  expect(document.activeElement).toBe(tile('Tea'));
});

test('a card that is carried by keys goes back with Escape, with Tab, and when the person clicks elsewhere', async () => {
  const { tile, columns, inside } = await showBoard(['Tea'], ['Cake', 'done']);
  // Every way of leaving puts the card back, so each round starts from the same board.
  for (const leave of [
    () => userEvent.keyboard('{Escape}'),
    () => userEvent.keyboard('{Tab}'),
    () => inside.getByLabelText('Add a card to Done').click(),
  ]) {
    tile('Tea').focus();
    // The leading space in the keys picks the card up, and the arrow then carries it to Doing.
    await userEvent.keyboard(' {ArrowRight}');
    expect(columns()).toEqual(['To do', 'Doing Tea', 'Done Cake']);
    await leave();
    await expect.poll(spoken).toBe('Move cancelled. Tea is back in To do.');
    expect(columns()).toEqual(['To do Tea', 'Doing', 'Done Cake']);
  }
  // The last round clicked on this field. Cancelling must leave the focus there and not pull it
  // back to the card.
  expect((document.activeElement as HTMLInputElement).ariaLabel).toBe('Add a card to Done');
});

test('a card that others delete ends its move, and one that the board refuses goes back', async () => {
  expectWarning('boards: a card was not moved');
  const { tile, at, drags, columns, ann, ben, id } = await showBoard(['Tea'], ['Cake'], ['Party']);
  await drags(at('Tea'), at('Party'));
  await ben.dispatch({ type: 'archiveRecord', id: id('Tea') });
  // Checked without polling: the loss has to be spoken and the ghost gone as soon as the other
  // member's change is done.
  expect(spoken()).toBe('Move cancelled. Tea is not on the board any more.');
  expect(ghosts()).toBe(0);
  // The button comes up after the move has ended, and the mouse is free for the next drag.
  await mouse('mouseReleased', at('Party'));

  // Rejects every dispatch from here on, so the drop by mouse and the drop by key both fail.
  const failing = vi.spyOn(ann, 'dispatch').mockRejectedValue(new Error('too large'));
  const kept = 'Could not move Cake. Your saved position has been kept.';
  // Ten pixels below the middle of Party, so Cake would land after it and a return to the old
  // order can be told apart.
  await drags(at('Cake'), at('Party', -10));
  await mouse('mouseReleased', at('Party', -10));
  await expect.poll(spoken).toBe(kept);
  await expect.poll(ghosts).toBe(0);
  expect(columns()[0]).toBe('To do Cake Party');
  tile('Cake').focus();
  await userEvent.keyboard(' {ArrowDown}');
  expect(columns()[0]).toBe('To do Party Cake');
  await userEvent.keyboard(' ');
  await expect.poll(spoken).toBe(kept);
  expect(columns()[0]).toBe('To do Cake Party');
  // Once for the mouse and once for the keys, so both really asked the board.
  expect(failing).toHaveBeenCalledTimes(2);
});

test('the M key asks where to, and what can be chosen follows the board', async () => {
  const { tile, columns, ben, id } = await showBoard(['Tea'], ['Cake'], ['Party', 'done'], ['Lights', 'done']);
  tile('Tea').focus();
  await userEvent.keyboard('m');
  const dialog = page.getByRole('dialog', { name: 'Move Tea' });
  await expect.element(dialog.getByRole('radio', { name: 'To do' })).toHaveFocus();
  // Animations are brought to their end, so that axe judges the finished dialog and not one that
  // is still fading or moving.
  for (const animation of document.getAnimations()) animation.finish();
  expect((await axe.run(dialog.element())).violations).toEqual([]);
  const position = dialog.getByLabelText('Position');
  // Tea is the first card of To do already, so the top is where it stands and the dialog has to
  // say so.
  await position.selectOptions('At the top');
  await dialog.getByRole('button', { name: 'Move' }).click();
  await expect
    .element(dialog.getByRole('alert'))
    .toHaveTextContent('It’s already there. Choose another column or position.');

  await dialog.getByRole('radio', { name: 'Done' }).click();
  await position.selectOptions('After Party');
  // Party goes behind Lights after it was chosen. The choice has to follow the card and not its
  // old index.
  await ben.dispatch({ type: 'moveRecord', id: id('Party'), toColumn: 'done', before: id('Lights'), after: null });
  await ben.dispatch({ type: 'createRecord', input: { status: 'done', title: 'Song' } });
  await expect.element(position).toHaveDisplayValue('After Party');
  await dialog.getByRole('button', { name: 'Move' }).click();
  // Without Tea the column is Lights, Party and Song. After Party is index 2, and Tea makes the
  // fourth card.
  await expect.poll(spoken).toBe('Tea moved to Done, position 3 of 4.');
  expect(columns()).toEqual(['To do Cake', 'Doing', 'Done Lights Party Tea Song']);
  await expect.element(dialog).not.toBeInTheDocument();
  expect(document.activeElement).toBe(tile('Tea'));

  await userEvent.keyboard('m');
  // The card goes while its dialog is open, which has to close it without any press.
  await ben.dispatch({ type: 'archiveRecord', id: id('Tea') });
  await expect.element(dialog).not.toBeInTheDocument();
});
