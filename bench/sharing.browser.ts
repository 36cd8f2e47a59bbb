import { createOwnedBoard } from '../lib/board/create/create-board.ts';
import { publishOwnedBoard } from '../lib/board/create/publish.ts';
import { createRelayPace } from '../lib/board/relays/budget.ts';
import { openWriter } from '../lib/board/session/board-session.ts';
import { openPlosketDatabase } from '../lib/board/store/open-database.ts';
import { runAttempt } from '../lib/flow/attempt.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { createBoardNetwork } from '../plosket/src/boards/network.ts';
import { boardPerson } from './board-person.ts';

const [person, openRelays] = [boardPerson(crypto.getRandomValues(new Uint8Array(32))), createBoardNetwork(systemClock)];
const lock = <T>(_name: string, work: () => Promise<T>) => work();

/** Makes a board and puts it on the relay. Gives the milliseconds until there is a link to it. */
async function share(relay: string): Promise<number> {
  const database = await openPlosketDatabase();
  const pace = createRelayPace(systemClock);
  const needs = { person, database, clock: systemClock, lock, fetch: fetch.bind(globalThis), pace, openRelays };
  const place = { relays: [relay], linkBase: 'https://quendle.example/j/' };
  const made = await runAttempt(person, (attempt) =>
    createOwnedBoard(attempt, { name: 'Tea' }, { ...needs, ...place }),
  );
  const boardId = made as string;
  const device = await database.read(['device'], (rows) => rows.device.get('identity:key:device'));
  const session = await openWriter({
    ...needs,
    boardId,
    device: String(device?.pubkey),
    locks: navigator.locks,
  });
  // the list of a person's boards is written once for all of them
  const recovery = { sync: async (_: unknown, boards: object) => ({ boards, manifest: {} }) as never };
  const begin = performance.now();
  await runAttempt(person, (attempt) => publishOwnedBoard(attempt, { ...needs, session, recovery }));
  const milliseconds = performance.now() - begin;
  await session.close();
  await database.close();
  return milliseconds;
}

Object.assign(globalThis, { share });
