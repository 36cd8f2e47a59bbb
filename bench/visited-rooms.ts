import { createLivedInRoom, DAY } from '../testing/lived-in-room.ts';
import { startPerson } from '../testing/person.ts';
import { enter } from './join.ts';
import { keepRooms, type RoomToKeep } from './keep-rooms.ts';
import { openSocket, publish, startDistantRelay, untilSilent } from './relay.ts';
import { inNewFolder } from './start.ts';

/** Megabytes that the page's scripts hold before anybody has opened a room, and after all were visited and left. */
export type VisitedMemory = { readonly before: number; readonly after: number };

type Person = Awaited<ReturnType<typeof startPerson>>;

const lastWordsIn = (name: string) => `The last word on ${name}`;

/** Somebody looks into so many rooms, one after the other, each with so many messages. */
export async function weighVisits(count: number, said: number): Promise<VisitedMemory> {
  const relay = await startDistantRelay();
  const socket = await openSocket(relay.url);
  // with a dot, or the first would pass for the tenth
  const names = Array.from({ length: count }, (_, index) => `Room ${index}.`);
  try {
    return await inNewFolder(async (profile) => {
      const rooms: RoomToKeep[] = [];
      for (const name of names) {
        const { roomId, link, talk } = createLivedInRoom(relay.url, { name });
        const events = await talk(said, 20 * DAY, lastWordsIn(name));
        await publish(socket, events);
        rooms.push({ roomId, link, events, read: said });
      }
      await keepRooms(profile, rooms);

      const person = await startPerson({ relay: relay.url, profile });
      try {
        await person.sees(names[0] as string);
        await untilSilent(relay);
        const before = await scriptMemory(person);
        for (const name of names) await enter(person, name, lastWordsIn(name));
        await person.clicks('Close this room');
        await untilSilent(relay);
        return { before, after: await scriptMemory(person) };
      } finally {
        await person.close();
      }
    });
  } finally {
    socket.close();
    await relay.close();
  }
}

/** Of what is still in use. */
async function scriptMemory({ shell }: Person): Promise<number> {
  const { send } = shell.page();
  await send('HeapProfiler.collectGarbage');
  return (await send('Runtime.getHeapUsage')).usedSize / 1e6;
}
