import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import '../../../../testing/page-styles.ts';
import '../../../../web/styles/picker.css';
import { createDeviceStore } from '../../records/stores.ts';
import type { ChatArtItem } from '../catalogue.ts';
import { createChatArtPicker } from '../chat-art-picker.ts';

beforeEach(async () => {
  document.body.replaceChildren();
  await page.viewport(1280, 800);
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const panel = page.getByRole('dialog');

/** Somebody in front of a message box. `storage` is what their device keeps. */
function openPage(storage = createMemoryStore()) {
  const form = document.body.appendChild(document.createElement('form'));
  const box = form.appendChild(document.createElement('textarea'));
  const anchor = form.appendChild(document.createElement('button'));
  const clock = createFakeClock();
  const picker = createChatArtPicker({ store: createDeviceStore(storage), clock, say() {} });
  onTestFinished(picker.close);
  const pick = vi.fn((_: string) => {});
  const add = vi.fn((_: ChatArtItem) => {});
  const forMessage = { anchor, form, backTo: box, pick, add };
  return { picker, clock, box, anchor, pick, add, forMessage, storage };
}

test('an emoji is found by a word, comes in the chosen colour of hands, and is at hand the next time', async () => {
  const { picker, forMessage, pick, storage } = openPage();
  await picker.openComposer(forMessage);
  await userEvent.fill(page.getByLabelText('Search emoji'), 'thumbs up');
  await page.getByLabelText('Hand colour').selectOptions('Medium');
  await button('👍🏽 Thumbs up').click();
  await expect.element(page.getByText('Thumbs up added to your draft.')).toBeVisible();
  await button('Recents').click();
  await expect.element(page.getByText('1 emoji.')).toBeVisible();
  expect(pick.mock.calls).toEqual([['👍🏽']]);

  picker.close();
  const later = openPage(storage);
  await later.picker.openReaction({ anchor: later.anchor, backTo: later.anchor, pick: later.pick });
  await expect.element(page.getByRole('heading', { name: 'React with an emoji' })).toBeVisible();
  await button('👍🏽 Thumbs up').click();
  await expect.element(panel).not.toBeInTheDocument();
  expect(later.pick.mock.calls).toEqual([['👍🏽']]);
});

test('what the message has no room for is neither called added nor remembered', async () => {
  const { picker, forMessage, pick } = openPage();
  pick.mockImplementation(() => {
    throw new Error('There is no room.');
  });
  await picker.openComposer(forMessage);
  await button('🦊 Fox').click();
  await expect.element(page.getByText('There is no room.')).toBeVisible();
  await button('Recents').click();
  await expect.element(page.getByText('Your recent emoji will appear here.')).toBeVisible();
});

test('a long collection comes bit by bit', async () => {
  const { picker, forMessage, clock } = openPage();
  await picker.openComposer(forMessage);
  await button('More emoji').click();
  await clock.pass(0);
  const choices = page.getByLabelText('Artwork choices').element();
  await expect.poll(() => choices.querySelectorAll('.emoji-grid > button')).toHaveLength(240);
  choices.scrollTo(0, choices.scrollHeight);
  await expect.poll(() => choices.querySelectorAll('.emoji-grid > button')).toHaveLength(480);
  await expect.element(button('Show more emoji (480 of 1508)')).toBeInTheDocument();
});

test('Escape closes what lies on top, and the message box has the focus again', async () => {
  const { picker, forMessage, box, anchor } = openPage();
  const elsewhere = vi.fn();
  document.body.addEventListener('keydown', elsewhere, { once: true });
  await picker.openComposer(forMessage);
  await page.getByRole('tab', { name: 'GIFs' }).click();
  await button('Preview Coffee.gif').click();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Back to choices')).not.toBeInTheDocument();
  expect(document.activeElement?.ariaLabel).toBe('Preview Coffee.gif');
  await userEvent.keyboard('{Escape}');
  expect([panel.query(), document.activeElement, anchor.ariaExpanded]).toEqual([null, box, 'false']);
  expect(elsewhere).not.toHaveBeenCalled();

  // its own button closes it as well, and so does a press beside it
  await picker.openComposer(forMessage);
  await picker.openComposer(forMessage);
  expect(panel.query()).toBeNull();
  await picker.openComposer(forMessage);
  document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  expect(panel.query()).toBeNull();
});

test('a conversation that is left while the picker loads gets none', async () => {
  const { picker, forMessage } = openPage();
  const opening = picker.openComposer(forMessage);
  picker.close();
  await opening;
  expect(panel.query()).toBeNull();
});

test('a finger that rests on a sticker sees it large, and takes nothing by being lifted there', async () => {
  const { picker, forMessage, clock, add } = openPage();
  await picker.openComposer(forMessage);
  await page.getByRole('tab', { name: 'Stickers' }).click();
  const card = button('Preview Laugh.png').element();
  const touch = (type: string, clientX = 0) =>
    card.dispatchEvent(new PointerEvent(type, { pointerType: 'touch', clientX, bubbles: true }));

  touch('pointerdown');
  touch('pointermove', 9);
  await clock.pass(460);
  expect(button('Back to choices').query()).toBeNull();

  touch('pointerdown');
  await clock.pass(460);
  const back = button('Back to choices').element() as HTMLElement;
  const addIt = [...document.querySelectorAll<HTMLElement>('[aria-label="Add Laugh.png"]')].at(-1) as HTMLElement;
  const press = () => addIt.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }));
  press();
  expect([add.mock.calls, back.isConnected]).toEqual([[], true]);
  press();
  expect(add).toHaveBeenCalledOnce();
});
