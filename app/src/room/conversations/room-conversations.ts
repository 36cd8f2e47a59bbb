import { type ChatInvite, messageKey } from '../../../../lib/chat/message.ts';
import { indexMessages } from '../../../../lib/chat/message-index.ts';
import { zapFor } from '../../agents/zap-sheet.tsx';
import type { Composer } from '../../conversation/composer/composer.ts';
import { openRoomDraft } from '../../conversation/composer/room-draft.ts';
import type { Conversation } from '../../conversation/conversation.ts';
import { createDeliveryChecks } from '../../conversation/delivery/delivery-checks.ts';
import { createDeliveryReceipts } from '../../conversation/delivery/delivery-receipts.ts';
import { followDelivery } from '../../conversation/delivery/follow-delivery.ts';
import { isKeptByRelays } from '../../conversation/delivery/kept-by-relays.ts';
import type { KeptPlace } from '../../conversation/log/kept-place.ts';
import type { Writer } from '../../conversation/log/message-row.tsx';
import type { News } from '../../conversation/news.ts';
import { createRoomNotes, type RoomNotes } from '../../conversation/notes/room-notes.ts';
import { keysOf } from '../../conversation/oneself.ts';
import { type OpenConversation, openConversation } from '../../conversation/open-conversation.ts';
import { followOtherWindows } from '../../conversation/outbox/follow-other-windows.ts';
import { createOutbox, type Outbox } from '../../conversation/outbox/outbox.ts';
import { createSavedMessages, type SavedMessage } from '../../conversation/outbox/saved-messages.ts';
import type { GiveTask } from '../../conversation/send/message-actions.ts';
import { restoreOutbox } from '../../conversation/send/restore-outbox.ts';
import { withAccess } from '../../conversation/send/send-access.ts';
import { readSendDelay } from '../../conversation/send/send-delay.ts';
import type { RoomFiles } from '../../files/page-files.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { QUIET_TEXT } from '../../quiet/quiet-words.ts';
import { loadSavedRoom, type ReadingPlace } from '../../records/saved-room.ts';
import { setReadingPlace } from '../../records/saved-rooms.ts';
import type { RoomPhotos } from '../people/room-photos.ts';
import { conversationKey, MAIN_CONVERSATION, wordsOf } from './conversation-list.ts';

/** What people write to each other in a room. It goes on while the room is off the screen, and ends with it. */
export type RoomConversations = {
  /** The room's own. */
  readonly main: OpenConversation;
  /** This one or one beside it. The same name gives the same. */
  named(name: string): OpenConversation;
  /** The names of the conversations that were needed so far. */
  opened(): readonly string[];
  /** Says something between the messages of the room's own. */
  readonly note: RoomNotes['add'];
  /** Leads one of its people elsewhere. Resolves once a relay has it, or the outbox. */
  invite(text: string, invite: ChatInvite): Promise<void>;
};

export type RoomConversationsNeeds = {
  readonly files: RoomFiles;
  /** Holds what is being written. */
  readonly composer: Pick<Composer, 'draft'>;
  readonly photos: RoomPhotos;
  showPerson(person: Writer): void;
  addressOf(participant: string): string | null;
  readonly giveTask?: GiveTask | undefined;
  /** What is new in the conversation of this name. */
  news(name: string): News;
  /** What a writer finds in a conversation. Those beside the room's own come and go. */
  standing(name: string): Pick<Conversation, 'intro' | 'closedNote' | 'models'>;
  /** Why messages do not leave for a while. */
  readonly waitsFor?: (() => string | null) | undefined;
  /** The person has written this in the conversation of this name. */
  sent(name: string, text: string): void;
};

const KEY_HOLD = 'Waiting for the room’s new key. A member who has it must be here.';
const STORAGE_HOLD =
  'Your message is held because this browser could not save its state. Check local storage, then retry.';
const ARRIVED_UNSAVED = 'The message arrived, but this browser could not save its outbox state.';

