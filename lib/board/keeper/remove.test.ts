import { IDBFactory } from 'fake-indexeddb';
import { expect, onTestFinished, test } from 'vitest';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { PUBLIC_RELAY } from '../../../testing/relay-limits.ts';
import { createRelayOnClock } from '../../../testing/relay-on-clock.ts';
import { runAttempt } from '../../flow/attempt.ts';
import { createLife } from '../../flow/life.ts';
import { signEvent } from '../../nostr/event.ts';
import { RelayBackoff } from '../../nostr/relay-backoff.ts';
import { SocketMultiplexer } from '../../nostr/shared-sockets.ts';
import { generateDeviceKeys } from '../../session/kit.ts';
import { enterFirstEpoch } from '../first-board/enter-first-epoch.ts';
import { makeFirstBoard } from '../first-board/make-first-board.ts';
import type { BoardPerson } from '../ports.ts';
import type { KnownBoard } from '../relays/board-relays.ts';
import { createBoardRelays } from '../relays/board-relays.ts';
import { serveBoard } from '../serve-board.ts';
import { openWriter } from '../session/board-session.ts';
import { createLocks } from '../session/session-fixture.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import { requestKeeperChange } from './intent.ts';

const RELAY = 'wss://a.example/';
const linkBase = 'https://boards.example/j/plosket/embedded/';

function startRelay() {
  const clock = createFakeClock(undefined, settleQuickly);
  const relay = createRelayOnClock(clock, PUBLIC_RELAY);

  async function until(isSo: () => unknown): Promise<void> {
    for (let step = 0; step < 4_000 && !(await isSo()); step++) await clock.pass(50);
    expect(await isSo()).toBeTruthy();
  }

  /** Somebody at a device of their own. */
  async function join() {
    globalThis.indexedDB = new IDBFactory();
    const database = await openPlosketDatabase();
    const { secretKey, pubkey } = generateDeviceKeys();
    const signer = { pubkey, signEvent: async (event) => signEvent(event, secretKey) } as BoardPerson['signer'];
    const person: BoardPerson = { ...createLife(), pubkey, signer };
    const backoff = new RelayBackoff(clock);
    const { openSocket } = relay;
    const sharedSockets = new SocketMultiplexer({ clock, openSocket, backoff });
    const openRelays = (addresses: readonly string[], board?: KnownBoard) =>
      createBoardRelays(addresses, {
        clock,
        random: () => 0.5,
        openSocket,
        backoff,
        sharedSockets,
        ...(board && { board }),
      });
    const needs = { person, database, clock, openRelays, lock: <T>(_name: string, work: () => Promise<T>) => work() };

    async function run<T>(work: Promise<T>): Promise<T> {
      let isOver = false;
      work
        .then(
          () => {},
          () => {},
        )
        .finally(() => {
          isOver = true;
        });
      await until(() => isOver);
      return work;
    }

    return {
      pubkey,
      make: () =>
        run(runAttempt(person, (attempt) => makeFirstBoard(attempt, { ...needs, relays: [RELAY], linkBase }))),
      enter: (link: string) => run(runAttempt(person, (attempt) => enterFirstEpoch(attempt, link, needs))),
      async open(boardId: string) {
        const device = await database.read(['device'], (all) => all.device.get('identity:key:device'));
        const session = await openWriter({
          boardId,
          device: String(device?.pubkey),
          database,
          clock,
          locks: createLocks(),
        });
        onTestFinished(() => session.close());
        const fetch = async () => Promise.reject(new Error('There are no file servers.'));
        const wake = await serveBoard(session, { ...needs, random: () => 0.5, fetch, isOnline: () => true });
        const columns = () => session.snapshot().columns.map(({ name }) => name);
        return { session, wake, columns };
      },
      rows: <T>(boardId: string, store: 'counters' | 'keeperRekeys') =>
        database.read([store], (all) => all.ofBoard(boardId).all(store)) as Promise<readonly T[]>,
    };
  }
  return { clock, join, until };
}

test('the keeper of a board takes somebody off it', async () => {
  const { join, until } = startRelay();
  const [ann, ben] = [await join(), await join()];
  const { boardId, link } = (await ann.make()) ?? { boardId: '', link: '' };
  await ben.enter(link);
  const [keeper, member] = [await ann.open(boardId), await ben.open(boardId)];
  await member.session.dispatch({ type: 'addColumn', name: 'By Ben' });
  await until(() => keeper.columns().length === 1);

  await requestKeeperChange(keeper.session, { kind: 'remove', people: [ben.pubkey] });
  keeper.wake();
  const counters = () => ann.rows<{ readonly currentEpoch: number }>(boardId, 'counters');
  await until(async () => (await counters())[0]?.currentEpoch === 1);
  await keeper.session.dispatch({ type: 'addColumn', name: 'Without Ben' });
  const outbox = () => keeper.session.turn(['outbox'], async ({ rows }) => (await rows.outbox.all()).length);
  await until(async () => (await outbox()) === 0);
  expect(keeper.columns()).toEqual(['By Ben', 'Without Ben']);
  expect(member.columns()).toEqual(['By Ben']);
});
