import type { WebSocket } from 'ws';
import { BOARD_UPDATE_KIND } from '../lib/board/encoding/kinds.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { atBoards, joinsBoard } from '../testing/boards-frame.ts';
import { startFiles } from '../testing/files.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { BARE_STREAM, likeIt, type MessageTime, passOn } from './message.ts';
import { openSocket, untilSilent } from './relay.ts';
import { whenDrawn } from './when-drawn.ts';

type AtBoards = ReturnType<typeof atBoards>;

/** Two people with a program each, on a board that one of them has made. */
export async function startTwoOnBoard() {
  const [relay, files] = await Promise.all([startPublicRelay(), startFiles()]);
  const start = () => startPerson({ relay: relay.url, files: files.url });
  const people = await Promise.all([start(), start()]);
  const [ann, ben] = [atBoards(people[0]), atBoards(people[1])];
  for (const [index, person] of people.entries()) {
    await person.signsIn(`${index + 1}`.repeat(64));
    await person.clicks('Boards');
    await person.clicks('Your own boards');
  }
  await ann.makes('Summer party');
  await ann.sees('To do');
  await joinsBoard(people[1], await ann.shares());
  await ben.sees('Summer party');
  return {
    relay,
    files,
    ann,
    ben,
    async close() {
      await Promise.all(people.map((person) => person.close()));
      await Promise.all([relay.close(), files.close()]);
    },
  };
}

/** One of them adds cards. In between, an event like that passes from one plain socket to another. */
export async function timeCards(count: number): Promise<readonly MessageTime[]> {
  const { relay, ann, ben, close } = await startTwoOnBoard();
  const sockets: [WebSocket, WebSocket] = await Promise.all([openSocket(relay.url), openSocket(relay.url)]);
  try {
    sockets[1].send(JSON.stringify(['REQ', 'bare', { kinds: [BOARD_UPDATE_KIND], '#d': [BARE_STREAM], limit: 0 }]));
    const times: MessageTime[] = [];
    // the first one finds code that has never run
    for (let number = 0; number <= count; number++) {
      // what comes while the one before is still being sent goes out without the pause for further edits
      await untilSilent(relay);
      const program = await addCard(ann, ben, `Card ${number}.`);
      const written = [...relay.events.values()].findLast(({ kind }) => kind === BOARD_UPDATE_KIND) as NostrEvent;
      const bare = await passOn(likeIt(written), ...sockets);
      if (number > 0) times.push({ program, bare });
    }
    return times;
  } finally {
    for (const socket of sockets) socket.close();
    await close();
  }
}

/** From the press of Enter to the picture in which the other person has the card. One computer, so one clock. */
export async function addCard(writer: AtBoards, reader: AtBoards, title: string): Promise<number> {
  await writer.fills('Add a card to To do', title);
  // a key that is pressed at once may overtake a script
  await writer.evaluate(
    `void (globalThis.pressed = new Promise((done) => document.addEventListener('keydown', () => done(Date.now()), { capture: true, once: true })))`,
  );
  const read = reader.evaluate<number>(whenDrawn(`document.body.textContent.includes(${JSON.stringify(title)})`));
  await writer.presses('Enter');
  return (await read) - (await writer.evaluate<number>('globalThis.pressed'));
}