export function roomConversations(
  room: OpenRoom,
  { files, composer, photos, news, standing, waitsFor, sent, showPerson, addressOf, giveTask }: RoomConversationsNeeds,
): RoomConversations {
  const { session, transport, access, person, page, say } = room;
  const { roomId, participant } = session;
  const { records } = person;
  const { clock, random, store, window } = page;
  const { waiting } = files;
  const opened = new Map<string, OpenConversation>();

  const checks = createDeliveryChecks({ clock, relays: transport, publish: session.publish });
  const receipts = createDeliveryReceipts({ store: records, clock, roomId, participant, keepsRoom: session.keepsRoom });
  const saved = loadSavedRoom(records, roomId);
  // a person who returns to a room of their own does not know who was there meanwhile
  const startedHere = access?.startedHere === true && saved?.openedAt === saved?.startsAt;
  const notes = createRoomNotes({
    session,
    transport,
    clock,
    startedHere,
    onArrival: (text) => say({ kind: 'done', text, isByTheWay: true }),
  });
  // what relays have leaves it once it is in the archive: the program may end before that
  const outbox = createOutbox({
    clock,
    saved: createSavedMessages(records, page.lock, roomId, isOthers),
    connected: () => transport.connected,
    route: () => transport.ownRelay ?? null,
    waitsFor: () => (session.isBehind ? KEY_HOLD : (waitsFor?.() ?? null)),
    onAcknowledged: ({ id, event }) =>
      new Promise<void>((resolve) => {
        checks.note(id, event, async (isKept) => {
          if (!isKept) outbox.lost(id);
          else if (await page.archives.flushed()) resolve();
        });
      }),
    onStorageHold: () => say({ kind: 'problem', text: STORAGE_HOLD }),
  });
  for (const each of [checks, receipts, notes]) room.onClose(each.close);
  // at the very moment: the same room may be opened again while this one still closes
  const left = new Promise<void>((resolve) => {
    room.signal.addEventListener('abort', () => resolve(outbox.leave()), { once: true });
  });
  // the room hears what is still on its way before it hears the goodbye
  room.onClose(() => left);
  for (const end of [transport.onConnection(outbox.wake), transport.onWritable(outbox.wake)]) room.onClose(end);
  room.onClose(session.onBehind(outbox.wake));
  room.onClose(waiting.onChange(outbox.wakeStorage));
  window.addEventListener('online', outbox.wake, { signal: room.signal });

  const mainPlace = {
    read: () => loadSavedRoom(records, roomId)?.readingPlace ?? null,
    keep: (now: ReadingPlace | null) => setReadingPlace(records, roomId, participant, now ?? undefined),
  };

  function open(name: string): OpenConversation {
    const known = opened.get(name);
    if (known) return known;
    const isMain = name === MAIN_CONVERSATION;
    const conversation = conversationOf(room, name, { photos, standing, addressOf });
    const draft = composer.draft(conversation.key);
    const made = openConversation({
      conversation,
      outbox,
      draft,
      say,
      notes: isMain ? notes : NO_NOTES,
      news: () => news(name),
      place: isMain ? mainPlace : placeInMemory(),
      delivery: followDelivery({
        conversation,
        roomId,
        checks,
        receipts,
        records,
        clock,
        random,
        settings: store,
        policy: access?.policy ?? null,
        isUnsent: outbox.isUnsent,
      }),
      draftStore: openRoomDraft({ records, clock }, session, isMain ? undefined : name),
      files: files.attach(draft),
      waiting,
      receive: files.receive,
      showPerson,
      giveTask,
      zapFor: (writer) => zapFor(room, writer),
      confirm: (question) => page.dialogs.confirmInRoom(room, question),
      sendDelay: () => readSendDelay(store),
      sent: (text) => sent(name, text),
    });
    opened.set(name, made);
    room.onClose(conversation.log.onChange(() => void settleArrived(conversation)));
    room.onClose(conversation.log.onChange(files.heard));
    return made;
  }

  /** Accounts that share their rooms on this device have one record of unsent messages. Each sends its own. */
  function isOthers({ channel, event, writer: kept }: SavedMessage): boolean {
    const { log, me, guest } = open(channel).conversation;
    // it cannot be read by a person who has blocked its writer, nor once the room has left its key for long
    const writer = kept ?? log.read(event)?.participant ?? me;
    return writer !== me && writer !== guest;
  }

  /** What stands in the conversation is no unsent message any more. */
  async function settleArrived({ log, me, guest, name }: Conversation): Promise<void> {
    const unsent = outbox.messages(name);
    if (unsent.length === 0) return;
    const { byKey } = indexMessages(log.messages());
    // a guest who has just signed in may have left one on its way
    const writers = keysOf({ participant: me, guest });
    const here = unsent.flatMap(({ id: messageId }) =>
      writers.flatMap((participant) => byKey.get(messageKey({ participant, messageId })) ?? []),
    );
    outbox.shown(here.map(({ id }) => id));
    const arrived = here.filter(({ lane }) => lane).map(({ id }) => id);
    if (arrived.length === 0) return;
    try {
      if (await page.archives.flushed()) await outbox.arrived(arrived);
    } catch (error) {
      console.warn('The outbox could not be saved:', error);
      say({ kind: 'problem', text: ARRIVED_UNSAVED });
    }
  }

  const main = open(MAIN_CONVERSATION);
  const takeUp = (unsent: ReturnType<Outbox['restore']>) =>
    restoreOutbox(unsent, { outbox, conversation: open, waiting, say }).then(() =>
      Promise.all(Array.from(opened.values(), ({ conversation }) => settleArrived(conversation))),
    );
  void takeUp(outbox.restore()).then(() => {
    if (room.signal.aborted) return;
    followOtherWindows({
      clock,
      roomId,
      channel: new BroadcastChannel('quendle.outbox'),
      signal: room.signal,
      takeOver: (hasOneLeft) => void takeUp(outbox.takeOver(hasOneLeft)),
    });
  });
  return {
    main,
    named: open,
    opened: () => [...opened.keys()],
    note: notes.add,
    async invite(text, invite) {
      const { conversation, queueMessage } = main;
      const prepare = () => conversation.log.prepare(text, { invite });
      const prepared = await withAccess(conversation, prepare, () => {});
      // there the message waits for minutes, and the caller does not wait with it
      if (access?.policy?.quiet) return queueMessage(prepared);
      // a member who invites another one leaves the room at once, and the outbox would send it on the next visit
      await prepared.publish().catch(() => queueMessage(prepared));
    },
  };
}

