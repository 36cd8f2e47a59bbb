import { afterEach, expect, test } from 'vitest';
import { createLife } from '../../../../lib/flow/life.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { showPageMarkup } from '../../../../testing/page-markup.ts';
import '../../../../testing/page-styles.ts';
import '../../../../web/styles/shell.css';
import '../../../../web/styles/tasks.css';
import type { Person } from '../../account/person.ts';
import type { Page } from '../../open/page.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { createDestinations } from '../../shell/destinations.tsx';
import { byId } from '../../shell/page-elements.ts';
import { connectWork } from './connect-work.tsx';

afterEach(() => document.body.replaceChildren());

/** A window of the program, for a person who is in no room. */
function openWindow(records = personInMemory(), isSignedIn = true) {
  showPageMarkup(document);
  const life = createLife();
  const account = { remembered: isSignedIn ? { pubkey: 'a'.repeat(64) } : null, onChange: () => () => {} };
  const person = { ...life, records, account } as unknown as Person;
  const { showDestination } = createDestinations(byId('shell'), byId('railPlaces'));
  const page = { clock: createFakeClock(), stage: { shown: null }, showStatus() {} } as unknown as Page;
  const work = connectWork(person, page, {
    shell: byId('shell'),
    place: byId('work'),
    placeOfOwnBoards: byId('boards'),
    list: { rooms: [], look: () => null },
    blocked: { has: () => false, onChange: () => () => {} },
    projects: { inList: [], onChange: () => () => {} },
    showDestination,
    openSaved() {},
  });
  return {
    ...work,
    close: life.close,
    /** Presses a button of the rail, and gives which page of "Boards" is on screen then. */
    presses(button: 'railChats' | 'railBoards') {
      document.getElementById(button)?.click();
      const pages = { tasks: byId('work'), own: byId('boards') };
      return Object.entries(pages).flatMap(([name, element]) => (element.checkVisibility() ? name : []));
    },
  };
}

test('Boards leads back to the page that was open last, also in the next window', async () => {
  const records = personInMemory();
  const first = openWindow(records);
  expect(first.presses('railBoards')).toEqual(['tasks']);
  first.showOwnBoards();
  expect(document.activeElement).toBe(byId('boards'));
  expect(first.presses('railChats')).toEqual([]);
  expect(first.presses('railBoards')).toEqual(['own']);
  expect(first.presses('railBoards')).toEqual(['own']);
  await first.close();

  const next = openWindow(records);
  expect(next.presses('railBoards')).toEqual(['own']);
  next.showTasks();
  expect(next.presses('railBoards')).toEqual(['tasks']);
  await next.close();
});

test.each([
  ['without a task, the way to the person’s boards', true, 'Your own boards'],
  ['for a visitor, the sign-in', false, 'Sign in with Nostr'],
])('the main button of the page of tasks is, %s', async (_, isSignedIn, name) => {
  const { presses, close } = openWindow(personInMemory(), isSignedIn);
  presses('railBoards');
  const main = () =>
    [...document.querySelectorAll<HTMLElement>('#work .primary')].map(({ textContent }) => textContent);
  await expect.poll(main).toEqual([name]);
  await close();
});
