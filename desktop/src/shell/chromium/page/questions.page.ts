/*
 * Puts questions to the page and checks that each gets one answer, by key, by pointer or by being
 * cut short, and that scripts of the page cannot give it. Every test starts with a fresh question
 * already open and an empty list of messages.
 */
import { afterAll, beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createLayerFixture } from './layer-fixture.ts';
import { startQuestions } from './questions.ts';

/** Every key, before a question hides it from the page. */
const keys: KeyboardEvent[] = [];
// Listeners on the same target run in the order they were added, so this one has to come before
// the questions start.
addEventListener('keydown', (event) => void keys.push(event), true);

const layer = createLayerFixture();
startQuestions(layer.port);
afterAll(layer.restore);

/**
 * Grows with each question, so an answer that belongs to an earlier one would not match.
 */
let question = 0;
beforeEach(() => {
  layer.sent.length = 0;
  layer.tell({ is: 'ask', question: ++question, message: 'Leave?', detail: 'It ends.', buttons: ['Stay', 'Leave'] });
});

test('the first button has the focus and Enter presses it', async () => {
  expect(layer.focused()).toBe('Stay');
  await userEvent.keyboard('{Enter}');
  expect(layer.sent).toEqual([{ is: 'answer', question, button: 0 }]);
});

test('the person presses another button', async () => {
  await layer.click('Leave');
  expect(layer.sent).toEqual([{ is: 'answer', question, button: 1 }]);
  expect(layer.labels()).toEqual([]);
});

// None of these presses a button, so the answer is 0, the first button. It is polled for because a
// close or a removal may be noticed only later.
test.each([
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['removal by the page', async () => document.documentElement.lastElementChild?.remove()],
  ['a reload', async () => window.dispatchEvent(new PageTransitionEvent('pagehide'))],
])('%s gives the safe answer, once', async (_, end) => {
  await end();
  await expect.poll(() => layer.sent).toEqual([{ is: 'answer', question, button: 0 }]);
});

test('the page can neither press, hide nor overhear a question', async () => {
  const heard: string[] = [];
  const hear = (event: Event) => void heard.push(event.type);
  for (const type of ['keydown', 'click', 'pointerdown']) addEventListener(type, hear, true);
  const host = document.documentElement.lastElementChild as HTMLElement;
  host.style.cssText = 'display: none !important; opacity: 0 !important; transform: scale(0) !important';
  host.inert = true;
  const { left, top } = layer.button('Leave').getBoundingClientRect();
  // Four events made by script, aimed at the button and at the host around it; none may count as
  // an answer.
  layer.button('Leave').click();
  host.click();
  host.dispatchEvent(new PointerEvent('click', { clientX: left + 5, clientY: top + 5, detail: 1, bubbles: true }));
  host.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(layer.sent).toEqual([]);
  // Only the real key and click below must go unheard, so whatever the scripted events left here
  // is dropped.
  heard.length = 0;
  await userEvent.keyboard('{Tab}');
  await layer.click('Leave');
  expect(layer.sent).toEqual([{ is: 'answer', question, button: 1 }]);
  expect(heard).toEqual([]);
});

// Both questions are open at once, and each answer must carry the number of its own dialog, the
// newer one first.
test('a question that comes on top of another leaves it open', async () => {
  const first = question;
  layer.tell({ is: 'ask', question: ++question, message: 'Connect?', detail: '', buttons: ['Not now', 'Allow'] });
  await layer.click('Allow');
  expect(layer.sent).toEqual([{ is: 'answer', question, button: 1 }]);
  await layer.click('Leave');
  expect(layer.sent[1]).toEqual({ is: 'answer', question: first, button: 1 });
});

test('keys of a browser do nothing while a question is open', async () => {
  await userEvent.keyboard('{Control>}u{/Control}');
  // The last keydown is that of the letter, as letting go of Control brings only a keyup. The kept
  // event still tells afterwards that it was prevented.
  expect(keys.at(-1)?.defaultPrevented).toBe(true);
  await userEvent.keyboard('{Escape}');
});
