import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createChatArtPicker } from '../../chat-art/chat-art-picker.ts';
import { createDeviceStore } from '../../records/stores.ts';
import { createComposer } from './composer.ts';

const [ANN, MAX] = ['a1', 'b2'].map((byte) => byte.repeat(32)) as [string, string];

beforeEach(() => document.body.replaceChildren());

function openComposer() {
  const form = document.createElement('form');
  document.body.append(form);
  const store = createDeviceStore(createMemoryStore());
  const composer = createComposer(form, createChatArtPicker({ store, clock: systemClock, say() {} }));
  const sent: string[] = [];
  const show = (conversation: string) => {
    const draft = composer.draft(conversation);
    composer.show(conversation, {
      submit() {
        sent.push(draft.text);
        draft.write('');
      },
      others: () => [
        { participant: ANN, name: 'Ann' },
        { participant: MAX, name: 'Max Lee' },
      ],
      models: () => ({ shortcuts: [{ id: 'deep', label: 'Deep', agent: 'Max Lee', participant: MAX }], names: [] }),
    });
    return draft;
  };
  return { composer, sent, show, box: form.querySelector('textarea') as HTMLTextAreaElement };
}

test('Enter sends, Shift and Enter begins a new line, and the box is ready for the next message', async () => {
  const { composer, sent, show, box } = openComposer();
  show('workshop');
  composer.focus();
  await userEvent.keyboard('one{Shift>}{Enter}{/Shift}two{Enter}three');
  expect([sent, box.value]).toEqual([['one\ntwo'], 'three']);
  await page.getByRole('button', { name: 'Send' }).click();
  expect(sent).toEqual(['one\ntwo', 'three']);
  expect(document.activeElement).toBe(box);
});

test('an input method takes Enter for itself, and a held key sends once', () => {
  const { sent, show, box } = openComposer();
  show('workshop').write('かな');
  const press = (more: KeyboardEventInit) =>
    box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...more }));
  press({ isComposing: true });
  expect(sent).toEqual([]);
  press({});
  press({ repeat: true });
  expect(sent).toEqual(['かな']);
});

test('each conversation keeps what was being written in it', async () => {
  const { composer, show, box } = openComposer();
  const workshop = show('workshop');
  composer.focus();
  await userEvent.keyboard('for the workshop');
  show('family');
  expect(box.value).toBe('');
  await userEvent.keyboard('for the family');

  workshop.write('back in the workshop');
  expect(box.value).toBe('for the family');
  show('workshop');
  expect(box.value).toBe('back in the workshop');
  await userEvent.keyboard('!');
  expect(workshop.text).toBe('back in the workshop!');
});

test('says how much room is left, and how much is too much', async () => {
  const { show, box } = openComposer();
  const draft = show('workshop');
  draft.write('x'.repeat(1799));
  await expect.element(page.getByText('left')).not.toBeInTheDocument();
  draft.write('x'.repeat(1990));
  await expect.element(page.getByText('10 left')).toBeVisible();
  draft.write('x'.repeat(2003));
  await expect.element(page.getByText('3 too many')).toBeVisible();
  expect(box.value).toHaveLength(2003);
});

test('a "^" at the beginning offers the models with which agents answer', async () => {
  const { composer, show, box } = openComposer();
  show('workshop');
  composer.focus();
  await userEvent.keyboard('^d');
  await expect.element(page.getByRole('option', { name: 'Deep' })).toHaveTextContent('^deep · Max Lee');
  await userEvent.keyboard('{Enter}sow');
  expect(box.value).toBe('@Max Lee ^deep sow');
});

test('a writer mentions a member by "@" and the beginning of their name, without leaving the keyboard', async () => {
  const { composer, sent, show, box } = openComposer();
  const draft = show('workshop');
  composer.focus();
  await userEvent.keyboard('Ask @');
  await expect.element(page.getByRole('option', { name: 'Ann' })).toHaveAttribute('aria-selected', 'true');
  await userEvent.keyboard('{ArrowDown}{Enter}');
  expect([box.value, draft.picked.get('max lee'), sent]).toEqual(['Ask @Max Lee ', MAX, []]);
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument();

  await userEvent.keyboard('or @a{Escape}{Enter}');
  expect(sent).toEqual(['Ask @Max Lee or @a']);
  await userEvent.keyboard('@m');
  await page.getByRole('option', { name: 'Max Lee' }).click();
  expect([box.value, document.activeElement]).toEqual(['@Max Lee ', box]);
});

test('emoji are written where the caret is, one behind the other, and each can be undone', async () => {
  const { composer, show, box } = openComposer();
  const draft = show('workshop');
  composer.focus();
  await userEvent.keyboard('hello world');
  box.setSelectionRange(0, 5);
  await page.getByRole('button', { name: 'Emoji, GIFs and stickers' }).click();
  await page.getByRole('button', { name: '👍 Thumbs up' }).click();
  await page.getByRole('button', { name: '🎉 Celebrate' }).click();
  expect(draft.text).toBe('👍🎉 world');
  box.focus();
  document.execCommand('undo');
  expect(draft.text).toBe('👍 world');

  draft.write('x'.repeat(1999));
  await page.getByRole('button', { name: '🎉 Celebrate' }).click();
  await expect.element(page.getByText('There is no room for that emoji. Shorten your message first.')).toBeVisible();
  expect(draft.text).toHaveLength(1999);
});

test('a message takes four stickers along, and gives each of them up again', async () => {
  const { composer, show, sent } = openComposer();
  const draft = show('workshop');
  for (const [tab, name] of Object.entries({ Stickers: 'Laugh.png', GIFs: 'Coffee.gif' })) {
    await page.getByRole('button', { name: 'Emoji, GIFs and stickers' }).click();
    await page.getByRole('tab', { name: tab }).click();
    await page.getByRole('button', { name: `Add ${name}` }).click();
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  }
  expect(draft.artwork.map(({ id, kind }) => `${kind} ${id}`)).toEqual(['sticker laugh', 'gif coffee']);
  expect([composer.mayLoseDrafts, document.activeElement?.id]).toEqual([true, 'chatInput']);
  await page.getByRole('button', { name: 'Remove Sticker: Laugh' }).click();
  expect(draft.artwork).toMatchObject([{ id: 'coffee' }]);

  draft.keepArtwork(Array(4).fill(draft.artwork[0]));
  await page.getByRole('button', { name: 'Emoji, GIFs and stickers' }).click();
  await page.getByRole('tab', { name: 'Stickers' }).click();
  await page.getByRole('button', { name: 'Add Laugh.png' }).click();
  await expect.element(page.getByText('A message carries at most 4 stickers or GIFs.')).toBeVisible();
  expect([draft.artwork.length, sent]).toEqual([4, []]);
});
