import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { conversationKey, decryptNip44, encryptNip44 } from '../../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, signEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { RelayPool } from '../../../../lib/nostr/relay-pool.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { createRelayOnClock } from '../../../../testing/relay-on-clock.ts';
import { ScriptedSocket } from '../../../../testing/scripted-socket.ts';
import { seeds } from '../../../../testing/seeds.ts';
import {
  decodeReadPositions,
  mergePositions,
  oldReadPositionId,
  READ_POSITION_KIND,
  READ_POSITION_LABEL,
  type ReadPositions,
  readPlace,
  readPositionTags,
  readPositionText,
} from './read-position-record.ts';
import { createReadPositionSync } from './read-positions.ts';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

const STEPS = 40;
const MINUTE_MS = 60_000;
const URLS = ['wss://a.example/', 'wss://b.example/'];
const ROOMS = [1, 2, 3].map((byte) => deriveRoom(new Uint8Array(32).fill(byte)));
type Room = (typeof ROOMS)[number];

const accountSk = new Uint8Array(32).fill(9);
const pubkey = publicKeyOf(accountSk);
const key = conversationKey(accountSk, pubkey);
const signer = {
  pubkey,
  signEvent: async (event: Parameters<typeof signEvent>[0]) => signEvent(event, accountSk),
  nip44: {
    encrypt: async (_peer: string, text: string) => encryptNip44(text, key),
    decrypt: async (_peer: string, payload: string) => decryptNip44(payload, key),
  },
};

type Needs = {
  readonly clock: Clock;
  readonly transport: Transport;
  /** What the device has kept, by room. */
  readonly kept: Map<string, ReadPositions>;
};

/** The program as it is. */
function startProgram({ clock, transport, kept }: Needs) {
  const keep = (roomId: string, read: ReadPositions) =>
    void kept.set(roomId, mergePositions(kept.get(roomId) ?? new Map(), read).merged);
  const sync = createReadPositionSync({ signer, transport, clock, isForgotten: () => false, onRemoteAhead: keep });
  for (const room of ROOMS) sync.follow(room, kept.get(room.roomId) ?? new Map());
  return {
    reads({ roomId }: Room, read: ReadPositions) {
      keep(roomId, read);
      sync.note(roomId, read);
    },
    close: sync.close,
  };
}

/** An older program, which keeps each record where the room's first key leads. */
function startOlderProgram({ clock, transport, kept }: Needs) {
  const ends = ROOMS.map(({ roomId, roomKey }) => {
    const id = oldReadPositionId(roomKey);
    let writtenAt = 0;
    const publish = async () => {
      const content = encryptNip44(readPositionText(roomId, kept.get(roomId) ?? new Map()), key);
      writtenAt = Math.max(nowSeconds(clock), writtenAt + 1);
      const tags = readPositionTags(id, undefined);
      const event = { kind: READ_POSITION_KIND, created_at: writtenAt, tags, content };
      await transport.publish(signEvent(event, accountSk)).catch(() => {
        clock.later(() => !transport.closed && void publish(), MINUTE_MS);
      });
    };
    let isKept = false;
    const filter = { kinds: [READ_POSITION_KIND], authors: [pubkey], '#l': [READ_POSITION_LABEL], '#d': [id] };
    const end = transport.subscribe(
      [filter],
      ({ created_at, content }) => {
        isKept = true;
        writtenAt = Math.max(writtenAt, created_at);
        const { positions } = decodeReadPositions(decryptNip44(content, key)) ?? {};
        if (!positions) return;
        const { merged } = mergePositions(kept.get(roomId) ?? new Map(), positions);
        kept.set(roomId, merged);
        if (mergePositions(positions, merged).ahead) void publish();
      },
      (wholeSince) => wholeSince && !isKept && kept.has(roomId) && void publish(),
    );
    return { roomId, publish, end };
  });
  return {
    reads({ roomId }: Room, read: ReadPositions) {
      kept.set(roomId, mergePositions(kept.get(roomId) ?? new Map(), read).merged);
      void ends.find((each) => each.roomId === roomId)?.publish();
    },
    close: () => ends.forEach(({ end }) => void end()),
  };
}

