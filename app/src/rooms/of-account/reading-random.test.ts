import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { clockAhead, createWriter, epoch, roomId, roomKey } from '../../../../lib/chat/conversation-log-fixture.ts';
import { sealChatMessage } from '../../../../lib/chat/envelope.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { RelayPool } from '../../../../lib/nostr/relay-pool.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock, type FakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { createRelayOnClock } from '../../../../testing/relay-on-clock.ts';
import { ScriptedSocket } from '../../../../testing/scripted-socket.ts';
import { seeds } from '../../../../testing/seeds.ts';
import { createSlowDisk } from '../../../../testing/slow-disk.ts';
import { createUnreadList } from '../../conversation/unread.ts';
import { isNamed, unreadLate, watchedSince } from '../../records/late-messages.ts';
import { loadSavedRoom, type SavedRoom, writeSavedRoom } from '../../records/saved-room.ts';
import { createSharedStore } from '../../records/stores.ts';
import { createRelay } from './devices-fixture.ts';
import { createReading } from './follow-reading.ts';
import { createReadPositionSync } from './read-positions.ts';

vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));
vi.mock('../../../../lib/crypto/nip44.ts', () => import('../../../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.READING_FIRST_RUN, 30);
const STEPS = 60;
const MINUTE_MS = 60_000;
const HOUR_MS = 3_600_000;
/** How many messages fit on a screen. */
const IN_SIGHT = 4;
const URLS = ['wss://a.example/', 'wss://b.example/'];

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

const accountSk = new Uint8Array(32).fill(3);
const ANN = publicKeyOf(accountSk);
const signer = {
  pubkey: ANN,
  signEvent: async (event: Parameters<typeof signEvent>[0]) => signEvent(event, accountSk),
  nip44: { encrypt: async (_peer: string, text: string) => text, decrypt: async (_peer: string, text: string) => text },
};

type World = {
  readonly clock: FakeClock;
  readonly random: () => number;
  /** Opens a connection to the room's relay. */
  openSocket(url: string): ScriptedSocket;
  /** The account's relay, which holds the marks. */
  readonly marks: ReturnType<typeof createRelay>;
  /** What Ann has seen anywhere. */
  readonly seen: Set<string>;
};

const listUnread = createUnreadList({ participant: ANN, name: 'Ann' }, undefined);

/** One of Ann's computers. All its windows share what it keeps. */
function createDevice({ clock: time, random, openSocket, marks, seen }: World) {
  const storage = createMemoryStore();
  const disk = createSlowDisk(time, random);
  const clock = clockAhead(time, (random() - 0.5) * 500);
  writeSavedRoom(createSharedStore(storage), { roomId, link: 'link', openedAt: 1, readAt: 0, readIds: [] });
  let lastRead = { from: 0, at: 0 };
  /**
   * The marks of programs that ended before it was known whether they were kept. What else was sent then may have been read, too.
   */
  let doubts: readonly (typeof lastRead)[] = [];
  let windows: readonly ReturnType<typeof openWindow>[] = [];

  const saved = () => loadSavedRoom(createSharedStore(storage), roomId) as SavedRoom;

  function openWindow(isInRoom: boolean, own: Clock) {
    let writesLeft = Number.POSITIVE_INFINITY;
    const isOn = () => writesLeft > 0;
    const records = createSharedStore({
      ...storage,
      set: (key, text) => writesLeft-- > 0 && storage.set(key, text),
    });
    const pool = new RelayPool(URLS, { clock: own, random, openSocket });
    const log = createConversationLog({
      transport: pool,
      clock: own,
      archive: disk.port,
      roomId,
      epoch,
      reader: ANN,
      since: (!isInRoom && watchedSince(saved())) || undefined,
    });
    const reading = createReading({
      clock: own,
      recordsOf: () => records,
      kept: async () => (await disk.port.written({ kind: KINDS.CHAT, d: epoch.id })) && isOn(),
      changed() {},
    });
    const reads = createReadPositionSync({
      signer,
      clock: own,
      isForgotten: () => false,
      onRemoteAhead: reading.heard,
      transport: {
        async publish(event) {
          if (!isOn() || !marks.take(event)) throw new Error('no relay took it');
        },
        subscribe(_filters, onEvent, onStoredEnd) {
          const end = marks.listen((event) => isOn() && onEvent(event));
          time.later(() => onStoredEnd?.(marks.isAway ? undefined : [0]), 5001);
          return end;
        },
      },
    });
    const stopReading = reading.follow({ keys: { roomId, roomKey }, participant: ANN, chat: log });
    reading.connect({ account: ANN, reads });

    return {
      isInRoom,
      log,
      endsAfter(writes: number) {
        writesLeft = writes;
      },
      /** Ann looks at the end of the conversation. Of what was new before, she sees some on her way there, or all. */
      looks(isThorough: boolean) {
        const messages = log.messages();
        const newest = messages.at(-1);
        if (!newest) return;
        const { readAt } = saved();
        const place = messages.findIndex(
          (message) => listUnread([message], [], { ...saved(), late: undefined }).length > 0,
        );
        const first = place < 0 ? messages.length : place;
        const inSight = isThorough
          ? messages
          : messages.slice(Math.max(0, Math.min(first, messages.length - IN_SIGHT)));
        if (isOn()) for (const { id } of inSight) seen.add(id);
        const late = unreadLate(saved()).filter((each) => inSight.some((message) => isNamed(each, message)));
        reading.saw(roomId, late);
        if (newest.sentAt >= readAt) {
          lastRead = { from: readAt, at: newest.sentAt };
          const ids = messages.filter(({ sentAt }) => sentAt === newest.sentAt).map(({ id }) => id);
          reading.read(roomId, newest.sentAt, ids);
        }
      },
      close() {
        writesLeft = 0;
        stopReading();
        reads.close();
        log.close();
        pool.close();
      },
    };
  }

  const device = {
    get windows() {
      return windows;
    },
    open(isInRoom: boolean) {
      if (windows.length < 2) windows = [...windows, openWindow(isInRoom, clock)];
    },
    off() {
      for (const each of windows) each.close();
      windows = [];
    },
    /** The engine crashes in the middle of something. */
    crash() {
      if ((saved().readHereAt ?? 0) < lastRead.at) doubts = [...doubts, lastRead];
      device.off();
      disk.crash();
    },
    askAll: disk.askAll,
    isDoubtful: (second: number) => doubts.some(({ from, at }) => second >= from && second <= at),
    unread(): readonly string[] {
      const messages = windows[0]?.log.messages() ?? [];
      const read = saved();
      return messages.filter((message) => listUnread([message], [], read).length > 0).map(({ id }) => id);
    },
  };
  return device;
}

test.each(SEEDS)(
  'in the end all devices show the same as unread, and no message counts as read that the person never saw (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const happens = (chance: number) => random() < chance;
    const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T;
    const clock = createFakeClock(undefined, settleQuickly);
    const relays = URLS.map((url) => ({ url, isAway: false, ...createRelayOnClock(clock) }));
    const seen = new Set<string>();
    const marks = createRelay(clock, random);
    const openSocket = (url: string) => {
      const relay = relays.find((each) => each.url === url);
      if (relay && !relay.isAway) return relay.openSocket(url);
      const socket = new ScriptedSocket(url);
      clock.later(() => socket.cut(), 100);
      return socket;
    };
    const world = { clock, random, openSocket, marks, seen };
    const devices = [createDevice(world), createDevice(world)];
    const writers = ['Bob', 'Cleo', 'Dan'].map((name, index) => ({
      ...createWriter(clock, index + 4, name, 400 * 86_400),
      ahead: (random() - 0.5) * 500,
    }));
    const sent = new Map<string, ChatMessage>();

    function write(): void {
      const { credential, deviceSk, ahead, name } = pick(writers);
      const id = `${name}-${sent.size}`;
      const sentAt = nowSeconds(clock) + Math.round(ahead);
      const device = publicKeyOf(deviceSk);
      const message = { id, text: id, sentAt, credential, participant: credential.pubkey, device };
      const event = sealChatMessage(message, { stream: epoch, deviceSk });
      sent.set(id, message);
      clock.later(
        () => {
          const to = relays.filter(() => happens(0.7));
          for (const relay of to.length > 0 ? to : relays) relay.take(event);
        },
        happens(0.4) ? random() ** 2 * 23 * HOUR_MS : 0,
      );
    }

    for (let step = 0; step < STEPS; step++) {
      const device = pick(devices);
      const dice = random();
      if (dice < 0.35) write();
      else if (dice < 0.4) {
        const relay = pick(relays);
        relay.isAway = !relay.isAway;
        if (relay.isAway) relay.cut();
      } else if (dice < 0.45) pick([marks.leave, marks.comeBack])();
      else if (dice < 0.5) device.off();
      else if (dice < 0.55) device.crash();
      else if (dice < 0.75) device.open(happens(0.6));
      else {
        const window = device.windows.find(({ isInRoom }) => isInRoom);
        const ends = happens(0.1);
        if (ends) window?.endsAfter(Math.floor(random() * 4));
        window?.looks(happens(0.3));
        if (ends) device.crash();
      }
      await clock.pass(
        happens(0.4) ? random() * 10_000 : happens(0.7) ? random() * 20 * MINUTE_MS : random() * 8 * HOUR_MS,
      );
    }

    for (const relay of relays) relay.isAway = false;
    marks.calm();
    await clock.pass(24 * HOUR_MS);
    for (const isInRoom of [true, true, false]) {
      for (const device of devices) {
        device.off();
        device.open(isInRoom);
      }
      await clock.pass(5 * MINUTE_MS);
      await Promise.all([...devices.map((device) => device.askAll()), clock.pass(5 * MINUTE_MS)]);
    }

    const isCertain = (id: string) => !devices.some((device) => device.isDoubtful(sent.get(id)?.sentAt ?? 0));
    const [here, there] = devices.map((device) => device.unread().filter(isCertain));
    expect(here).toEqual(there);
    const unseen = [...sent.keys()].filter((id) => isCertain(id) && !seen.has(id));
    expect(unseen.filter((id) => !here?.includes(id))).toEqual([]);
    for (const device of devices) device.off();
  },
);
