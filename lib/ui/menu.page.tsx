/*
 * Drives real menus in a browser with the page's own styles, on which their position and
 * visibility depend. Each test starts from a fresh row with two menu buttons at the right edge of
 * a window of 900 by 640 pixels. Keys and clicks go in through `userEvent`, and the tests read the
 * result from the focused element, the open popovers and their edges. `chosen` records which items
 * ran.
 */
import { render } from 'preact';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../web/styles/tokens.css';
import '../../web/styles/base.css';
import '../../web/styles/components.css';
import { MenuButton, type MenuSections, openMenuHere } from './menu.tsx';

const chosen = vi.fn();
const item = (label: string) => ({ label, run: () => chosen(label) });
const levels = ['Every message', 'Nothing'].map((label) => ({ ...item(label), checked: label === 'Nothing' }));
/**
 * The empty section must add no line: the menu has one `hr`, between its two filled sections.
 */
const SECTIONS: MenuSections = [
  [item('Pin'), { id: 'levels', label: 'Notifications', sections: () => [levels] }],
  [],
  [{ ...item('Forget room…'), danger: true }],
];

/** A row with its menu, at the right edge of the window. */
beforeEach(async () => {
  document.documentElement.dataset.textSize = 'standard';
  await page.viewport(900, 640);
  // The tests share this mock, so calls from an earlier test would be counted as well.
  chosen.mockClear();
  const root = document.createElement('main');
  document.body.replaceChildren(root);
  render(
    // biome-ignore lint/a11y/noStaticElementInteractions: the button in it opens the same menu
    <div id="row" style="width: fit-content; margin-inline-start: auto" onContextMenu={openMenuHere}>
      <MenuButton id="rowMenu" label="Menu for Choir" sections={() => SECTIONS}>
        …
      </MenuButton>
      <MenuButton id="other" label="Other" sections={() => [[item('Else')]]}>
        o
      </MenuButton>
    </div>,
    root,
  );
});

const find = (selector: string) => document.querySelector<HTMLElement>(selector) as HTMLElement;
/**
 * A menu button is known by its `aria-label`. Plain items have none here, so their text is taken.
 */
const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent;
const edges = (selector: string) => find(selector).getBoundingClientRect().toJSON() as DOMRect;
const isOpen = (id: string) => find(id).matches(':popover-open');
/**
 * Polled, because a menu that opens or closes moves the focus in its `toggle` event, which the
 * browser sends a little later.
 */
const expectFocus = (label: string) => expect.poll(focused).toBe(label);

test('a menu can be used by keyboard alone', async () => {
  await userEvent.keyboard('{Tab}{ArrowUp}');
  await expectFocus('Forget room…');
  expect(find('[popovertarget=rowMenu]').ariaExpanded).toBe('true');
  expect(find('#rowMenu').querySelectorAll('hr')).toHaveLength(1);
  // From the last item the key wraps round to the first.
  await userEvent.keyboard('{ArrowDown}');
  await expectFocus('Pin');
  await userEvent.keyboard('n');
  await expectFocus('Notifications');
  await userEvent.keyboard('{ArrowRight}');
  await expectFocus('Every message');
  await userEvent.keyboard('{ArrowUp}');
  await expectFocus('Nothing');
  expect(document.activeElement?.ariaChecked).toBe('true');

  await userEvent.keyboard('{ArrowLeft}');
  await expectFocus('Notifications');
  await userEvent.keyboard('{Enter}');
  await expectFocus('Every message');
  // Escape closes only the submenu and leaves the menu around it open. It takes a second one to
  // close that.
  await userEvent.keyboard('{Escape}');
  await expectFocus('Notifications');
  expect(isOpen('#rowMenu')).toBe(true);
  await userEvent.keyboard('{Escape}');
  await expectFocus('Menu for Choir');

  await userEvent.keyboard('{ArrowDown}');
  await expectFocus('Pin');
  // The menu closes and gives the focus back to its button, and the same key press then moves on
  // to the next button.
  await userEvent.keyboard('{Tab}');
  await expectFocus('Other');
  expect(isOpen('#rowMenu')).toBe(false);
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Enter}');
  await expectFocus('Pin');
  await userEvent.keyboard('{ArrowDown}{ArrowRight}');
  await expectFocus('Every message');
  // A choice in the submenu hides the outermost menu, and the submenu goes with it.
  await userEvent.keyboard('{Enter}');
  expect(chosen.mock.calls).toEqual([['Every message']]);
  expect(isOpen('#rowMenu')).toBe(false);
  await expectFocus('Menu for Choir');
});

test('one menu at a time is open inside the window, opened by its button or by the pointer', async () => {
  await userEvent.click(find('[popovertarget=rowMenu]'));
  await expectFocus('Pin');
  expect(edges('#rowMenu').top).toBeGreaterThanOrEqual(edges('[popovertarget=rowMenu]').bottom);
  expect(edges('#rowMenu').right).toBeLessThanOrEqual(900);
  await userEvent.click(find('[popovertarget=levels]'));
  await expectFocus('Every message');
  expect(edges('#levels').right).toBeLessThanOrEqual(edges('#rowMenu').left);

  await userEvent.click(find('[popovertarget=other]'));
  await expectFocus('Else');
  expect(isOpen('#rowMenu')).toBe(false);

  await userEvent.click(find('#row'), { button: 'right', position: { x: 30, y: 10 } });
  await expectFocus('Pin');
  expect(isOpen('#other')).toBe(false);
  // 900 less the 8 pixels that menus keep from the edge. The pointer is too far right for the
  // menu's width, so the menu is moved to the left.
  expect(edges('#rowMenu').right).toBeCloseTo(892, 0);
});

test('in a small window a menu is a sheet, and a submenu takes its place until "Back"', async () => {
  await page.viewport(400, 640);
  await userEvent.click(find('#row'), { button: 'right' });
  await expectFocus('Pin');
  await userEvent.click(find('[popovertarget=levels]'));
  await expectFocus('‹ Back');
  await expect.poll(() => edges('#levels')).toMatchObject({ left: 0, right: 400, bottom: 640 });
  // The submenu lies inside this menu, which therefore stays open and is hidden by its
  // `visibility` alone. Without the option the check would still count it as visible.
  expect(find('#rowMenu').checkVisibility({ visibilityProperty: true })).toBe(false);
  await userEvent.keyboard('{Enter}');
  await expectFocus('Notifications');
});
