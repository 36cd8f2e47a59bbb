import { createLivedInRoom, DAY } from '../testing/lived-in-room.ts';
import { startPerson } from '../testing/person.ts';
import { keepRooms } from './keep-rooms.ts';
import { openSocket, publish, startDistantRelay, untilSilent } from './relay.ts';
import { inNewFolder } from './start.ts';

/** Kilobytes that the relay sends to somebody who comes back into a room, and those of the messages that are new there. */
export type ComingBack = { readonly sent: number; readonly news: number };

const ROOM = 'Choir';
const NEW = 20;

/** Somebody has read a room in which so many messages were written in 20 days, and opens it again after a few more. */
export async function measureComingBack(said: number, runs: number): Promise<readonly ComingBack[]> {
  const relay = await startDistantRelay();
  const socket = await openSocket(relay.url);
  const { roomId, link, talk } = createLivedInRoom(relay.url, { name: ROOM });
  try {
    return await inNewFolder(async (profile) => {
      const events = await talk(said, 20 * DAY, 'See you');
      await publish(socket, events);
      await keepRooms(profile, [{ roomId, link, events, read: said }]);

      const visits: ComingBack[] = [];
      for (let run = 1; run <= runs; run++) {
        const lastWords = `News ${run}`;
        const news = await talk(NEW, 0, lastWords);
        await publish(socket, news);
        const sentBefore = relay.bytesSent;
        const person = await startPerson({ relay: relay.url, profile });
        await person.clicks(ROOM);
        await person.sees(lastWords);
        await untilSilent(relay);
        visits.push({ sent: (relay.bytesSent - sentBefore) / 1000, news: JSON.stringify(news).length / 1000 });
        await person.close();
      }
      return visits;
    });
  } finally {
    socket.close();
    await relay.close();
  }
}
