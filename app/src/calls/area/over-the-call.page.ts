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

function isInSight(element: HTMLElement): boolean {
  const { x, y, width, height } = element.getBoundingClientRect();
  return width > 0 && element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
}

beforeEach(async () => {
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
  for (const name of ['callPane', 'callChat', 'mobileView']) delete root.dataset[name];
  Object.assign(root.dataset, state);
  const say = createStatusLine(find('#status'), systemClock, () => {});
  say({ kind: 'done', text: 'Microphone off' });
  // no press ends there, so nothing else would find it
  find('#status').style.pointerEvents = 'auto';
  const isSaid = isInSight(find('#status'));
  for (const id of ['knocks', 'approvals'])
    find(`#${id}`).innerHTML = '<div class="knock"><button>Let in</button></div>';
  const found = ['#knocks button', '#approvals button', '#status'].map((each) => isInSight(find(each)));
  expect([isSaid, ...found]).toEqual([true, true, true, true]);
});
