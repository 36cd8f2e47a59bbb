import { createLivedInRoom, DAY } from '../testing/lived-in-room.ts';
import { startPerson } from '../testing/person.ts';
import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { keepRooms } from './keep-rooms.ts';
import { openSocket, publish, startDistantRelay, untilSilent } from './relay.ts';
import { inNewFolder } from './start.ts';

/** Milliseconds until the picture after a press is drawn, and in a page that holds nothing but a text field and a pane. */
export type PressTime = { readonly program: number; readonly bare: number };

type Page = { evaluate<T>(expression: string): Promise<T> };

const ROOM = 'Choir';
const LAST_WORDS = 'See you';
const SENTENCE = 'I will bring the cake for everybody';
const EMPTY_PAGE = '<title>Empty</title><textarea></textarea><section hidden style="height: 100vh">Nothing</section>';

/** Somebody has scrolled through a whole room of so many messages, writes there, and looks into Settings again and again. */
export async function timePresses(said: number, openings: number) {
  const relay = await startDistantRelay();
  const socket = await openSocket(relay.url);
  const bare = await startTestShell({ pages: { '/j/': EMPTY_PAGE } });
  try {
    await bare.main.load(`${TEST_ORIGIN}/j/`);
    return await inNewFolder(async (profile) => {
      const { roomId, link, talk } = createLivedInRoom(relay.url, { name: ROOM });
      const events = await talk(said, 100 * DAY, LAST_WORDS);
      await publish(socket, events);
      await keepRooms(profile, [{ roomId, link, events, read: said }]);
      const person = await startPerson({ relay: relay.url, profile });
      try {
        await person.clicks(ROOM);
        await person.sees(LAST_WORDS);
        await person.evaluate(scrollThrough(said));
        await untilSilent(relay);

        const letters: PressTime[] = [];
        await person.fills('Message', '');
        await bare.evaluate(`document.querySelector('textarea').focus()`);
        for (const letter of SENTENCE) {
          letters.push({ program: await write(person, letter), bare: await write(bare, letter) });
        }
        const settings: PressTime[] = [];
        // the first one finds code that has never run
        for (let opening = 0; opening <= openings; opening++) {
          const program = await timeToPicture(
            person,
            press('railSettings'),
            `document.querySelector('#settings .rows')`,
          );
          await person.evaluate(press('railChats'));
          const pane = `document.querySelector('section')`;
          settings.push({ program, bare: await timeToPicture(bare, `${pane}.hidden = false`, 'true') });
          await bare.evaluate(`${pane}.hidden = true`);
        }
        return { letters, settings: settings.slice(1) };
      } finally {
        await person.close();
      }
    });
  } finally {
    await bare.close();
    socket.close();
    await relay.close();
  }
}

const press = (id: string) => `document.getElementById('${id}').click()`;

/** Into the field that has the focus. */
const write = (page: Page, letter: string): Promise<number> => {
  const key = JSON.stringify(letter);
  return timeToPicture(
    page,
    `document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key: ${key}, bubbles: true, cancelable: true }));
      document.execCommand('insertText', false, ${key})`,
    `document.activeElement.value.endsWith(${key})`,
  );
};

/** From the beginning of a frame, so that waiting for the next one does not count. */
const timeToPicture = ({ evaluate }: Page, change: string, isThere: string): Promise<number> =>
  evaluate<number>(`new Promise((done) => requestAnimationFrame(() => {
    const began = performance.now();
    ${change};
    look();

    function look() {
      const { port1, port2 } = new MessageChannel();
      // the task after a frame's callbacks runs when that frame has been drawn
      port1.onmessage = () => (${isThere}) ? done(performance.now() - began) : requestAnimationFrame(look);
      port2.postMessage(null);
    }
  }))`);

/** Up to the first message, which brings all of them into the log, and back. */
const scrollThrough = (said: number) => `(async () => {
  const viewport = document.getElementById('chatViewport');
  while (!viewport.textContent.includes('With ${said - 1} more to come')) {
    viewport.dispatchEvent(new WheelEvent('wheel'));
    viewport.scrollTop = 0;
    await new Promise((done) => setTimeout(done, 50));
  }
  viewport.scrollTop = viewport.scrollHeight;
})()`;
