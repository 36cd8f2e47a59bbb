import type { Event } from 'nostr-tools/core';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { every, nowSeconds, pause } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { type Filter, type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { matchesAny } from '../../../../lib/nostr/filter.ts';
import { RelayFailure } from '../../../../lib/nostr/relay-client.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeInvitationRetirement } from '../../../../lib/room/invitations/retirement.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createEndingProgram } from '../../../../testing/ending-program.ts';
import { EventStore } from '../../../../testing/event-store.ts';
import { createFakeClock, type FakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { type Account, createAccountContext } from '../../account/account-context.ts';
import { createAccountNetwork } from '../../account/network/account-network.ts';
import type { Person } from '../../account/person.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import { readUploadRecords, recordUpload } from '../../files/upload-records.ts';
import type { Page } from '../../open/page.ts';
import { createRoomContext, type JoinedRoom, type RoomAccess } from '../../open/room-context.ts';
import { createRoomStage } from '../../open/room-stage.ts';
import { roomDeviceKey } from '../../records/device-records.ts';
import { invitationOwner, keepAdmission, writeInvitationOwner } from '../../records/kept-admissions.ts';
import { keepMessageKeys } from '../../records/message-keys.ts';
import { isRoomAlive, isRoomOver, loadSavedRoom } from '../../records/saved-room.ts';
import { markRoomJoined, rememberRoom } from '../../records/saved-rooms.ts';
import { createDeviceStore, createPersonStore, type PersonStore } from '../../records/stores.ts';
import { RelayChoices } from '../../relays/relay-choices.ts';
import { createRoomEnded } from '../../room/endings/room-ended.ts';
import { createDeletionMaterials } from '../../tidy-up/deletion-material.ts';
import { createRoomForgetting } from '../forgetting/forget-room.ts';
import { followAccount } from '../of-account/follow-account.ts';
import { followSelfDestructs } from './self-destructs.ts';

export const RELAYS = ['wss://one.example/', 'wss://two.example/'] as const;
const HOME = 'wss://home.example/events';
const FILES = 'https://files.example';
const LOOK_MS = 10 * 60_000;

export type World = ReturnType<typeof createWorld>;
export type Relay = ReturnType<typeof createRelay>;
export type Device = ReturnType<typeof createDevice>;
export type Room = ReturnType<typeof makeRoom>;

/** A relay that gives what it keeps in short pages, while it answers. */
function createRelay(url: string, clock: FakeClock, deleted: (request: NostrEvent) => void) {
  const store = new EventStore(() => nowSeconds(clock));
  const lines = new Set<(event: NostrEvent) => void>();
  return {
    url,
    store,
    lines,
    mood: 'well' as 'well' | 'silent' | 'busy',
    has: (filter: Filter) => store.find([filter as Parameters<EventStore['find']>[0][number]]) as readonly NostrEvent[],
    /** Loses some of its events, but never the one that says that a room has ended: members who miss that one cannot know it. */
    loses(random: () => number) {
      for (const [address, { kind }] of store.events) {
        if (kind !== KINDS.INVITATION_RETIREMENT && random() < 0.3) store.events.delete(address);
      }
    },
    add(event: NostrEvent) {
      if (event.kind === 5) deleted(event);
      if (store.add(event as Event) === null) for (const line of lines) line(event);
    },
  };
}

/** Relays, a file server, and everything that was ever deleted there. */
export function createWorld(lookMs = LOOK_MS) {
  const clock = createFakeClock(undefined, settleQuickly);
  const deletions: { readonly by: string; readonly id: string }[] = [];
  const relays = RELAYS.map((url) =>
    createRelay(url, clock, ({ pubkey, tags }) => {
      for (const [name, id = ''] of tags) if (name === 'e') deletions.push({ by: pubkey, id });
    }),
  ) as [Relay, Relay];
  const files = new Set<string>();
  const at = (url: string) => relays.find((relay) => relay.url === url) as Relay;
  return {
    clock,
    relays,
    files,
    deletions,
    lookMs,
    server: { isAway: false },
    connect(isOn: () => boolean) {
      const live = () => (isOn() ? relays.filter(({ mood }) => mood !== 'silent') : []);
      return {
        async query(url: string, filters: readonly Filter[]) {
          if (!isOn() || at(url).mood === 'silent') return { events: [], complete: false };
          const found = filters.flatMap((filter) =>
            at(url).has({ ...filter, limit: Math.min(30, filter.limit ?? 30) }),
          );
          return { events: found, complete: true };
        },
        async publishQuietly(url: string, event: NostrEvent) {
          if (!isOn() || at(url).mood === 'silent') throw new RelayFailure('connect-failed');
          if (at(url).mood === 'busy') throw new RelayFailure('refused', 'rate-limited: slow down');
          at(url).add(event);
        },
        async publish(event: NostrEvent) {
          if (live().length === 0) throw new Error('no relay could be reached');
          for (const relay of live()) relay.add(event);
        },
        subscribe(filters: readonly Filter[], onEvent: (event: NostrEvent) => void, onStoredEnd?: () => void) {
          const line = (event: NostrEvent) =>
            queueMicrotask(() => isOn() && relays.some(({ lines }) => lines.has(line)) && onEvent(event));
          const hear = (event: NostrEvent) => matchesAny(filters, event) && line(event);
          for (const relay of live()) {
            for (const filter of filters) for (const event of relay.has(filter)) line(event);
            relay.lines.add(hear).add(line);
          }
          clock.later(() => onStoredEnd?.(), 10);
          return () => {
            for (const { lines } of relays) for (const each of [hear, line]) lines.delete(each);
          };
        },
        close() {},
      };
    },
  };
}

export type RoomEnds = {
  /** How long the room lasts, in seconds. */
  readonly lifetime: number;
  readonly destruct: boolean;
};

/** Makes a room that lasts, or one with an end. */
export function makeRoom(world: World, ends: RoomEnds | null = null) {
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  const { invitation, inviterSk } = createRoomInvitation(true);
  const now = () => nowSeconds(world.clock);
  const endsAt = ends && now() + ends.lifetime;
  const destruct = ends?.destruct === true;
  let endedAt: number | null = null;
  const link = encodeRoomLink('https://quendle.example/j/', { relays: [...RELAYS], iceUrls: [], invitation });
  return {
    roomId,
    secret,
    invitation,
    inviterSk,
    link,
    endsAt,
    /** Whether all members have to delete the room. */
    get isGone() {
      return endedAt !== null || (destruct && endsAt !== null && endsAt <= now());
    },
    get isOver() {
      return endedAt !== null || (endsAt !== null && endsAt <= now());
    },
    destruct,
    /** The keeper chooses "Self-destruct now…". Members hear of it by the relays that are well. */
    end() {
      const terms = { ended: true, destruct: true, now: now(), endsAt: now() + 30 * 24 * 60 * 60 };
      const notice = encodeInvitationRetirement({ invitation, inviterSk, ...terms });
      const live = world.relays.filter(({ mood }) => mood === 'well');
      for (const relay of live) relay.add(notice);
      if (live.length > 0) endedAt = now();
    },
  };
}

/** What all windows of a device have in common. */
const createDisk = () => ({
  storage: createMemoryStore(),
  /** The rooms of which it has kept messages. */
  archive: new Set<string>(),
  locks: new Set<string>(),
  /** The rooms that go over a relay of the person's own. */
  atHome: new Set<string>(),
});

/** One computer of a person, or another window of it. `personas` are the secret keys of the people who use it. */
export function createDevice(world: World, personas: readonly Uint8Array[], disk = createDisk()) {
  const { clock } = world;
  const { storage, archive, locks, atHome } = disk;
  const now = () => nowSeconds(clock);
  let program: ReturnType<typeof start> | null = null;

  function start(personSk: Uint8Array) {
    const { storage: kept, isOn, endsAfter } = createEndingProgram(storage);
    const pubkey = publicKeyOf(personSk);
    const records = createPersonStore(kept, pubkey);
    const store = createDeviceStore(kept);
    const transport = world.connect(isOn);
    const choices = new RelayChoices(store, RELAYS, () => {});
    const stage = createRoomStage();
    const said: string[] = [];
    const account = createAccountContext({ read: () => ({ pubkey, method: 'nsec' }), write() {}, forget() {} });
    function hold(name: string, work: () => Promise<unknown>): Promise<unknown> {
      locks.add(name);
      return work().finally(() => locks.delete(name));
    }
    const archives = {
      async forgetRoom(roomId: string) {
        if (isOn()) archive.delete(roomId);
      },
      flushed: async () => true,
    } as unknown as RoomArchives;
    /** A pool that reads and writes only on the relays that the person uses for that. */
    function pool(scope: string, hints?: readonly string[]) {
      const ownRelay = atHome.has(scope.replace('room:', '')) ? HOME : null;
      const used = ownRelay ? [{ url: ownRelay, read: true, write: true }] : choices.effective(scope, hints);
      const may = (url: string, what: 'read' | 'write') => {
        if (!used.some((relay) => relay.url === url && relay[what])) throw new Error(`not a relay to ${what}`);
      };
      return {
        ...transport,
        ownRelay,
        describe: () => used,
        async query(...question: Parameters<typeof transport.query>) {
          may(question[0], 'read');
          return transport.query(...question);
        },
        async publishQuietly(...request: Parameters<typeof transport.publishQuietly>) {
          may(request[0], 'write');
          return transport.publishQuietly(...request);
        },
      };
    }
    const page = {
      clock,
      stage,
      store,
      archives,
      storage: kept,
      destructs: createListeners(),
      // a test that plays weeks looks less often
      seconds: { now: 0, listen: (run: () => void) => every(clock, world.lookMs, run) },
      relays: { choices, pool, settled: async () => {} },
      async lock(name: string, work: () => Promise<unknown>) {
        while (locks.has(name)) await pause(clock, 1000);
        return hold(name, work);
      },
      lockIfFree: async (name: string, work: () => Promise<unknown>) => (locks.has(name) ? null : hold(name, work)),
      network: createAccountNetwork({ store, load: fetch }),
      window: {
        fetch: (url: string, init: RequestInit) => askFileServer(world, url, init),
        performance: { now: clock.engineMs },
      },
      showStatus: ({ text }: { readonly text: string }) => void said.push(text),
    } as unknown as Page;
    const person = { ...createLife(), account, records, pubkey } as unknown as Person;
    const forgetting = (own: PersonStore, of: string | null) =>
      createRoomForgetting({
        storage: kept,
        records: own,
        archives,
        collections: { forget: async () => {} },
        clock,
        relays: choices,
        account: () => of,
        close: async () => {},
      });
    const { forgetRoomData, goOn } = forgetting(records, pubkey);
    goOn();
    const openPool = () => transport as unknown as ReturnType<Page['relays']['pool']>;
    const rooms = followAccount(person, { ...page, openPool, changed() {}, forgetRoomData });
    const destructs = followSelfDestructs(person, page, {
      forgetting,
      rooms,
      ownRoutes: {
        holder: (roomId) => (atHome.has(roomId) && isRoomAlive(kept, roomId, now()) ? pubkey : null),
        release: async (roomId) => void atHome.delete(roomId),
      },
      changed() {},
    });
    const signer = {
      pubkey,
      signEvent: async (event: Parameters<typeof signEvent>[0]) => signEvent(event, personSk),
      nip44: { encrypt: async (_to: string, text: string) => text, decrypt: async (_by: string, text: string) => text },
    };
    void account.replace({ pubkey, method: 'nsec', signer } as unknown as Account);
    return {
      records,
      rooms,
      said,
      person,
      isOn,
      pubkey,
      page,
      tidyUpPlan: destructs.tidyUpPlan,
      endsAfter,
      ended: createRoomEnded({ ...page, person }),
    };
  }

  const here = () => {
    if (!program) throw new Error('The device is off.');
    return program;
  };

  return {
    disk,
    storage,
    archive,
    here,
    get isOn() {
      return program?.isOn() === true;
    },
    on(persona = 0) {
      program ??= start(personas[persona] as Uint8Array);
    },
    async off() {
      const before = program;
      program = null;
      before?.endsAfter(0);
      // a window that has ended holds nothing
      locks.clear();
      await before?.person.close();
    },
    knows: ({ roomId }: Room, pubkey: string) => loadSavedRoom(createPersonStore(storage, pubkey), roomId) !== null,
    has: ({ roomId }: Room) =>
      here()
        .rooms.list()
        .some((room) => room.roomId === roomId),
    /** The person joins the room by its link, also when they had forgotten it. */
    joins(room: Room, isKeeper = false) {
      const { records, pubkey, rooms, page } = here();
      const { roomId, secret, invitation, inviterSk, link, endsAt, destruct } = room;
      const admission = { roomSecret: secret, ends: endsAt ?? undefined, destruct: destruct || undefined };
      rememberRoom(records, { roomId, link, openedAt: now(), endsAt, destruct });
      if (isKeeper) writeInvitationOwner(records, invitation, { ...admission, inviterSk }, now());
      else keepAdmission(records, invitation, admission, now());
      markRoomJoined(records, roomId, now(), pubkey);
      archive.add(roomId);
      roomDeviceKey(records, roomId, now());
      const firstKey = { id: roomId, key: deriveRoom(secret).roomKey, leftAt: now() };
      keepMessageKeys(records, roomId, [firstKey], () => true);
      const context = createRoomContext(link, 'Choir');
      context.load({ roomId, secret: secret.slice(), endsAt } as RoomAccess);
      context.enter({ session: { participant: pubkey, chat: null } } as unknown as JoinedRoom);
      page.stage.show(context);
      rooms.entered(context);
    },
    /** The person writes a message and shares a file. Gives the id of the one and the address of the other. */
    says({ roomId }: Room): { readonly id: string; readonly file: string } {
      const { records } = here();
      const deviceSk = roomDeviceKey(records, roomId, now());
      const event = signEvent(
        {
          kind: KINDS.CHAT,
          created_at: now(),
          tags: [['d', roomId]],
          content: `${world.deletions.length} ${world.files.size}`,
        },
        deviceSk,
      );
      for (const relay of world.relays) if (relay.mood !== 'silent') relay.add(event);
      const sha256 = event.id;
      const file = `${FILES}/${sha256}`;
      recordUpload(records, roomId, { url: file, sha256 });
      // a program that ended before it could note the file has not sent it
      const isNoted = readUploadRecords(records, roomId).some(({ url }) => url === file);
      if (!isNoted) throw new Error('The program has ended.');
      world.files.add(file);
      return { id: event.id, file };
    },
    forgets: ({ roomId }: Room) => here().rooms.forget(roomId),
    tidiesUp: ({ roomId }: Room) => here().tidyUpPlan(roomId)?.run(),
    /** The device hears that the room has ended, as its sessions and watches would. */
    hears(room: Room) {
      const { records, ended, page } = here();
      const saved = loadSavedRoom(records, room.roomId);
      const isOpen = page.stage.shown?.access?.roomId === room.roomId;
      if (!isOpen && (!saved || isRoomOver(saved, now()))) return;
      const filter = { kinds: [KINDS.INVITATION_RETIREMENT], authors: [room.invitation.inviter] };
      if (!world.relays.some((relay) => relay.mood === 'well' && relay.has(filter).length > 0)) return;
      ended({ roomId: room.roomId, how: 'byKeeper', at: now(), destruct: true });
    },
    /** Gives the records that still tell of the room, but for those that must outlive it. */
    traces: ({ roomId, secret }: Room) =>
      storage
        .keys()
        .filter((key) => !/bookmarks/.test(key))
        .filter(
          (key) => key.includes(roomId) || [roomId, toHex(secret)].some((each) => storage.get(key)?.includes(each)),
        ),
    keepsInvitation: ({ invitation }: Room) => invitationOwner(here().records, invitation) !== null,
    keepsMaterial: ({ roomId }: Room) =>
      personas.some((sk) => createDeletionMaterials(createPersonStore(storage, publicKeyOf(sk))).of(roomId) !== null),
  };
}

async function askFileServer({ files, server, clock }: World, url: string, { method, headers }: RequestInit) {
  if (server.isAway) throw new TypeError('Failed to fetch');
  if (method === 'DELETE') {
    const text = (headers as Record<string, string>).Authorization?.slice('Nostr '.length) ?? '';
    const { tags } = JSON.parse(atob(text)) as NostrEvent;
    const until = Number(tags.find(([name]) => name === 'expiration')?.[1]);
    if (until > nowSeconds(clock)) files.delete(url);
  }
  return new Response(null, { status: method === 'HEAD' && !files.has(url) ? 404 : 200 });
}