test.each(seeds(process.env.READ_FIRST_RUN, 20))(
  'devices agree on what was read, also with an older one, and in the end each room has one record that only they can tell (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T;
    const clock = createFakeClock(undefined, settleQuickly);
    const relays = URLS.map((url) => ({ url, isAway: false, ...createRelayOnClock(clock) }));
    const openSocket = (url: string) => {
      const relay = relays.find((each) => each.url === url);
      if (relay && !relay.isAway) return relay.openSocket(url);
      const socket = new ScriptedSocket(url);
      clock.later(() => socket.cut(), 100);
      return socket;
    };

    function createDevice(start: (needs: Needs) => ReturnType<typeof startProgram>) {
      const kept = new Map<string, ReadPositions>();
      let running: ReturnType<typeof startProgram> | null = null;
      return {
        readAt: (room: Room) => kept.get(room.roomId)?.get('')?.at ?? 0,
        on() {
          if (running) return;
          const pool = new RelayPool(URLS, { clock, random, openSocket });
          const program = start({ clock, transport: pool, kept });
          running = {
            reads: program.reads,
            close() {
              program.close();
              pool.close();
            },
          };
        },
        off() {
          running?.close();
          running = null;
        },
        /** Gives whether the person could read there. */
        reads(room: Room, at: number) {
          running?.reads(room, new Map([['', { at }]]));
          return running !== null;
        },
      };
    }

    const devices = [startProgram, startProgram, startOlderProgram].map(createDevice);
    const [phone, laptop, older] = devices as [(typeof devices)[0], (typeof devices)[0], (typeof devices)[0]];
    const latest = new Map<Room, number>();
    for (let step = 0; step < STEPS; step++) {
      const [device, relay, dice] = [pick(devices), pick(relays), random()];
      if (dice < 0.3) device.on();
      else if (dice < 0.4) device.off();
      else if (dice < 0.5) {
        relay.isAway = !relay.isAway;
        if (relay.isAway) relay.cut();
      } else if (dice < 0.55) relay.lose(() => random() < 0.5);
      else {
        const room = pick(ROOMS);
        if (device.reads(room, nowSeconds(clock))) latest.set(room, nowSeconds(clock));
      }
      await clock.pass(random() * (random() < 0.5 ? 10_000 : 10 * MINUTE_MS));
    }

    for (const relay of relays) relay.isAway = false;
    // what relays have lost comes back with the next start
    for (const device of devices) {
      device.off();
      device.on();
    }
    await clock.pass(10 * MINUTE_MS);
    const newest = ROOMS.map((room) => latest.get(room) ?? 0);
    for (const device of [phone, laptop]) expect(ROOMS.map(device.readAt)).toEqual(newest);

    older.off();
    // relays that were away have to get what others hold
    for (const device of [phone, laptop, phone, laptop]) {
      device.off();
      device.on();
      await clock.pass(5 * MINUTE_MS);
    }
    const stored = relays.flatMap(({ find }) => find([{}]) as unknown as NostrEvent[]);
    const records = stored.filter(({ kind }) => kind === READ_POSITION_KIND);
    const places = new Set(records.map((event) => readPlace(event) ?? `old form: ${tagValue(event, 'd')}`));
    expect([...places].filter((place) => place.startsWith('old'))).toEqual([]);
    expect(places.size).toBe(newest.filter((at) => at > 0).length);
    // also what was deleted leaves no trace of the rooms
    const traces = ROOMS.flatMap(({ roomId, roomKey }) => [roomId, oldReadPositionId(roomKey)]);
    expect(traces.filter((trace) => JSON.stringify(stored).includes(trace))).toEqual([]);
    for (const device of devices) device.off();
  },
);
