import { toHex } from '../../../../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { isNewer, type NostrEvent, signEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { copyEvents } from '../../../../lib/nostr/event-copies.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { createRoomInvitation, type RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink, parseRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createEndingProgram } from '../../../../testing/ending-program.ts';
import type { FakeClock } from '../../../../testing/fake-clock.ts';
import { invitationOwner, keepAdmission, keptAdmission, writeInvitationOwner } from '../../records/kept-admissions.ts';
import { keepRoomName } from '../../records/kept-appearance.ts';
import { readRoomOwnerRecord, saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { markRoomJoined, rememberRoom } from '../../records/saved-rooms.ts';
import { createPersonStore, createSharedStore } from '../../records/stores.ts';
import { createRoomForgetting } from '../forgetting/forget-room.ts';
import { createAccountRooms } from './account-rooms.ts';
import { createRoomBookmarks } from './room-bookmarks.ts';

/** The world of an account with several devices, over weeks. */
type World = { readonly clock: FakeClock; readonly random: () => number; readonly relays: readonly Relay[] };

/** A room as its members know it. */
export type Room = {
  readonly roomId: string;
  readonly secret: Uint8Array;
  /** The key that signs for the invitation, when the account made the room. */
  readonly inviterSk: Uint8Array | null;
  invitation: RoomInvitation;
  name: string;
};

export type Relay = ReturnType<typeof createRelay>;
export type Device = ReturnType<typeof createDevice>;

const LATEST_MS = 5000;
/** How far ahead an event may be dated before relays refuse it. */
const MOST_AHEAD_MS = 900_000;

/** A relay that keeps the newest event of each place, and nothing that is older than `mostAgeMs`. */
export function createRelay(clock: FakeClock, random: () => number, mostAgeMs = Number.POSITIVE_INFINITY) {
  const lines = new Set<(event: NostrEvent) => void>();
  const connection = createListeners('connection of a relay');
  let kept = new Map<string, NostrEvent>();
  let copy = new Map(kept);
  /** All that the account has ever signed. Anybody may have kept it. */
  const signed: NostrEvent[] = [];
  let isAway = false;
  let isCalm = false;
  const isOutdated = ({ created_at }: NostrEvent) => created_at * 1000 < clock.engineMs() - mostAgeMs;
  const held = () => [...kept.values()].filter((event) => !isOutdated(event));
  const relay = {
    get isAway() {
      return isAway;
    },
    onConnection: connection.add,
    leave() {
      isAway = true;
    },
    comeBack() {
      isAway = false;
      connection.tell();
      for (const line of lines) for (const event of held()) line(event);
    },
    /** Makes the relay do its work from now on. */
    calm() {
      isCalm = true;
      relay.comeBack();
    },
    lose: () => kept.clear(),
    backUp() {
      copy = new Map(kept);
    },
    rollBack() {
      kept = new Map(copy);
    },
    /** A stranger copies some of what the account has ever signed, whatever has become of it since. */
    replay() {
      const events = signed.filter(() => random() < 0.3);
      const now = Math.floor(clock.engineMs() / 1000);
      const copies = copyEvents(events, { account: ACCOUNT, subject: 'rooms' }, newSecretKey(), now);
      for (const each of copies) relay.take(each);
    },
    take(event: NostrEvent): boolean {
      const place = event.pubkey + tagValue(event, 'd');
      const known = kept.get(place);
      if (isAway || isOutdated(event) || event.created_at * 1000 > clock.engineMs() + MOST_AHEAD_MS) return false;
      if (known?.id === event.id) return true;
      if (known && !isNewer(event, known)) return false;
      kept.set(place, event);
      if (event.pubkey === ACCOUNT) signed.push(event);
      for (const line of lines) line(event);
      return true;
    },
    listen(onEvent: (event: NostrEvent) => void) {
      const line = (event: NostrEvent) => {
        const wait = isCalm ? 0 : Math.floor(random() * LATEST_MS);
        if (!isAway) clock.later(() => lines.has(line) && onEvent(event), wait);
      };
      lines.add(line);
      for (const event of held()) line(event);
      return () => void lines.delete(line);
    },
  };
  return relay;
}

function connect({ relays, clock, random }: World, isOn: () => boolean): Transport {
  return {
    async publish(event) {
      if (!isOn() || relays.filter((relay) => relay.take(event)).length === 0) throw new Error('no relay took it');
    },
    subscribe(_filters, onEvent, onStoredEnd) {
      const ends = relays.map((relay) => relay.listen((event) => isOn() && onEvent(event)));
      // a relay does not say that this was all
      clock.later(() => isOn() && onStoredEnd?.(), Math.floor(random() * LATEST_MS));
      return () => {
        for (const end of ends) end();
      };
    },
    close() {},
    get connected() {
      return relays.some(({ isAway }) => !isAway);
    },
    onConnection(listener) {
      const ends = relays.map((relay) => relay.onConnection(() => isOn() && listener()));
      return () => {
        for (const end of ends) end();
      };
    },
  };
}

const accountSk = new Uint8Array(32).fill(3);
const ACCOUNT = publicKeyOf(accountSk);
const signer = {
  pubkey: ACCOUNT,
  signEvent: async (event: Parameters<typeof signEvent>[0]) => signEvent(event, accountSk),
  nip44: { encrypt: async (_peer: string, text: string) => text, decrypt: async (_peer: string, text: string) => text },
};

export function makeRoom(name: string, isOwn: boolean): Room {
  const secret = generateRoomSecret();
  const { invitation, inviterSk } = createRoomInvitation(true);
  return { roomId: deriveRoom(secret).roomId, secret, inviterSk: isOwn ? inviterSk : null, invitation, name };
}

const linkOf = ({ invitation, name }: Room) =>
  encodeRoomLink('https://quendle.example/j/', { invitation, relays: [], iceUrls: [], name });

/** A device on which all people share one list of rooms, or each persona has its own. The person may use several windows. */
export function createDevice(world: World, hasPersonas: boolean) {
  const storage = createMemoryStore();
  let windows: ReturnType<typeof startProgram>[] = [];

  function startProgram() {
    const { storage: kept, isOn, endsAfter } = createEndingProgram(storage);
    const clock: Clock = { ...world.clock, later: (run, wait) => world.clock.later(() => isOn() && run(), wait) };
    const records = hasPersonas ? createPersonStore(kept, ACCOUNT) : createSharedStore(kept);
    const forgetting = createRoomForgetting({
      storage: kept,
      records,
      archives: { forgetRoom: async () => {} },
      collections: { forget: async () => {} },
      relays: { forgetRoom() {}, meetingRelays: () => [] },
      account: () => ACCOUNT,
      clock,
      close: async () => {},
    });
    forgetting.goOn();
    const { forgetRoomData } = forgetting;
    const rooms = createAccountRooms({ storage: kept, records, pubkey: ACCOUNT, clock, forgetRoomData });
    const bookmarks = createRoomBookmarks({
      records,
      signer,
      rooms,
      clock,
      transport: connect(world, isOn),
      changed() {},
      say() {},
    });
    bookmarks.start();
    return {
      records,
      rooms,
      bookmarks,
      isOn,
      endsAfter,
    };
  }

  const now = () => nowSeconds(world.clock);
  const here = () => {
    const [front] = windows;
    if (!front) throw new Error('The device is off.');
    return front;
  };
  const list = () => here().rooms.list();
  const linkTo = (room: Room) => list().find(({ roomId }) => roomId === room.roomId)?.link ?? null;

  /** The person is in the room, and hears what it is called now. */
  function enter({ roomId, name }: Room, link: string): void {
    const { records, bookmarks } = here();
    const save = () => {
      const saved = loadSavedRoom(records, roomId);
      if (saved) bookmarks.save(saved);
    };
    rememberRoom(records, { roomId, link, openedAt: now() });
    markRoomJoined(records, roomId, now(), ACCOUNT);
    save();
    keepRoomName(records, roomId, { id: 'name', at: now(), sentAt: now(), name });
    save();
  }

  return {
    get isOn() {
      return windows.length > 0 && windows.every(({ isOn }) => isOn());
    },
    on() {
      if (windows.length === 0) windows = [startProgram()];
    },
    /** Brings another window to the front, or opens one. */
    changesWindow() {
      windows = [windows.length > 1 ? windows.pop() : startProgram(), ...windows].filter((each) => each !== undefined);
    },
    off() {
      for (const { bookmarks } of windows) bookmarks.close();
      windows = [];
    },
    /** Ends the program in the middle of something, after so many writes. */
    endsAfter: (writes: number) => here().endsAfter(writes),
    retry: () => here().bookmarks.retry(),
    has: (room: Room) => linkTo(room) !== null,
    linkTo,
    makes(room: Room) {
      const { records } = here();
      if (room.inviterSk) {
        writeInvitationOwner(records, room.invitation, { roomSecret: room.secret, inviterSk: room.inviterSk }, now());
      } else {
        keepAdmission(records, room.invitation, { roomSecret: room.secret }, now());
      }
      enter(room, linkOf(room));
    },
    opens(room: Room) {
      const link = linkTo(room);
      if (link !== null) enter(room, link);
    },
    /** The person joins the room by the link that it has now. */
    joins(room: Room) {
      const { records } = here();
      keepAdmission(records, room.invitation, { roomSecret: room.secret }, now());
      enter(room, linkOf(room));
    },
    forgets: ({ roomId }: Room) => here().bookmarks.remove(roomId),
    owner: ({ roomId }: Room) => readRoomOwnerRecord(here().records, roomId, ACCOUNT),
    /** Notes that a member was removed, as a home node does. */
    notesRemoval({ roomId }: Room, person: string) {
      const owner = readRoomOwnerRecord(here().records, roomId, ACCOUNT);
      if (owner) saveRoomOwnerRecord(here().records, roomId, ACCOUNT, { ...owner, removed: [person] });
    },
    /**
     * Whether this device still has more of the room than that it was forgotten, and what deletes the person's words elsewhere.
     */
    holds: ({ roomId, secret }: Room) =>
      storage
        .keys()
        .filter((key) => !key.includes('deletion-material'))
        .some((key) => storage.get(key)?.includes(toHex(secret)) || (key.includes(roomId) && !/bookmarks/.test(key))),
    /** The account's rooms here, the way into them, and its rights. */
    standing() {
      const { records } = here();
      return list()
        .map(({ roomId, link, name }) => {
          const { invitation } = parseRoomLink(link);
          const admission =
            invitation && (invitationOwner(records, invitation) ?? keptAdmission(records, invitation, now()));
          const owner = readRoomOwnerRecord(records, roomId, ACCOUNT);
          const removed = owner?.removed.toSorted();
          return { roomId, link, name, secret: admission && toHex(admission.roomSecret), key: owner?.key, removed };
        })
        .sort((a, b) => (a.roomId < b.roomId ? -1 : 1));
    },
  };
}
