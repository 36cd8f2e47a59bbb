import { expect, onTestFinished, test } from 'vitest';
import { page } from 'vitest/browser';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { showPageMarkup } from '../../../testing/page-markup.ts';
import '../../../testing/page-styles.ts';
import '../../../web/styles/shell.css';
import '../../../web/styles/room.css';
import '../../../web/styles/tasks.css';
import '../../../web/styles/endings.css';
import { createStatusLine, type Status } from './status-line.ts';

test('the gravest of what lasts is said whenever nothing else is, until it ends', async () => {
  const element = document.createElement('p');
  const clock = createFakeClock();
  const show = createStatusLine(element, clock, () => {});
  const said = (status: Status) => {
    show(status);
    return element.textContent;
  };
  expect(said({ kind: 'problem', text: 'no space', lasts: 'space' })).toBe('no space');
  expect(said({ kind: 'problem', text: 'not saved', lasts: 'history' })).toBe('no space');
  expect(said({ kind: 'done', text: 'Copied.' })).toBe('Copied.');
  await clock.pass(8000);
  expect(element.textContent).toBe('no space');
  expect(said({ kind: 'problem', text: '', lasts: 'space' })).toBe('not saved');
  expect(said({ kind: 'problem', text: '', lasts: 'history' })).toBe('');

  // what it was about is over, and something else may stand there by then
  const over = { kind: 'done', text: '', insteadOf: 'Waiting for Jonas.' } as const;
  said({ kind: 'done', text: 'Waiting for Jonas.' });
  expect(said(over)).toBe('');
  said({ kind: 'problem', text: 'no space' });
  expect(said(over)).toBe('no space');
});

test('nothing moves for a note that goes again; a problem has a line of its own', async () => {
  document.body.innerHTML = `<main class="main-pane" style="height: 400px"><p class="status"></p><section class="start">Hello</section></main>`;
  const [status, start] = document.querySelectorAll<HTMLElement>('.status, .start');
  if (!status || !start) throw new Error('There is no page');
  const clock = createFakeClock();
  const show = createStatusLine(status, clock, () => {});
  const top = start.getBoundingClientRect().top;
  show({ kind: 'done', text: 'Signed in.' });
  expect(status.getBoundingClientRect().height).toBeGreaterThan(0);
  expect(start.getBoundingClientRect().top).toBe(top);
  await clock.pass(8000);
  expect(status.checkVisibility()).toBe(false);
  show({ kind: 'problem', text: 'no space' });
  expect(start.getBoundingClientRect().top).toBeGreaterThan(top);
});

test.each([
  ['a room', { destination: 'chats' }, '#roomLines'],
  ['the person’s tasks', { destination: 'boards' }, '#work'],
  ['their boards', { destination: 'boards', ownBoards: '' }, '#boards'],
])('a problem stands above %s, and takes no width from it', (_, place, selector) => {
  showPageMarkup(document);
  const find = (what: string) => document.querySelector<HTMLElement>(what) as HTMLElement;
  Object.assign(find('#shell').dataset, place);
  find('#roomArea').hidden = false;
  const below = selector === '#roomLines' ? find('#chatViewport') : find(selector);
  find(selector).textContent = 'It stands here';
  const { width } = find(selector).getBoundingClientRect();
  createStatusLine(find('#status'), createFakeClock(), () => {})({ kind: 'problem', text: 'It was refused.' });
  const line = find('#status').getBoundingClientRect();
  expect(line.height).toBeGreaterThan(0);
  expect(find(selector).getBoundingClientRect().width).toBe(width);
  expect(below.getBoundingClientRect().top).toBeGreaterThanOrEqual(line.bottom);
});

test.each(['chats', 'people'])('on a phone, a problem stands below the list of %s', async (destination) => {
  await page.viewport(390, 844);
  onTestFinished(() => page.viewport(900, 640));
  showPageMarkup(document);
  const find = (what: string) => document.querySelector<HTMLElement>(what) as HTMLElement;
  find('#shell').dataset.destination = destination;
  find('#rooms').innerHTML = '<div id="roomList">Choir</div>';
  createStatusLine(find('#status'), createFakeClock(), () => {})({ kind: 'problem', text: 'You were removed.' });
  const line = find('#status').getBoundingClientRect();
  expect(line.height).toBeGreaterThan(0);
  expect(line.bottom).toBeLessThanOrEqual(844);
  expect(line.top).toBeGreaterThanOrEqual(find('#home').getBoundingClientRect().bottom);
});

test('a problem goes when the person looks at something else, unless it lasts; work under way is still told', () => {
  const element = document.body.appendChild(document.createElement('p'));
  const show = createStatusLine(element, createFakeClock(), () => {});
  const goTo = (destination: 'boards' | 'chats') => {
    document.dispatchEvent(new CustomEvent('shell:destination', { detail: { destination } }));
    return element.textContent;
  };
  goTo('boards');
  show({ kind: 'problem', text: 'This board was refused.' });
  expect(goTo('boards')).toBe('This board was refused.');
  expect(goTo('chats')).toBe('');
  show({ kind: 'progress', text: 'Waiting for Jonas.' });
  expect(goTo('boards')).toBe('Waiting for Jonas.');
  show({ kind: 'problem', text: 'no space', lasts: 'space' });
  expect(goTo('chats')).toBe('no space');
});
