/*
 * Draws real inputs with Preact again and again, and checks when a redraw may replace the text of
 * a field. Between draws the tests set the field's value directly, as typing would.
 */
import { render } from 'preact';
import { expect, test } from 'vitest';
import { draft } from './draft.ts';

type Row = { readonly id: string; readonly text: string };

function openList() {
  const list = document.createElement('ul');
  document.body.append(list);
  return {
    // Each draw makes a new ref function, so Preact calls it for rows that stay, too. That is how
    // draft learns of every redraw.
    draw: (...rows: readonly Row[]) =>
      render(
        rows.map(({ id, text }) => (
          <li key={id}>
            <input id={id} ref={draft(text)} />
          </li>
        )),
        list,
      ),
    field: (id: string) => list.querySelector<HTMLInputElement>(`#${id}`) as HTMLInputElement,
  };
}

test('typed text, selection and focus survive a redraw that moves the row', () => {
  const { draw, field } = openList();
  draw({ id: 'a', text: 'milk' }, { id: 'b', text: 'bread' });
  const typed = field('a');
  typed.focus();
  typed.value = 'milk and honey';
  typed.setSelectionRange(5, 8, 'backward');

  draw({ id: 'new', text: '' }, { id: 'b', text: 'bread' }, { id: 'a', text: 'oat milk' });

  expect(field('a')).toBe(typed);
  expect(document.activeElement).toBe(typed);
  expect(typed.value).toBe('milk and honey');
  expect([typed.selectionStart, typed.selectionEnd, typed.selectionDirection]).toEqual([5, 8, 'backward']);
});

test('a field follows the model until the person changes it, and again once the model has the change', () => {
  const { draw, field } = openList();
  draw({ id: 'a', text: 'milk' });
  draw({ id: 'a', text: 'oat milk' });
  expect(field('a').value).toBe('oat milk');

  field('a').value = 'tea';
  draw({ id: 'a', text: 'oat milk' });
  expect(field('a').value).toBe('tea');

  // The field differs from the last drawn "oat milk", so this draw only records "tea". The next
  // one finds the field equal to that record and writes the empty text.
  draw({ id: 'a', text: 'tea' });
  draw({ id: 'a', text: '' });
  expect(field('a').value).toBe('');
});
