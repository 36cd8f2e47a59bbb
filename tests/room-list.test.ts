import { afterAll, beforeAll, expect, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

let relay: Awaited<ReturnType<typeof startPublicRelay>>;

beforeAll(async () => {
  relay = await startPublicRelay();
});

afterAll(() => relay.close());

async function start() {
  const person = await startPerson({ relay: relay.url });
  return {
    ...person,
    title: () => person.evaluate<string>('document.title'),
    /** A room's row in the list, as text. */
    row: (name: string) =>
      person.evaluate<string | undefined>(
        `[...document.querySelectorAll('.roomRow > .open')].map((row) => row.innerText.replaceAll('\\n', ', ')).find((text) => text.includes('${name}'))`,
      ),
  };
}

test('while one room is on screen, the list tells what is new in another one', async () => {
  const [ada, ann] = await Promise.all([start(), start()]);
  await ada.startsRoom('Ada', 'Boats');
  await ada.clicks('Close this room');
  await ann.startsRoom('Ann', 'Choir');
  await ada.joins(await ann.invites(), 'Ada');
  await ann.write('Hello');
  await ada.sees('Hello');
  await expect.poll(() => ada.row('Choir')).toMatch(/Choir, Ann is here, .*, Ann: Hello$/);
  // a member who leaves at once has not read it
  await ada.evaluate(`new Promise((resolve) => setTimeout(resolve, 1000))`);

  await ada.clicks('Boats');
  await ada.sees('Nothing has been said here yet');
  await ann.write('Are you coming?');
  await expect.poll(() => ada.row('Choir')).toMatch(/Ann: Are you coming\?, 1, unread$/);
  expect(await ada.title()).toBe('(1) Quendle');

  await ada.clicks('Choir');
  await ada.sees('Are you coming?');
  await expect.poll(ada.title).toBe('Quendle');
  await Promise.all([ada.close(), ann.close()]);
});

/** Without it, a window that is not on the screen has no mouse. */
const MOUSE = '--blink-settings=primaryPointerType=4,availablePointerTypes=4';

test('a member who chooses a room with the mouse writes there at once', async () => {
  const ada = await startPerson({ relay: relay.url, extraFlags: [MOUSE] });
  const focused = () => ada.evaluate<string>('document.activeElement.id');
  await ada.startsRoom('Ada', 'Boats');
  await expect.poll(focused).toBe('chatInput');
  await ada.clicks('Close this room');
  for (const visit of ['from elsewhere', 'once more']) {
    await ada.clicks('Boats');
    await expect.poll(focused, { message: visit }).toBe('chatInput');
  }
  await ada.types('Ahoy');
  await ada.clicks('Send');
  await ada.sees('Ahoy');
  await ada.close();
});

const CONTROL = 2;

test('a member finds a room by its name and opens it with the keyboard alone', async () => {
  const ada = await start();
  await ada.startsRoom('Ada', 'Boats');
  await ada.write('Ahoy');
  await ada.sees('Ahoy');
  await ada.clicks('New room or invite link');
  await ada.clicks('New room');
  await ada.fills('Room name (optional)', 'Choir');
  await ada.clicks('Start a room');
  await ada.sees('Nothing has been said here yet');

  await ada.presses('k', CONTROL);
  await expect.poll(() => ada.evaluate('document.activeElement.id')).toBe('homeRoomQuery');
  await ada.types('boa');
  await expect.poll(() => ada.row('Choir')).toBeUndefined();
  await ada.presses('Enter');
  await ada.sees('Ahoy');
  await ada.close();
});