/** Who came and who left stands in the room's own. */
const NO_NOTES = { all: () => [], onChange: () => () => {} };

/** Keeps the place of reading for as long as the room is open. */
function placeInMemory(): KeptPlace {
  let place: ReadingPlace | null = null;
  return {
    read: () => place,
    keep(now) {
      place = now;
    },
  };
}

function conversationOf(
  room: OpenRoom,
  name: string,
  { photos, standing, addressOf }: Pick<RoomConversationsNeeds, 'photos' | 'standing' | 'addressOf'>,
): Conversation {
  const { session, transport } = room;
  const isMain = name === MAIN_CONVERSATION;
  const log = isMain ? session.chat : session.channel(name);
  return {
    key: conversationKey(session.roomId, name),
    name,
    get title() {
      return isMain ? room.title : wordsOf(name).label;
    },
    get intro() {
      return standing(name).intro;
    },
    get closedNote() {
      return standing(name).closedNote ?? null;
    },
    get models() {
      return standing(name).models;
    },
    log,
    me: session.participant,
    guest: room.guest,
    people: session.participants,
    known: session.known,
    seenPeople: session.seenPeople,
    photoOf: photos.of,
    addressOf,
    onPeople: photos.onChange,
    connection: transport,
    ensureKey: session.ensureKey,
    ensureAccess: session.ensureCredential,
    publish: session.publish,
    async isKept(event) {
      const isSaidAgain = log.isSaidAgain(event);
      if (isSaidAgain !== false) return isSaidAgain;
      // no member reads what was sent under a key that the room had left
      return log.read(event) !== null && isKeptByRelays(transport, event);
    },
    life: room,
    limit: room.access?.policy?.quiet ? QUIET_TEXT : undefined,
  };
}
