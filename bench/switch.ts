import { createLivedInRoom, DAY } from '../testing/lived-in-room.ts';
import { startPerson } from '../testing/person.ts';
import { enter, loadAnew } from './join.ts';
import { openSocket, publish, startDistantRelay } from './relay.ts';

/** Milliseconds from the press on a room to its messages on screen: the first since the start, and the next in its place. */
export type SwitchTime = { readonly first: number; readonly next: number };

const NAMES = ['Boats', 'Choir'];
const lastWordsIn = (name: string) => `The last word on ${name}`;

/** Somebody goes from one room to another, each with so many messages. */
export async function timeSwitches(said: number, runs: number): Promise<readonly SwitchTime[]> {
  const relay = await startDistantRelay();
  const socket = await openSocket(relay.url);
  const person = await startPerson({ relay: relay.url });
  try {
    for (const name of NAMES) {
      const room = createLivedInRoom(relay.url, { name });
      await publish(socket, await room.talk(said, 20 * DAY, lastWordsIn(name)));
      await person.joins(room.link, 'Ada');
      await person.sees(lastWordsIn(name));
      await person.clicks('Close this room');
    }
    const times: SwitchTime[] = [];
    for (let run = 0; run < runs; run++) {
      await loadAnew(person);
      await person.sees('Choose a room');
      const [first, next] = (run % 2 ? NAMES : NAMES.toReversed()) as [string, string];
      times.push({
        first: await enter(person, first, lastWordsIn(first)),
        next: await enter(person, next, lastWordsIn(next)),
      });
      await person.clicks('Close this room');
    }
    return times;
  } finally {
    socket.close();
    await person.close();
    await relay.close();
  }
}
