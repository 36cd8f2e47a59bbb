import { IDBFactory } from 'fake-indexeddb';
import { expect, test } from 'vitest';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { PUBLIC_RELAY } from '../../../testing/relay-limits.ts';
import { createRelayOnClock } from '../../../testing/relay-on-clock.ts';
import { ScriptedSocket } from '../../../testing/scripted-socket.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import { createLife } from '../../flow/life.ts';
import { signEvent } from '../../nostr/event.ts';
import { RelayBackoff } from '../../nostr/relay-backoff.ts';
import { SocketMultiplexer } from '../../nostr/shared-sockets.ts';
import { generateDeviceKeys } from '../../session/kit.ts';
import type { BoardPerson } from '../ports.ts';
import { createBoardRelays } from '../relays/board-relays.ts';
import { readCurrentRecord } from '../session/installed-record.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import { enterFirstEpoch } from './enter-first-epoch.ts';
import { makeFirstBoard, type NewBoard } from './make-first-board.ts';
import type { FirstBoardNeeds } from './needs.ts';

const [HERE, SILENT] = ['wss://a.example/', 'wss://silent.example/'] as const;
const linkBase = 'https://boards.example/j/plosket/embedded/';

function startRelay() {
  const clock = createFakeClock(undefined, settleQuickly);
  const relay = createRelayOnClock(clock, PUBLIC_RELAY);
  const openSocket = (url: string) => (url.startsWith(SILENT) ? new ScriptedSocket(url) : relay.openSocket(url));

  /** Somebody at a device of their own. */
  async function join() {
    globalThis.indexedDB = new IDBFactory();
    const database = await openPlosketDatabase();
    const { secretKey, pubkey } = generateDeviceKeys();
    const signer = { pubkey, signEvent: async (event) => signEvent(event, secretKey) } as BoardPerson['signer'];
    const backoff = new RelayBackoff(clock);
    const sharedSockets = new SocketMultiplexer({ clock, openSocket, backoff });
    const needs: FirstBoardNeeds = {
      person: { ...createLife(), pubkey, signer },
      database,
      clock,
      lock: (_name, work) => work(),
      openRelays: (addresses, board) =>
        createBoardRelays(addresses, {
          clock,
          random: () => 0.5,
          openSocket,
          backoff,
          sharedSockets,
          ...(board && { board }),
        }),
    };

    /** Lets time pass until the work has ended. */
    async function run<T>(work: (attempt: Attempt) => Promise<T>): Promise<T | undefined> {
      let isOver = false;
      const running = runAttempt(needs.person, work).finally(() => {
        isOver = true;
      });
      running.catch(() => {});
      while (!isOver) await clock.pass(50);
      return running;
    }

    return {
      pubkey,
      makes: (...relays: readonly string[]) =>
        run((attempt) => makeFirstBoard(attempt, { ...needs, relays, linkBase })) as Promise<NewBoard>,
      enters: (link: string) => run((attempt) => enterFirstEpoch(attempt, link, needs)) as Promise<string>,
      has: (boardId: string) =>
        database.read(['boards', 'epochs', 'keeper', 'records', 'relays'], async (all) => {
          const rows = all.ofBoard(boardId);
          const [board, epoch, records] = [
            await rows.get('boards'),
            await rows.get('epochs', 0),
            await rows.get('records', 0),
          ];
          const relays = (await rows.all('relays')).map(({ relay }) => relay);
          const keeper = await rows.get('keeper');
          const authority = keeper && publicKeyOf(keeper.authoritySecretKey);
          return { board, authority, relays, record: epoch && records && readCurrentRecord(records, epoch)?.body };
        }),
    };
  }

  return { join };
}

test('whoever makes a board keeps it, and others enter by its link', async () => {
  const { join } = startRelay();
  const [ann, ben] = [await join(), await join()];
  const { boardId, link } = await ann.makes(HERE);
  expect(link).toMatch(/^https:\/\/boards\.example\/j\/plosket\/embedded\/#[\w-]{40,}$/);
  expect(await ben.enters(link)).toBe(boardId);

  for (const { has } of [ann, ben]) {
    const { relays, record } = await has(boardId);
    expect(relays).toEqual([HERE]);
    expect(record).toMatchObject({ keeper: ann.pubkey, invite: link, relays: [HERE], mode: 'link' });
  }
  const [made, entered] = [await ann.has(boardId), await ben.has(boardId)];
  expect(made.board).toMatchObject({ creationPhase: 'ready', creator: ann.pubkey, localOnly: false });
  expect(made.board).not.toHaveProperty('joinPhase');
  expect(entered.board).toMatchObject({ joinPhase: 'ready', joinedPerson: ben.pubkey, localOnly: false });
  expect([made.authority, entered.authority]).toEqual([made.board?.receiverAnchor?.authority, undefined]);
  // a second press on the link
  expect([await ann.enters(link), await ben.enters(link)]).toEqual([boardId, boardId]);
});

test('a relay that is away when a board is made has no part in it', async () => {
  const { join } = startRelay();
  const ann = await join();
  const { boardId } = await ann.makes(SILENT, HERE);
  expect((await ann.has(boardId)).relays).toEqual([HERE]);
  await expect(ann.makes(SILENT)).rejects.toThrow('No relay has taken the new board.');
});

test('a link that leads to no board says so', async () => {
  const ann = await startRelay().join();
  await expect(ann.enters(`${linkBase}#e30`)).rejects.toThrow('This is no link to a board.');
  // its relay has lost all
  const { link } = await (await startRelay().join()).makes(HERE);
  await expect(ann.enters(link)).rejects.toThrow('Nothing was found under this link.');
});
