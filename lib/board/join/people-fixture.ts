import { IDBFactory } from 'fake-indexeddb';
import { onTestFinished } from 'vitest';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { PUBLIC_RELAY } from '../../../testing/relay-limits.ts';
import { createRelayOnClock } from '../../../testing/relay-on-clock.ts';
import { ScriptedSocket } from '../../../testing/scripted-socket.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import type { Clock } from '../../flow/clock.ts';
import { createLife } from '../../flow/life.ts';
import { signEvent } from '../../nostr/event.ts';
import { RelayBackoff } from '../../nostr/relay-backoff.ts';
import { SocketMultiplexer } from '../../nostr/shared-sockets.ts';
import type { DeviceKeys } from '../../room/credentials/local-identity.ts';
import { generateDeviceKeys } from '../../session/kit.ts';
import { createOwnedBoard, type NewBoard } from '../create/create-board.ts';
import type { ShareNeeds } from '../create/creation.ts';
import { publishOwnedBoard } from '../create/publish.ts';
import { retainBoardInvitation } from '../link/pending.ts';
import type { BoardPerson, BoardSession } from '../ports.ts';
import { createBoardRelays, type KnownBoard } from '../relays/board-relays.ts';
import { createRelayPace } from '../relays/budget.ts';
import { type BoardList, EMPTY_BOARD_LIST, mergeBoardLists } from '../saved-list/board-list.ts';
import { serveBoard } from '../serve-board.ts';
import { openWriter } from '../session/board-session.ts';
import { createLocks } from '../session/session-fixture.ts';
import { readSnapshot } from '../snapshot/read-snapshot.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import type { BoardRows } from '../store/rows.ts';
import { STORE_NAMES } from '../store/schema.ts';
import { type JoinNeeds, joinBoard } from './join-board.ts';

export const [A, B, C] = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/'] as const;
export const LINK_BASE = 'https://boards.example/j/plosket/';

type Relay = ReturnType<typeof createRelayOnClock>;

/** People with a device each, and the relays between them. */
export function createPeople() {
  const clock = createFakeClock(undefined, settleQuickly);
  const relays = new Map<string, Relay>([A, B].map((address) => [address, createRelayOnClock(clock, PUBLIC_RELAY)]));
  const silent = new Set<string>();
  const openSocket = (url: string) => {
    const address = [...relays.keys()].find((each) => url.startsWith(each.slice(0, -1))) ?? '';
    const relay = silent.has(address) ? undefined : relays.get(address);
    return (relay ? relay.openSocket(url) : new ScriptedSocket(url)) as unknown as WebSocket;
  };

  async function until(isSo: () => unknown): Promise<void> {
    for (let step = 0; step < 4_000 && !(await isSo()); step++) await clock.pass(50);
    if (!(await isSo())) throw new Error('That has not come about');
  }

  /** Lets time pass until the work has ended. */
  async function settled<T>(work: Promise<T>): Promise<T> {
    let isOver = false;
    const ending = work.finally(() => {
      isOver = true;
    });
    ending.catch(() => {});
    await until(() => isOver);
    return ending;
  }

  async function addPerson({ secretKey, pubkey }: DeviceKeys = generateDeviceKeys(), { aheadMs = 0 } = {}) {
    let ahead = aheadMs;
    const own: Clock = { ...clock, nowMs: () => clock.nowMs() + ahead };
    globalThis.indexedDB = new IDBFactory();
    const database = await openPlosketDatabase();
    const asked: number[] = [];
    const key = (peer: string) => conversationKey(secretKey, peer);
    let list: BoardList = EMPTY_BOARD_LIST;
    let life = createLife();
    const personNow = (): BoardPerson => ({
      ...life,
      pubkey,
      signer: {
        pubkey,
        async signEvent(event) {
          asked.push(event.kind);
          return signEvent(event, secretKey);
        },
        nip44: {
          encrypt: async (peer, text) => encryptNip44(text, key(peer)),
          decrypt: async (peer, text) => decryptNip44(text, key(peer)),
        },
      },
    });
    const backoff = new RelayBackoff(own);
    const sharedSockets = new SocketMultiplexer({ clock: own, openSocket, backoff });
    const openRelays = (addresses: readonly string[], board?: KnownBoard) =>
      createBoardRelays(addresses, {
        clock: own,
        random: () => 0.5,
        openSocket,
        backoff,
        sharedSockets,
        ...(board && { board }),
      });
    const fetch = async () => new Response(null, { status: 404 });
    const pace = createRelayPace(own);
    const needs = () => ({
      person: personNow(),
      database,
      clock: own,
      lock: <T>(_name: string, work: () => Promise<T>) => work(),
      fetch,
      openRelays,
      pace,
      readSnapshot,
    });

    const run = <T>(work: (attempt: Attempt, given: ReturnType<typeof needs>) => Promise<T>): Promise<T> => {
      const given = needs();
      return settled(runAttempt(given.person, (attempt) => work(attempt, given))) as Promise<T>;
    };

    async function open(boardId: string): Promise<BoardSession> {
      const kept = await database.read(['device'], (all) => all.device.get('identity:key:device'));
      const device = String(kept?.pubkey);
      const session = await openWriter({ boardId, device, database, clock: own, locks: createLocks() });
      onTestFinished(() => session.close());
      return session;
    }

    const recovery: ShareNeeds['recovery'] = {
      async sync(_attempt, added) {
        list = mergeBoardLists(list, added);
        return { boards: list, manifest: {} as never };
      },
    };

    return {
      pubkey,
      secretKey,
      needs,
      run,
      /** What the signer was asked to sign. */
      asked,
      savedBoards: () => list.boards,
      setClock(milliseconds: number) {
        ahead = milliseconds;
      },
      kill() {
        void life.close();
        life = createLife();
      },
      make: (board: NewBoard = { name: 'Tea' }, addresses: readonly string[] = [A, B]) =>
        run((attempt, given) => createOwnedBoard(attempt, board, { ...given, relays: addresses, linkBase: LINK_BASE })),
      share: (session: BoardSession, changes: Partial<ShareNeeds> = {}) =>
        run((attempt, given) => publishOwnedBoard(attempt, { ...given, session, recovery, ...changes })),
      join: (link: string, changes: Partial<JoinNeeds> = {}) =>
        run(async (attempt, given) => {
          const boardId = await retainBoardInvitation(attempt, link, given);
          return { boardId, ...(await joinBoard(attempt, boardId, { ...given, ...changes })) };
        }),
      open,
      async serve(boardId: string) {
        const session = await open(boardId);
        const served = await serveBoard(session, {
          ...needs(),
          random: () => 0.5,
          isOnline: () => true,
          isVisible: () => true,
        });
        const addCard = (title: string) => {
          const status = session.snapshot().columns[0]?.id ?? '';
          return session.dispatch({ type: 'createRecord', input: { title, status } });
        };
        const cards = () => session.snapshot().records.map(({ title }) => title);
        const outbox = () => session.turn(['outbox'], async ({ rows }) => (await rows.outbox.all()).length);
        return { session, served, addCard, cards, hasSent: async () => (await outbox()) === 0 };
      },
      rows: <T>(boardId: string, step: (rows: BoardRows) => Promise<T>) =>
        database.write(STORE_NAMES, (all) => step(all.ofBoard(boardId))),
    };
  }
  const addRelay = (address: string) => void relays.set(address, createRelayOnClock(clock, PUBLIC_RELAY));
  return { clock, relays, silent, until, settled, addPerson, addRelay };
}
