/*
 * Checks that a first look, drawn from part of a board, gives way to the whole board without a
 * visible change. The test fills a board, takes it off the page and shows its first look in the
 * same root. It then presses things that have to wait, hands over the real board, and expects the
 * same markup first and the effects of the presses after it.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { writeImportedComments } from '../../../lib/board/portable/imported-comments.ts';
import { cardWith } from '../../../lib/board/portable/portable-fixture.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { ANN, BEN, showTestBoard } from '../board/board-fixture.ts';
import { mountBoardPage } from '../board/board-page.tsx';
import { FIRST_DRAWN, firstCardsOf } from '../board/first-cards.ts';
import { showFirstLook } from './first-look.ts';

/**
 * Has to be more than FIRST_DRAWN, or the first look would have no card to leave out.
 */
const CARDS = 70;

test('a board takes the place of its first look without a change, and does what was pressed meanwhile', async () => {
  const { ann, root, inside, drafts, adds, unmount } = showTestBoard();
  const { id: label = '' } = await ann.dispatch({ type: 'addLabel', name: 'Food', color: 'green' });
  const first = await adds('Tea');
  // The first card gets a date, a label, a checklist, an assignee and comments, so the comparison
  // covers more than a bare title.
  await ann.dispatch({ type: 'updateRecordFields', id: first, patch: { dueDate: '2026-01-31' } });
  await ann.dispatch({ type: 'addRecordLabel', id: first, labelId: label });
  await ann.dispatch({ type: 'checklistAdd', recordId: first, text: 'Black' });
  await ann.dispatch({ type: 'setMemberName', pubkey: BEN, name: 'Benedict' });
  await ann.dispatch({ type: 'addAssignee', id: first, pubkey: BEN });
  for (const text of ['Hot', ...writeImportedComments(cardWith(), 'tea')]) {
    await ann.dispatch({ type: 'addComment', recordId: first, authorPubkey: ANN, text });
  }
  // Counts from 1 because Tea is already there: 1 + 69 makes 70.
  for (let count = 1; count < CARDS; count++) await adds(`Card ${count}`);
  unmount();

  // Limited to the first cards, since the whole board goes on to draw the rest.
  const drawn = () => [
    ...[...root.querySelectorAll('.board-header, .column-head')].map(({ outerHTML }) => outerHTML),
    ...[...root.querySelectorAll('.card-item')].slice(0, FIRST_DRAWN).map(({ outerHTML }) => outerHTML),
  ];
  // The later spread replaces the fields it shares with the snapshot, and hasUndo comes last so
  // that the board's own value stands.
  const view = { ...ann.snapshot(), ...firstCardsOf(ann.snapshot()), hasUndo: ann.snapshot().hasUndo };
  const look = showFirstLook(root, view, (board) =>
    mountBoardPage(root, board, { personPubkey: ANN }, { clock: systemClock, drafts }),
  );
  const before = drawn();
  const tile = root.querySelector('.card-item');
  expect(root.querySelectorAll('.card-item')).toHaveLength(FIRST_DRAWN);
  // The count tells of all 70 cards although fewer tiles are drawn.
  expect(root.querySelector('.column-count')?.textContent).toBe(`${CARDS}`);
  await inside.getByLabelText('Add a card to Doing').click();
  await userEvent.keyboard('Milk{Enter}');
  await inside.getByRole('link', { name: 'Tea' }).click();
  // The click on the link is being held, so the address has not changed.
  expect(window.location.hash).toBe('');

  const stop = look.goOnWith(ann);
  // Nothing is awaited since the handover, so this runs before the microtask that releases the
  // presses.
  expect(drawn()).toEqual(before);
  // The very same element, not just equal markup: the tile was kept and not drawn anew.
  expect(root.querySelector('.card-item')).toBe(tile);
  await expect.element(inside.getByRole('heading', { name: 'Tea' })).toBeVisible();
  await expect.poll(() => ann.snapshot().records.map(({ title }) => title)).toContain('Milk');
  await expect.poll(() => root.querySelectorAll('.card-item')).toHaveLength(CARDS + 1);
  stop();
});
