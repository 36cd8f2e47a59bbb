import type { WebSocket } from 'ws';
import { nowSeconds, systemClock } from '../lib/flow/clock.ts';
import { KINDS, ROOM_EVENT_KINDS } from '../lib/room/kinds.ts';
import { sealRosterEntry } from '../lib/room/wire/roster-event.ts';
import { createLivedInRoom, type LivedInRoom, MINUTE } from '../testing/lived-in-room.ts';
import { startPerson } from '../testing/person.ts';
import type { Program } from '../testing/program.ts';
import { fetchAndCheck, openSocket, publish, startDistantRelay } from './relay.ts';
import { whenDrawn } from './when-drawn.ts';

/** Milliseconds from the press on a room to its first message on screen, and to fetch and check the same messages. */
export type JoinTime = { readonly program: number; readonly bare: number };

const NAME = 'Saturday';
const LAST_WORDS = 'What was said last';

/**
 * Somebody comes back, again and again, into a room in which so many others are now. `said` is how many messages they have
 * written there.
 */
export async function timeJoins(members: number, said: number, runs: number): Promise<readonly JoinTime[]> {
  const relay = await startDistantRelay();
  const room = createLivedInRoom(relay.url, { members, name: NAME });
  const socket = await openSocket(relay.url);
  await publish(socket, await room.talk(said, said * MINUTE, LAST_WORDS));
  const person = await startPerson({ relay: relay.url });
  try {
    await person.joins(room.link, 'Ada');
    await person.sees(LAST_WORDS);

    const times: JoinTime[] = [];
    for (let run = 0; run < runs; run++) {
      await person.clicks('Close this room');
      await loadAnew(person);
      await person.sees('Choose a room');
      const stopAnswering = await answerNewcomers(socket, room);
      const inProgram = await enter(person, NAME, LAST_WORDS);
      stopAnswering();
      const messages = { kinds: [KINDS.CHAT], '#d': [room.roomId] };
      times.push({ program: inProgram, bare: await fetchAndCheck(socket, [messages], said) });
    }
    return times;
  } finally {
    socket.close();
    await person.close();
    await relay.close();
  }
}

/** As everybody's program does: whoever comes hears from all who are here. */
async function answerNewcomers(socket: WebSocket, { roomId, keys, people }: LivedInRoom): Promise<() => void> {
  const updatedAt = nowSeconds(systemClock);
  const here = { updatedAt, tracks: [], claims: new Map<string, number>(), reply: true as const };
  const answers = await Promise.all(
    people.map(async ({ deviceSk, passOf, ...who }) => {
      const entry = { ...who, ...here, credential: await passOf(updatedAt) };
      return JSON.stringify(['EVENT', sealRosterEntry(entry, { epoch: keys, deviceSk })]);
    }),
  );
  const listen = (data: unknown) => {
    if (!String(data).startsWith('["EVENT","newcomers"')) return;
    socket.off('message', listen);
    for (const answer of answers) socket.send(answer);
  };
  socket.on('message', listen);
  const filter = { kinds: [ROOM_EVENT_KINDS.ROSTER], '#d': [roomId], limit: 0 };
  socket.send(JSON.stringify(['REQ', 'newcomers', filter]));
  return () => {
    socket.off('message', listen);
    socket.send(JSON.stringify(['CLOSE', 'newcomers']));
  };
}

/** A page that goes on would know the messages that it has checked before. */
export async function loadAnew({ evaluate }: Pick<Program, 'evaluate'>): Promise<void> {
  // the new page may come before the old one's answer
  await evaluate(`isOldPage = true, setTimeout(() => location.reload())`).catch((error) => {
    if (error.name !== 'EngineError') throw error;
  });
  const isOldPage = () => evaluate<boolean>('globalThis.isOldPage === true').catch(() => true);
  while (await isOldPage()) await new Promise((resolve) => setTimeout(resolve, 20));
}

/** From the press on the room of this name to the picture in which its messages stand. */
export const enter = ({ evaluate }: Pick<Program, 'evaluate'>, name: string, lastWords: string): Promise<number> =>
  evaluate<number>(`(async () => {
    const drawn = ${whenDrawn(`document.getElementById('chatLog').textContent.includes('${lastWords}')`)};
    const pressed = Date.now();
    [...document.querySelectorAll('.roomRow > .open')].find((row) => row.textContent.includes('${name}')).click();
    return await drawn - pressed;
  })()`);
