import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { createLivedInRoom, DAY } from '../testing/lived-in-room.ts';
import { startPerson } from '../testing/person.ts';
import { keepRooms, type RoomToKeep } from './keep-rooms.ts';
import { processorTimeOf, wakesOf } from './processes.ts';
import { openSocket, publish, startDistantRelay, untilSilent } from './relay.ts';
import { inNewFolder, startBareEngine } from './start.ts';

/** What all processes of an engine do in a minute. The processor time is in milliseconds. */
export type Restlessness = { readonly wakes: number; readonly processor: number };

const SAID = 30;
/** What a window still does after its last click says nothing of the hours that follow. */
const SETTLING_MS = 20_000;

/** A person with so many rooms has signed in, clicked somewhere and gone away. Beside it stands an engine with an empty page. */
export async function weighIdle(
  rooms: number,
  seconds: number,
): Promise<{ readonly program: Restlessness; readonly bare: Restlessness }> {
  const relay = await startDistantRelay();
  const socket = await openSocket(relay.url);
  try {
    return await inNewFolder(async (folder) => {
      const profile = join(folder, 'profile');
      const kept: RoomToKeep[] = [];
      for (let index = 0; index < rooms; index++) {
        const { roomId, link, talk } = createLivedInRoom(relay.url, { name: `Room ${index}` });
        const events = await talk(SAID, 20 * DAY, 'See you');
        await publish(socket, events);
        kept.push({ roomId, link, events, read: SAID });
      }
      await keepRooms(profile, kept);

      const engine = await startBareEngine(join(folder, 'engine'));
      const person = await startPerson({ relay: relay.url, profile, headless: false });
      try {
        await person.signsIn('5'.repeat(64));
        await person.clicks('Chats');
        await untilSilent(relay);
        await pause(SETTLING_MS);
        const own = (await person.shell.engine()) as number;
        const [program, bare] = await Promise.all([watch(own, seconds), watch(engine.pid, seconds)]);
        return { program, bare };
      } finally {
        await Promise.all([person.close(), engine.close()]);
      }
    });
  } finally {
    socket.close();
    await relay.close();
  }
}

async function watch(pid: number, seconds: number): Promise<Restlessness> {
  const [wakes, processor] = [wakesOf(pid), processorTimeOf(pid)];
  await pause(seconds * 1000);
  const perMinute = 60 / seconds;
  return {
    wakes: (wakesOf(pid) - wakes) * perMinute,
    processor: (processorTimeOf(pid) - processor) * 1000 * perMinute,
  };
}
