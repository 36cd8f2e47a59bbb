import { expect, test, vi } from 'vitest';
import { createDrafts } from './drafts.ts';
import { settleDraft } from './settle-draft.ts';

test.each([
  ['a', 'a', 'b', 'nothing'],
  ['a', 'b', 'b', 'nothing'],
  ['a', 'b', 'a', 'send'],
  ['a', 'b', 'c', 'ask'],
] as const)('began from %s, typed %s, stored %s: %s', (base, typed, stored, next) => {
  expect(settleDraft({ base, typed }, stored)).toBe(next);
});

test('typed text stays until it is stored, also what was typed meanwhile', () => {
  const drafts = createDrafts();
  const changed = vi.fn();
  drafts.onChange(changed);
  const place = { boardId: 'room', cardId: 'tea', field: 'Description' };
  drafts.type(place, 'Green', '');
  drafts.type({ ...place, cardId: 'cake' }, 'Plum', '');
  // the text is on its way, and she goes on typing
  drafts.type(place, 'Green tea', 'Black');
  drafts.stored(place, 'Green');
  expect(drafts.at(place)).toMatchObject({ base: 'Green', typed: 'Green tea' });
  expect(drafts.settle(place, 'Green')).toBe('send');
  drafts.stored(place, 'Green tea');
  expect(drafts.all()).toMatchObject([{ cardId: 'cake', typed: 'Plum' }]);
  // another member has written the same
  expect(drafts.settle({ ...place, cardId: 'cake' }, 'Plum')).toBe('nothing');
  expect(drafts.all()).toEqual([]);
  expect(changed).toHaveBeenLastCalledWith({ ...place, cardId: 'cake' });
  // forgetting what is gone is no change
  const { length } = changed.mock.calls;
  drafts.forget(place);
  expect(changed).toHaveBeenCalledTimes(length);
});
