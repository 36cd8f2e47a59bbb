/*
 * Fills a room's archive with a year of messages, spread evenly over that year and over a chain of
 * keys, then times how a second window copes with it. The first window writes messages and keys;
 * the second starts from storage alone and is timed opening the room, paging through its past, and
 * loading it back to the start. All writing has to be over before the second window opens. The
 * function goes on the global object, where the driver calls it by name.
 */
import { createStoredStreams } from '../app/src/archive/archive-store.ts';
import { createRoomArchives } from '../app/src/archive/archive-streams.ts';
import { createRoomArchive } from '../app/src/archive/room-archive.ts';
import { createKeptKeys } from '../app/src/joining/enter/kept-keys.ts';
import { createApprovedRooms } from '../app/src/records/approved-rooms.ts';
import { createDeviceStore, createSharedStore } from '../app/src/records/stores.ts';
import { sealChatMessage } from '../lib/chat/envelope.ts';
import { randomBytes, toHex } from '../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import { nowSeconds, systemClock } from '../lib/flow/clock.ts';
import { signEvent } from '../lib/nostr/event.ts';
import { offlineTransport } from '../lib/nostr/offline-transport.ts';
import { KINDS } from '../lib/room/kinds.ts';
import { deriveEpoch, deriveRoom } from '../lib/room/room-keys.ts';
import { followRoom } from '../lib/session/follow-room.ts';
import { openPageStores } from '../lib/storage/page-stores.ts';

const YEAR = 365 * 24 * 60 * 60;
const clock = systemClock;
/**
 * One promise for the whole page: both windows of a run await it, so what the first one stores is
 * there for the second.
 */
const stores = openPageStores({ mayGo: () => false, isFirst: async () => true });

/** Milliseconds. */
async function time(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

/** What a window of the program has of one room, and nothing in its memory yet. */
async function openWindow(roomId: string) {
  const { device } = await stores;
  const store = createSharedStore(device);
  const archive = createRoomArchive({ streams: createStoredStreams(), clock, onStorageFailure() {} });
  const archives = createRoomArchives(archive, createDeviceStore(device), clock);
  const approved = createApprovedRooms({ store, clock, lock: async (_name, work) => work() });
  const openKeys = () => createKeptKeys({ isListed: () => true, store, clock, approved, archives }, roomId, undefined);
  return { archives, port: archives.of(roomId, store), openKeys };
}

/**
 * A room in which so many messages were said in a year, while its key changed again and again. Gives how long it takes until it
 * is open, until a person has searched all of it, and until they have gone back to its beginning.
 */
async function timeRoom(keys: number, messages: number) {
  const secret = randomBytes(32);
  const { roomId } = deriveRoom(secret);
  const now = nowSeconds(clock);
  // Index and epoch are the same number throughout. The room's own secret, which also gives its
  // id, is epoch 0; the others are random.
  const secrets = [secret, ...Array.from({ length: keys - 1 }, () => randomBytes(32))];
  const epochs = secrets.map((each, epoch) => deriveEpoch({ secret: each, epoch }));
  const leftAt = (epoch: number) => Math.floor(now - YEAR + ((epoch + 1) * YEAR) / keys);
  const [personSk, deviceSk] = [newSecretKey(), newSecretKey()];
  const participant = publicKeyOf(personSk);
  const device = publicKeyOf(deviceSk);
  const tags = [
    ['d', roomId],
    ['device', device],
    ['expiration', String(now + YEAR)],
  ];
  const credential = signEvent({ kind: KINDS.CREDENTIAL, created_at: now - YEAR, tags, content: '' }, personSk);

  const before = await openWindow(roomId);
  for (let index = 0; index < messages; index++) {
    // The half puts each message in the middle of its share of the year. With 8 messages and 4
    // keys, message 2 gets 0.3125, so epoch floor(1.25) = 1, which is left only at 0.5. The part
    // stays below 1, so the epoch never passes the last key.
    const part = (index + 0.5) / messages;
    // the key of that time: under one that the room had left, the message would be hidden
    const scope = epochs[Math.floor(part * keys)] as (typeof epochs)[number];
    const sentAt = Math.floor(now - YEAR + part * YEAR);
    const said = { id: toHex(randomBytes(16)), participant, device, credential, text: `word ${index}`, sentAt };
    before.port.keep(sealChatMessage(said, { stream: scope, deviceSk }), { epoch: scope.id });
  }
  // The messages were kept without waiting for each, so this waits for them all; the second window
  // shares no memory with this one.
  await before.archives.flushed();
  const past = epochs.slice(0, -1).map(({ id, key, epoch }) => {
    return { id, key, epoch, secret: secrets[epoch] as Uint8Array, leftAt: leftAt(epoch) };
  });
  const present = { epoch: keys - 1, secret: secrets.at(-1) as Uint8Array, removed: [], members: [] };
  await before.openKeys().moved({ ...present, past, left: past });

  const { port, openKeys } = await openWindow(roomId);
  async function openRoom() {
    const followed = followRoom(
      { roomId, clock, signal: new AbortController().signal },
      {
        room: { secret, epoch: openKeys().epoch },
        participant,
        device: null,
        transport: offlineTransport,
        archive: port,
        presence: { onChange() {} },
        on: {},
        onMoved() {},
        onStanding() {},
      },
    );
    const logs = followed.openLogs({ transport: offlineTransport });
    const [chat, control] = [logs.open(), logs.open('control')];
    await Promise.all([chat.recalled, control.recalled]);
    return { chat, close: followed.close };
  }
  // Reading the kept keys counts as part of opening. This room is closed again, and the untimed
  // one after it serves the search and the way back.
  const opening = await time(async () => (await openRoom()).close());
  const { chat, close } = await openRoom();
  let found = 0;
  const search = await time(async () => {
    // Undefined asks for the first page and null ends the walk, which is also what a page that
    // fails to load does.
    for (let next: number | null | undefined; next !== null; ) {
      const page = await chat.readPast(next).catch(() => null);
      found += page?.messages.length ?? 0;
      next = page ? page.next : null;
    }
  });
  const back = await time(async () => {
    while ((await chat.loadOlder()) > 0);
  });
  const read = chat.messages().length;
  // Times count only if the log ended up with every message and the search came across some.
  if (read !== messages || found === 0)
    throw new Error(`Of ${messages} messages, ${read} were read and ${found} found`);
  close();
  return { opening, search, back };
}

Object.assign(globalThis, { timeRoom });
