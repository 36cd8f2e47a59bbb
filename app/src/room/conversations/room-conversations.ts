import type { Composer } from '../../conversation/composer/composer.ts';
import { openRoomDraft } from '../../conversation/composer/room-draft.ts';
import type { Conversation } from '../../conversation/conversation.ts';
import { createDeliveryChecks } from '../../conversation/delivery/delivery-checks.ts';
import { createDeliveryReceipts } from '../../conversation/delivery/delivery-receipts.ts';
import { followDelivery } from '../../conversation/delivery/follow-delivery.ts';
import { createRoomNotes } from '../../conversation/notes/room-notes.ts';
import { type OpenConversation, openConversation } from '../../conversation/open-conversation.ts';
import { createOutbox } from '../../conversation/outbox/outbox.ts';
import { createSavedMessages } from '../../conversation/outbox/saved-messages.ts';
import { restoreOutbox } from '../../conversation/send/restore-outbox.ts';
import { readSendDelay } from '../../conversation/send/send-delay.ts';
import type { RoomFiles } from '../../files/page-files.ts';
import type { OpenRoom } from '../../open/open-room.ts';

/** What people write to each other in a room. It goes on while the room is off the screen, and ends with it. */
export type RoomConversations = {
  /** The room's own. */
  readonly main: OpenConversation;
  /** One beside it. The same name gives the same. */
  beside(channel: string): OpenConversation;
};

export type RoomConversationsNeeds = {
  readonly files: RoomFiles;
  /** Holds what is being written. */
  readonly composer: Pick<Composer, 'draft'>;
};

/** The name of the room's own conversation. */
export const MAIN_CONVERSATION = 'Chat';

const STORAGE_HOLD =
  'Your message is held because this browser could not save its state. Check local storage, then retry.';
const ARRIVED_UNSAVED = 'The message arrived, but this browser could not save its outbox state.';

export function roomConversations(room: OpenRoom, { files, composer }: RoomConversationsNeeds): RoomConversations {
  const { session, transport, access, person, page, say } = room;
  const { roomId, participant } = session;
  const { records } = person;
  const { clock, random, store, window } = page;
  const opened = new Map<string, OpenConversation>();

  const checks = createDeliveryChecks({ clock, relays: transport, publish: session.publish });
  const receipts = createDeliveryReceipts({ ...{ store: records, clock, roomId, participant } });
  const notes = createRoomNotes({ session, transport, clock, startedHere: access?.startedHere ?? false });
  const outbox = createOutbox({
    clock,
    saved: createSavedMessages(records, page.lock, roomId),
    connected: () => transport.connected,
    onAcknowledged: ({ id, event }) => checks.note(id, event),
    onStorageHold: () => say({ kind: 'problem', text: STORAGE_HOLD }),
  });
  for (const each of [checks, receipts, notes]) room.onClose(each.close);
  // at the very moment: the same room may be opened again while this one still closes
  room.signal.addEventListener('abort', outbox.close, { once: true });
  room.onClose(transport.onConnection(outbox.wake));
  window.addEventListener('online', outbox.wake, { signal: room.signal });

  function open(name: string): OpenConversation {
    const known = opened.get(name);
    if (known) return known;
    const conversation = conversationOf(room, name);
    const draft = composer.draft(conversation.key);
    const made = openConversation({
      ...{ conversation, outbox, notes, draft, say },
      delivery: followDelivery({
        ...{ conversation, roomId, checks, receipts, records, clock, random, settings: store },
        policy: access?.policy ?? null,
        isUnsent: (messageId) => outbox.messages(name).some(({ id }) => id === messageId),
      }),
      draftStore: openRoomDraft({ records, clock }, session, name === MAIN_CONVERSATION ? undefined : name),
      files: files.attach(draft),
      receive: files.receive,
      confirm: (question) => page.dialogs.confirmInRoom(room, question),
      sendDelay: () => readSendDelay(store),
    });
    opened.set(name, made);
    room.onClose(conversation.log.onChange(() => void settleArrived(conversation)));
    return made;
  }

  /** What stands in the conversation has left for good. */
  async function settleArrived({ log, me, name }: Conversation): Promise<void> {
    const unsent = new Set(outbox.messages(name).map(({ id }) => id));
    if (unsent.size === 0) return;
    const arrived = log.messages().filter(({ id, participant }) => unsent.has(id) && participant === me);
    if (arrived.length === 0) return;
    try {
      await outbox.arrived(arrived.map(({ id }) => id));
    } catch (error) {
      console.warn('The outbox could not be saved:', error);
      say({ kind: 'problem', text: ARRIVED_UNSAVED });
    }
  }

  const main = open(MAIN_CONVERSATION);
  void restoreOutbox({ outbox, conversation: open, say }).then(() =>
    Promise.all(Array.from(opened.values(), ({ conversation }) => settleArrived(conversation))),
  );
  return { main, beside: open };
}

function conversationOf(room: OpenRoom, name: string): Conversation {
  const { session, transport } = room;
  const isMain = name === MAIN_CONVERSATION;
  return {
    key: isMain ? session.roomId : `${session.roomId} ${name}`,
    name,
    get title() {
      return isMain ? room.title : name;
    },
    log: isMain ? session.chat : session.channel(name),
    me: session.participant,
    people: session.participants,
    onPeople: session.onChange,
    connection: transport,
    ensureAccess: session.ensureCredential,
    publish: session.publish,
    life: room,
  };
}
