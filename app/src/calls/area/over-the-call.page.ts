/*
 * Lays the real markup and style sheets out in a browser and asks which element lies on top at the
 * centre of a button or line. The tests set up a situation through data attributes on the root
 * element and the shell, then put cards, a waiting call or a status text into their places. What
 * matters is that these can be seen and pressed together, whatever else fills the window.
 */
import { beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import '../../../../testing/page-styles.ts';
import { showPageMarkup } from '../../../../testing/page-markup.ts';
import '../../../../web/styles/shell.css';
import '../../../../web/styles/room.css';
import '../../../../web/styles/joining.css';
import '../../../../web/styles/calls.css';
import '../../../../web/styles/call-effects.css';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createStatusLine } from '../../shell/status-line.ts';

const { documentElement: root } = document;
const find = (selector: string) => document.querySelector<HTMLElement>(selector) as HTMLElement;

/** Cards that have just come take no press yet. */
function endAnimations(): void {
  // Cancelling takes away the effect of an animation at once, so the check that follows sees the
  // styles beneath it without a wait.
  for (const animation of document.getAnimations()) animation.cancel();
}

/**
 * A hit on a child counts as well. An element without width fails, and so does one whose centre
 * lies outside the window, since elementFromPoint then gives null. Whatever has pointer-events:
 * none is passed over.
 */
function isInSight(element: HTMLElement): boolean {
  const { x, y, width, height } = element.getBoundingClientRect();
  return width > 0 && element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
}

beforeEach(async () => {
  // A later test changes the size of the window, so each one begins by setting it.
  await page.viewport(1000, 640);
  showPageMarkup(document);
  for (const id of ['roomArea', 'callPane']) find(`#${id}`).hidden = false;
  find('#callPane').innerHTML =
    '<div id="whoIsHere"></div><div id="deviceControls"><button class="call-button"></button></div>';
});

test.each([
  ['pictures alone', { callPane: 'live', callChat: 'closed' }],
  ['pictures beside the chat', { callPane: 'live', callChat: 'open' }],
  ['pictures over the chat', { callPane: 'live' }],
  ['no pictures', { callPane: 'controls' }],
  ['a call that fills a phone', { callPane: 'live', mobileView: 'call' }],
  ['the chat that fills it', { callPane: 'live', mobileView: 'chat' }],
])('a guest’s knock, an agent’s question and the status line can be read over a call: %s', (_, state) => {
  // A case may name fewer attributes than the one before: 'pictures over the chat' must not
  // inherit a callChat.
  for (const name of ['callPane', 'callChat', 'mobileView']) delete root.dataset[name];
  Object.assign(root.dataset, state);
  const say = createStatusLine(find('#status'), systemClock, () => {});
  say({ kind: 'done', text: 'Microphone off' });
  // no press ends there, so nothing else would find it
  find('#status').style.pointerEvents = 'auto';
  // Looked at before the cards are there, and again with them: the line has to be readable either
  // way.
  const isSaid = isInSight(find('#status'));
  for (const id of ['knocks', 'approvals'])
    find(`#${id}`).innerHTML = '<div class="knock"><button>Let in</button></div>';
  endAnimations();
  const found = ['#knocks button', '#approvals button', '#status'].map((each) => isInSight(find(each)));
  expect([isSaid, ...found]).toEqual([true, true, true, true]);
});

test.each([
  ['a phone', 390, 844],
  ['a small window', 900, 640],
])(
  'on %s, a call that waits can be ended and another one answered wherever the person looks',
  async (_, width, height) => {
    await page.viewport(width, height);
    for (const name of ['callPane', 'callChat', 'mobileView']) delete root.dataset[name];
    const say = createStatusLine(find('#status'), systemClock, () => {});
    find('#callDock').hidden = false;
    find('#callDock').innerHTML =
      '<h3 id="callDockText">On a call</h3><div class="dock-buttons"><button>End</button></div>';
    find('#callElsewhere').innerHTML = '<section class="call-ring in-call"><button>Join call</button></section>';
    // the places of the program
    find('.rail').style.height = '4rem';
    find('#shell').dataset.detail = '';
    endAnimations();
    // Each row holds the destination and the selectors that are out of sight there, so a failure
    // names what is covered and where.
    const seen = ['chats', 'people', 'boards', 'settings'].map((destination) => {
      find('#shell').dataset.destination = destination;
      say({ kind: 'done', text: 'Microphone off' });
      find('#status').style.pointerEvents = 'auto';
      const missing = ['#callDock button', '#callElsewhere button', '#status'].filter((each) => !isInSight(find(each)));
      return [destination, ...missing];
    });
    expect(seen).toEqual([['chats'], ['people'], ['boards'], ['settings']]);
  },
);

test('a member who has just let a guest in does not let in the next one by a second press', async () => {
  find('#knocks').innerHTML = ['Bob', 'Eve']
    .map((name) => `<div class="knock"><button>${name}</button></div>`)
    .join('');
  const last = () => find('.knock:last-child button');
  // The animations run on here, since the delay before a card takes a press is what is tested.
  expect(isInSight(last())).toBe(false);
  await expect.poll(() => isInSight(last())).toBe(true);
  // With Bob's card gone, Eve's refuses presses for a while again, although it took them a moment
  // before.
  find('.knock').remove();
  expect(isInSight(last())).toBe(false);
  await expect.poll(() => isInSight(last())).toBe(true);
});
