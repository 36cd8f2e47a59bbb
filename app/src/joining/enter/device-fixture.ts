import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { generateDeviceKeys, localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { authoritySk, openSession, roomId, type World } from '../../../../lib/session/session-fixture.ts';
import type { SessionPerson } from '../../../../lib/session/session-options.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { type BadLine, createBadLine } from '../../../../testing/bad-line.ts';
import { createRoomArchives } from '../../archive/archive-streams.ts';
import { createMemoryStreams } from '../../archive/memory-streams-fixture.ts';
import { createRoomArchive } from '../../archive/room-archive.ts';
import { createApprovedRooms } from '../../records/approved-rooms.ts';
import { createDeviceStore, createSharedStore } from '../../records/stores.ts';
import { createKeptKeys } from './kept-keys.ts';

type DeviceOptions = { readonly random?: () => number; readonly keepsRoom?: boolean };
export type Device = ReturnType<typeof createDevice>;
type OpenWindow = {
  readonly line: BadLine;
  readonly session: ReturnType<typeof openSession>;
  readonly isIn: boolean;
  comes(): Promise<void>;
  /** Without a limit, the person closes the window. Else the program ends after so many writes. */
  ends(writes?: number): Promise<void>;
};

const READING_MS = 1000;

/** For tests: a device whose windows share all that it keeps, and may end at any moment. */
export function createDevice(
  world: World,
  name: string,
  { random = () => 0.5, keepsRoom = false }: DeviceOptions = {},
) {
  const { clock } = world;
  const storage = createMemoryStore();
  const streams = createMemoryStreams();
  const { secretKey: deviceSk } = generateDeviceKeys();
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const sealKeys: Uint8Array[] = [];
  const shown = new Map<string, string>();
  let resume: NostrEvent | undefined;
  let ahead = 0;
  const windows = new Set<OpenWindow>();

  function opens(): OpenWindow {
    let writesLeft = Number.POSITIVE_INFINITY;
    const isOn = () => writesLeft > 0;
    /** A program that has ended does nothing more, and hears of no error. */
    function write(change: () => void): void {
      if (!isOn()) return;
      change();
      writesLeft--;
      if (!isOn()) line.cut();
    }
    const written: KeyValueStore = {
      ...storage,
      set: (key, text) => write(() => storage.set(key, text)),
      remove: (key) => write(() => storage.remove(key)),
    };
    const own: Clock = {
      ...clock,
      nowMs: () => clock.nowMs() + ahead,
      later: (run, milliseconds) => clock.later(() => isOn() && run(), milliseconds),
    };
    const records = createSharedStore(written);
    const line = createBadLine(world.relay.connect(), clock, random);
    const add: typeof streams.add = async (...events) => (isOn() ? streams.add(...events) : undefined);
    const archive = createRoomArchive({ streams: { ...streams, add }, clock: own, onStorageFailure() {} });
    const archives = createRoomArchives(archive, createDeviceStore(written), own);
    const approved = createApprovedRooms({ store: records, clock: own, lock: async (_name, work) => work() });
    const needs = { isListed: () => true, store: records, clock: own, approved, archives };
    const keys = createKeptKeys(needs, roomId, undefined);
    const session = openSession(world, name, {
      room: { epoch: keys.epoch, people: keys.people, ...(keepsRoom && { authoritySk }) },
      device: { random, clock: own, deviceSk, transport: line, archive: archives.of(roomId, records) },
      person: {
        identity,
        resume,
        sealKeys: sealKeys.slice(),
        async retainCredential(credential: NostrEvent, sealSk: Uint8Array) {
          resume = credential;
          sealKeys.push(sealSk.slice());
        },
      } as Partial<SessionPerson>,
      on: {
        epoch: (kept) => void keys.moved(kept).catch(() => {}),
        keyInUse: keys.inUse,
        people: keys.seen,
      },
    });
    /** A message has been shown when a person had time to read it. */
    function note(): void {
      own.later(() => {
        if (window.isIn) for (const { id, text } of session.chat.messages()) shown.set(id, text);
      }, READING_MS);
    }
    const window = {
      line,
      session,
      isIn: false,
      async comes(): Promise<void> {
        await session.join().catch(() => {});
        await clock.pass(1000);
        if (!isOn()) return;
        window.isIn = true;
        session.chat.onChange(note);
        note();
      },
      async ends(writes?: number): Promise<void> {
        windows.delete(window);
        if (writes !== undefined) {
          writesLeft = writes;
          await clock.pass(random() * 5000);
          writesLeft = 0;
          line.cut();
        }
        window.isIn = false;
        void session.leave();
        await clock.pass(3000);
        writesLeft = 0;
      },
    };
    windows.add(window);
    return window;
  }

  return {
    name,
    shown,
    windows,
    opens,
    leaps(by: number): void {
      ahead = by;
    },
    get isRight() {
      return ahead === 0;
    },
    async endsAll(): Promise<void> {
      for (const window of windows) await window.ends();
    },
    /** The messages that a person finds who opens the room and scrolls back to its beginning. */
    async reads(): Promise<readonly ChatMessage[]> {
      const { session, comes, ends } = opens();
      await comes();
      await clock.pass(200_000);
      for (let empty = 0; empty < 2; ) {
        const page = session.chat.loadOlder();
        await clock.pass(30_000);
        empty = (await page) > 0 ? 0 : empty + 1;
      }
      const found = session.chat.messages().slice();
      await ends();
      return found;
    },
  };
}
