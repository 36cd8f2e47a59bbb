/*
 * Checks which items a right-click gets and what they call. `on` starts from a click to which
 * nothing applies and overrides the fields a test names, and `names` reduces each item to its
 * label, role or type for comparison. The mocked actions are shared and not reset between the
 * tests.
 */
import { expect, test, vi } from 'vitest';
import { buildContextMenuTemplate } from './context-menu.ts';
import type { ContextClick } from './shell/shell.ts';

const actions = { replaceMisspelling: vi.fn(), copyLink: vi.fn(), openLink: vi.fn() };
const on = (click: Partial<ContextClick>) =>
  buildContextMenuTemplate(
    {
      suggestions: [],
      editable: false,
      canCut: false,
      canCopy: false,
      canPaste: false,
      canSelectAll: false,
      link: '',
      replaceMisspelling() {},
      copyText() {},
      ...click,
    },
    actions,
  );
const names = (click: Partial<ContextClick>) => on(click).map((item) => item.label ?? item.role ?? item.type);

test('the menu has only the items that apply to the click, in sections, and may have none', () => {
  const field = { editable: true, canCut: true, canCopy: true, canPaste: true, canSelectAll: true };
  const editing = ['cut', 'copy', 'paste', 'pasteAndMatchStyle', 'selectAll'];
  const link = ['Copy Link', 'Open Link'];
  expect(names({})).toEqual([]);
  // `canPaste` alone gives no item, because pasting also needs `editable`.
  expect(names({ canPaste: true })).toEqual([]);
  expect(names({ ...field, suggestions: ['their', 'there'] })).toEqual(['their', 'there', 'separator', ...editing]);
  expect(names({ link: 'https://a.example/' })).toEqual(link);
  expect(names({ canCopy: true, link: 'http://a.example/' })).toEqual(['copy', 'separator', ...link]);
  // A `mailto:` address parses as a URL but is not a web link, so its section falls away together
  // with the separator.
  expect(names({ canCopy: true, link: 'mailto:a@a.example' })).toEqual(['copy']);
});

test('items act on the word or the link that was clicked', () => {
  const link = 'https://a.example/';
  // The separator between the words and the link has no `click`, hence the optional call.
  for (const item of on({ suggestions: ['their', 'there'], link })) item.click?.();
  expect(actions.replaceMisspelling.mock.calls).toEqual([['their'], ['there']]);
  expect([actions.copyLink.mock.calls, actions.openLink.mock.calls]).toEqual([[[link]], [[link]]]);
});
