import { type Clock, pause } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import type { Filter, NostrEvent } from '../../../../lib/nostr/event.ts';
import { EventRejectedError } from '../../../../lib/nostr/relay-publisher.ts';
import { generateDeviceKeys, localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { createRoomSession } from '../../../../lib/session/room-session.ts';
import { authoritySk, openSession, roomId, secret, type World } from '../../../../lib/session/session-fixture.ts';
import type { BlockList, KeptEpoch } from '../../../../lib/session/session-options.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { createBadLine } from '../../../../testing/bad-line.ts';
import { createMemoryArchive } from '../../../../testing/memory-archive.ts';
import type { Person } from '../../account/person.ts';
import { createComposerDrafts } from '../../conversation/composer/composer-drafts.ts';
import { createStorage, waitingFiles } from '../../conversation/outbox/outbox-fixture.ts';
import { outboxRows } from '../../conversation/outbox/outbox-model.ts';
import type { MessageDraft } from '../../conversation/send/message-draft.ts';
import type { RoomStorage } from '../../files/group-storage/room-storage.ts';
import { createUploadHolds } from '../../files/group-storage/upload-holds.ts';
import type { RoomFiles } from '../../files/page-files.ts';
import { openRoom } from '../../open/open-room.ts';
import type { Page } from '../../open/page.ts';
import { createRoomContext, type RoomAccess } from '../../open/room-context.ts';
import { createRoomStage } from '../../open/room-stage.ts';
import { createParticipantPhotos } from '../../pictures/participant-photos.ts';
import { writeSavedRoom } from '../../records/saved-room.ts';
import { createDeviceStore, createSharedStore } from '../../records/stores.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import type { Status } from '../../shell/status-line.ts';
import { createRoomPhotos } from '../people/room-photos.ts';
import { roomConversations } from './room-conversations.ts';

/** What the line between a window and the relay does with an event. */
export type Fate = 'arrives' | 'refused' | 'lost' | 'answer lost' | 'not kept' | 'passed on, not kept';

const attach = () => ({ finish: async () => true, addText: () => false, pause() {} });

/** What nobody is there to hear of. */
const never = new Promise<never>(() => {});
const WAY_MS = 20;

/**
 * Ann's device, on which she has the room open in as many windows as she likes. It stays when they are gone. Another person who uses it
 * has the same `device`.
 */
export function createAnnsDevice(world: World, device = createStorage(), blocked?: BlockList) {
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const { secretKey: deviceSk } = generateDeviceKeys();
  const archive = createMemoryArchive();
  /** Full for the archive alone. */
  const disk = { isFull: false };
  const sealKeys: Uint8Array[] = [];
  let resume: NostrEvent | undefined;
  let epoch: KeptEpoch | undefined;
  const saved = createSharedStore(device.storage);
  const now = world.clock.nowMs() / 1000;
  writeSavedRoom(saved, {
    roomId,
    link: 'room',
    openedAt: now,
    readAt: 0,
    readIds: [],
    keep: true,
    joinedAs: identity.pubkey,
  });

  return {
    ...device,
    disk,
    /** A window of the program, with the room on screen. */
    async openWindow(fate: (event: NostrEvent) => Fate = () => 'arrives', storage: RoomStorage | null = null) {
      let isAlive = true;
      /** What a killed window still does reaches nobody. */
      const whileAlive = (work: () => void) => void (isAlive && work());
      const clock: Clock = {
        nowMs: world.clock.nowMs,
        steadyMs: world.clock.steadyMs,
        later: (run, milliseconds) => world.clock.later(() => whileAlive(run), milliseconds),
      };
      const store: KeyValueStore = {
        ...device.storage,
        set: (key, text) => whileAlive(() => device.storage.set(key, text)),
        remove: (key) => whileAlive(() => device.storage.remove(key)),
      };
      const lock: Lock = async (name, work) => {
        // between two steps there is time to be killed
        await pause(clock, 1);
        return device.lock(name, work);
      };
      const line = createLine(world, fate, () => isAlive);
      const said: Status[] = [];
      const holds = createUploadHolds();
      const drafts = createComposerDrafts();
      const records = createSharedStore(store);
      const stage = createRoomStage();
      const page = {
        clock,
        stage,
        lock,
        random: () => 0,
        store: createDeviceStore(store),
        window: new EventTarget(),
        dialogs: { confirmInRoom: async () => true },
        archives: { flushed: async () => !disk.isFull },
        showStatus: (status: Status) => void said.push(status),
      } as unknown as Page;
      const person = { ...createLife(), records } as unknown as Person;

      async function enter() {
        const session = createRoomSession({
          room: { secret, authority: localIdentity(authoritySk).pubkey, epoch },
          device: { deviceSk, transport: line.transport, clock, random: () => 0, archive },
          person: {
            name: 'Ann',
            identity,
            blocked,
            resume,
            sealKeys: sealKeys.slice(),
            async retainCredential(credential: NostrEvent, sealSk: Uint8Array) {
              resume = credential;
              sealKeys.push(sealSk.slice());
            },
          },
          on: {
            epoch(kept) {
              // the slower window comes last: the next one may lack the newest key, as where that could not be saved
              if (isAlive) epoch = kept;
            },
          },
        });
        await session.join();
        const room = createRoomContext('room', 'Saturday workshop');
        room.load({ roomId, policy: null } as RoomAccess);
        stage.show(room);
        room.onClose(session.leave);
        const joined = { session, transport: line.transport };
        room.enter(joined);
        const conversations = roomConversations(openRoom(room, joined, person, page), {
          files: {
            attach,
            heard() {},
            waiting: waitingFiles(roomId, records, { holds, storage }),
          } as unknown as RoomFiles,
          composer: { draft: (key) => draftOf(drafts, key) },
          photos: createRoomPhotos(session, createParticipantPhotos(records)),
          news: () => ({ hasRead: true, first: () => null }),
          showPerson: () => {},
          addressOf: () => null,
          standing: () => ({}),
          sent() {},
        });
        const { main } = conversations;
        drafts.keepIn(main.conversation.key, main.draftStore);
        return { ...main, draft: draftOf(drafts, main.conversation.key), room, session };
      }

      let here = await enter();
      return {
        line,
        said,
        drafts,
        holds,
        get room() {
          return here;
        },
        rows: () => outboxRows(here.outbox.messages(), clock.nowMs()),
        async write(text: string) {
          here.draft.write(text);
          await here.submit();
        },
        /** Gives when the room has heard the goodbye. */
        async leave() {
          stage.show(null);
          await stage.settled();
        },
        async comeBack() {
          here = await enter();
        },
        kill() {
          isAlive = false;
          line.transport.close();
        },
      };
    },
  };
}

/** Somebody who reads what comes, and keeps the room. */
export async function createReader(world: World) {
  const ben = openSession(world, 'Ben', { room: { authoritySk } });
  await ben.join();
  const read = new Map<string, string>();
  ben.chat.onChange((messages) => {
    for (const { id, text } of messages) read.set(id, text);
  });
  return { session: ben, read };
}

/** A connection to one relay, which remembers what the relay has said of each message. */
function createLine({ clock, relay }: World, fate: (event: NostrEvent) => Fate, isAlive: () => boolean) {
  const line = createBadLine(relay.connect(), clock, () => 0.5);
  const acked = new Set<string>();
  const has = (id: string) => relay.events.some((event) => event.id === id);
  /** No message comes back on a deaf line, nor an answer about one. */
  const ear = { isDeaf: false };

  async function publish(event: NostrEvent): Promise<void> {
    const what = event.kind === KINDS.CHAT ? fate(event) : 'arrives';
    if (what === 'refused') throw new EventRejectedError('every relay rejected the event (busy)');
    if (what === 'lost') throw new Error('no relay could be reached in time');
    if (what !== 'not kept') await line.publish(event);
    if (what === 'passed on, not kept') relay.lose(event.id);
    await pause(clock, WAY_MS);
    if (!isAlive()) return never;
    if (what === 'answer lost') throw new Error('no relay could be reached in time');
    acked.add(event.id);
  }

  const transport = {
    get connected() {
      return line.connected !== false;
    },
    publish,
    subscribe: (filters: readonly Filter[], onEvent: (event: NostrEvent) => void, onStoredEnd?: () => void) =>
      line.subscribe(filters, (event) => (ear.isDeaf && event.kind === KINDS.CHAT) || onEvent(event), onStoredEnd),
    onConnection: line.onConnection,
    onWritable: () => () => {},
    close: line.close,
    describe: () => [{ url: 'wss://memory.example/', read: true, write: true }],
    publishEvidence: (id: string) => (acked.has(id) ? { pending: 0, relays: [{ acked: true, found: has(id) }] } : null),
    askBack() {},
    query: async (_: string, [{ ids = [] } = {}]: readonly Filter[]) =>
      line.connected && !ear.isDeaf ? { events: ids.filter(has), complete: true } : { events: [], complete: false },
  };
  return { transport: transport as unknown as PoolView, ear, cut: line.cut, mend: line.mend };
}

function draftOf(drafts: ReturnType<typeof createComposerDrafts>, key: string): MessageDraft {
  return {
    get text() {
      return drafts.of(key).text;
    },
    get subject() {
      return drafts.of(key).subject;
    },
    get files() {
      return drafts.of(key).files;
    },
    get artwork() {
      return drafts.of(key).artwork;
    },
    get picked() {
      return drafts.of(key).picked;
    },
    write: (text) => drafts.change(key, { text }),
    keepFiles: (files) => drafts.change(key, { files }),
    keepArtwork: (artwork) => drafts.change(key, { artwork }),
    turnTo: (subject) => drafts.turnTo(key, subject),
  };
}
