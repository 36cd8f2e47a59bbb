import { createFakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { createMoodyRelay } from '../../testing/moody-relay.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../crypto/nip44.ts';
import { type Clock, every } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { RelayBackoff } from '../nostr/relay-backoff.ts';
import { SocketMultiplexer } from '../nostr/shared-sockets.ts';
import { issuePersonCredential, localIdentity } from '../session/kit.ts';
import { verifyPersonCredential } from './keys/person-credential.ts';
import type { BoardPerson, BoardSession } from './ports.ts';
import type { BoardRecordBody } from './record/check-record.ts';
import { createBoardRelays } from './relays/board-relays.ts';
import { createRelayPace } from './relays/budget.ts';
import { serveBoard } from './serve-board.ts';
import { openWriter } from './session/board-session.ts';
import { createLocks, createMemberDevice } from './session/session-fixture.ts';
import type { PlosketDatabase } from './store/open-database.ts';
import type { ReplacedChange } from './view.ts';
import { BOARD } from './wire/wire-fixture.ts';

export type World = ReturnType<typeof createWorld>;
export type Device = Awaited<ReturnType<World['addDevice']>>;
export type Replaced = Pick<ReplacedChange, 'recordId' | 'field' | 'mine'>;

type Socket = ReturnType<ReturnType<typeof createMoodyRelay>['openSocket']>;

const ADDRESSES = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/'];
/** The most events that the relay gives for one filter, as widespread relays do. */
const MOST_EVENTS = 500;

/** Devices of several people on one board, each with a disk, a clock and windows of its own, and the relays between them. */
export function createWorld(random: () => number, record: Partial<BoardRecordBody> = {}) {
  let working = 0;
  /** Disks take no time, but many turns of the engine. */
  const settle = async () => {
    for (let quiet = 0; quiet < 2; quiet = working === 0 ? quiet + 1 : 0) await settleQuickly();
  };
  const clock = createFakeClock(undefined, settle);
  const relays = ADDRESSES.map(() => createMoodyRelay(clock, random, { mostEvents: MOST_EVENTS, isMuddled: true }));

  /** Boards that are open in one window share its pace. */
  async function addDevice(personByte: number, deviceByte: number, pace = createRelayPace(clock)) {
    const { database, member, rows } = await createMemberDevice(
      personByte,
      deviceByte,
      { relays: ADDRESSES, ...record },
      clock,
    );
    const { person, personKey, device } = member;
    const replaced = new Map<string, Replaced>();
    let aheadMs = 0;
    let locks = createLocks();
    let late: (() => void)[] | null = null;
    const windows: ReturnType<typeof openWindow>[] = [];

    /** Approves the device, as the person's programs do for all their boards. */
    async function approve(): Promise<void> {
      const now = Math.floor((clock.nowMs() + aheadMs) / 1000);
      const id = `identity:credential:${person}:${device}`;
      const kept = await rows((all) => all.device.get(id));
      if (verifyPersonCredential(kept?.credential as NostrEvent, { identity: person, now }).ok) return;
      const identity = localIdentity(personKey);
      const credential = await issuePersonCredential({ identity, devicePubkey: device, now });
      await rows((all) => all.device.put({ id, credential }));
    }

    function openWindow(isTaken: boolean) {
      const sockets = new Set<Socket>();
      const never = new Promise<never>(() => {});
      let isDead = false;
      let taken = 0;
      let steps = Number.POSITIVE_INFINITY;
      let session: BoardSession | undefined;
      let wake = () => {};

      function end(): void {
        noteReplaced();
        isDead = true;
        for (const socket of sockets) socket.close();
      }
      function noteReplaced(): void {
        for (const { recordId, field, mine } of session?.snapshot().replaced ?? []) {
          replaced.set(JSON.stringify([recordId, field, mine]), { recordId, field, mine });
        }
      }
      /** Whatever can be seen from outside the program is a step: what it writes down, and what it sends. */
      function isOver(): boolean {
        if (!isDead && steps === taken) kill();
        taken += 1;
        return isDead;
      }
      const onDisk =
        (how: 'read' | 'write'): PlosketDatabase['read'] =>
        async (stores, step) => {
          if (isOver()) return never;
          working += 1;
          const done = await database[how](stores, step).finally(() => {
            working -= 1;
          });
          return isDead ? never : done;
        };
      const disk = { ...database, read: onDisk('read'), write: onDisk('write') };
      const own: Clock = {
        nowMs: () => clock.nowMs() + aheadMs,
        steadyMs: clock.steadyMs,
        later: (run, milliseconds) =>
          clock.later(() => {
            if (isDead) return;
            if (late) late.push(run);
            else run();
          }, milliseconds),
      };
      const openSocket = (url: string) => {
        const relay = relays[ADDRESSES.indexOf(url)] as (typeof relays)[number];
        const socket = relay.openSocket() as Socket & { send(text: string): void };
        const { send } = socket;
        socket.send = (text) => void (isOver() || send(text));
        sockets.add(socket);
        return socket as WebSocket;
      };

      async function start(): Promise<void> {
        await approve();
        if (isDead) return;
        session = await openWriter({ boardId: BOARD, device, database: disk, clock: own, locks, steal: isTaken });
        session.signal.addEventListener('abort', noteReplaced);
        const backoff = new RelayBackoff(own);
        const sharedSockets = new SocketMultiplexer({ clock: own, openSocket, backoff });
        session.onClose(every(own, 30_000, () => sharedSockets.probe()));
        session.onClose(every(own, 60_000, () => void approve()));
        const served = await serveBoard(session, {
          person: {
            pubkey: person,
            current: () => true,
            signal: session.signal,
            signer: signerOf(personKey),
          },
          database: disk,
          clock: own,
          random,
          fetch: async () => Promise.reject(new Error('There are no file servers.')),
          isOnline: () => true,
          isVisible: () => true,
          lock: (_name, work) => work(),
          pace,
          openRelays: (addresses, board) =>
            createBoardRelays(addresses, { clock: own, random, openSocket, backoff, sharedSockets, board }),
        });
        if (served) wake = served.wake;
      }
      void start().catch((error) => {
        if (!isDead) console.error('a window did not open:', error);
      });
      return {
        end,
        noteReplaced,
        wake: () => wake(),
        session: () => (session?.current() ? session : null),
        /** The program hears of that when it runs again. */
        loseLines() {
          for (const socket of sockets) {
            if (socket.readyState === 3) continue;
            socket.close();
            own.later(() => socket.onclose?.call(socket as WebSocket, {} as CloseEvent), 1_000);
          }
          sockets.clear();
        },
        taken: () => taken,
        endAfter(count: number) {
          steps = taken + count;
        },
      };
    }

    /** The engine, with all its windows. */
    function kill(): void {
      for (const window of windows.splice(0)) window.end();
      late = null;
      locks = createLocks();
    }

    const latest = () => windows.at(-1);
    return {
      name: `${personByte}/${deviceByte}`,
      rows,
      /** What its person was told of what others wrote over theirs. */
      replaced(): readonly Replaced[] {
        for (const window of windows) window.noteReplaced();
        return [...replaced.values()];
      },
      /** Null when no window can write there now. */
      session: () => (late ? null : (latest()?.session() ?? null)),
      isOn: () => windows.length > 0,
      kill,
      /** Kills the program after so many steps, in the midst of its work. */
      killAfter: (steps: number) => latest()?.endAfter(steps),
      stepsTaken: () => latest()?.taken() ?? 0,
      /** When there is a window already, the new one takes the board from that. */
      open: () => void windows.push(openWindow(windows.length > 0)),
      sleep() {
        late ??= [];
        for (const window of windows) window.loseLines();
      },
      wake() {
        const runs = late ?? [];
        late = null;
        for (const run of runs) run();
      },
      /** Wakes the program, as when the network is back. */
      lookAgain: () => latest()?.wake(),
      async setClock(milliseconds: number) {
        aheadMs = milliseconds;
        await approve();
        latest()?.wake();
      },
    };
  }
  return { clock, relays, addDevice };
}

/** A signer as the program has one. */
const signerOf = (secretKey: Uint8Array): BoardPerson['signer'] => ({
  ...localIdentity(secretKey),
  nip44: {
    encrypt: async (peer, text) => encryptNip44(text, conversationKey(secretKey, peer)),
    decrypt: async (peer, text) => decryptNip44(text, conversationKey(secretKey, peer)),
  },
});
