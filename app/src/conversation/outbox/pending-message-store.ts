import type { Lock } from '../../../../lib/flow/lock.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { PendingMessage, PendingRecord, Renew } from './pending-message.ts';
import { createRoomOutbox, type RoomOutbox, type RoomOutboxNeeds } from './room-outbox.ts';
import { createSavedMessages } from './saved-messages.ts';

export type OutboxNeeds = Pick<RoomOutboxNeeds, 'clock' | 'onChange' | 'onAcknowledged' | 'onStorageHold'> & {
  /** The account's store. Asked for when a room's first message comes, and kept until the room is released. */
  readonly store: () => PersonStore;
  readonly lock: Lock;
  /** Whether a relay of the room on screen is connected. */
  readonly connected: () => boolean;
  /** The room on screen: only its messages are sent. */
  readonly activeRoom: () => string | null;
};

/** Every message of this device leaves through here: it is held, kept, sent and sent again until a relay has it. */
export interface PendingMessageStore {
  /** How many no relay has yet. */
  readonly pending: number;
  /** Those of a room, in the order in which they came. */
  messages(roomId: string): readonly PendingRecord[];

  /** Resolves when the message is saved; then sends it, after the hold. Rejects when it is not in the outbox. */
  add(message: PendingMessage, holdMs?: number): Promise<void>;
  /** Takes a message back that is not on its way. Null when it is too late; rejects when that cannot be saved. */
  take(id: string): Promise<PendingRecord | null>;
  /** Gives a message up, also one that may be out already. False while it is being sent. */
  discard(id: string): Promise<boolean>;
  /** The person asks for it. */
  retry(id: string): Promise<void>;
  /** The conversation shows these messages of this person. Rejects when that cannot be saved. */
  arrived(ids: Iterable<string>): Promise<void>;

  /** Forgets a room that closes. What is saved stays saved. */
  release(roomId: string): void;
  /** Brings back what was saved. None of it is sent before `resume`. */
  restore(roomId: string): Promise<readonly PendingRecord[]>;
  resume(id: string, publish: PendingMessage['publish'], renew?: Renew): void;
  /** A restored message that cannot be sent from its conversation any more. */
  strand(id: string): Promise<void>;

  /** A connection came, or another room is on screen. */
  wake(): void;
  /** The room's storage may take files now. */
  wakeStorage(): void;
  /** The page is being left: nothing more is sent. */
  close(): void;
}

export function createPendingMessageStore(needs: OutboxNeeds): PendingMessageStore {
  const rooms = new Map<string, RoomOutbox>();
  const all = () => [...rooms.values()];
  const withMessage = (id: string) => all().find((room) => room.has(id));

  function roomOf(roomId: string): RoomOutbox {
    const room =
      rooms.get(roomId) ??
      createRoomOutbox({
        ...needs,
        roomId,
        saved: createSavedMessages(needs.store(), needs.lock, roomId),
        canSend: () => needs.activeRoom() === roomId && needs.connected(),
      });
    rooms.set(roomId, room);
    return room;
  }

  return {
    get pending() {
      return all().reduce((count, room) => count + room.pending, 0);
    },
    messages: (roomId) => rooms.get(roomId)?.messages() ?? [],

    async add(message, holdMs = 0) {
      if (withMessage(message.id)) throw new Error('pending message already exists');
      await roomOf(message.roomId).add(message, holdMs);
    },
    take: async (id) => (await withMessage(id)?.remove(id, ['holding', 'waiting', 'refused', 'moved'])) ?? null,
    discard: async (id) =>
      Boolean(await withMessage(id)?.remove(id, ['holding', 'waiting', 'refused', 'moved', 'unknown'])),
    retry: async (id) => withMessage(id)?.retry(id),
    async arrived(ids) {
      const shown = [...ids];
      await Promise.all(all().map((room) => room.arrived(shown)));
    },

    release(roomId) {
      rooms.get(roomId)?.release();
      if (rooms.delete(roomId)) needs.onChange();
    },
    restore: async (roomId) => roomOf(roomId).restore(),
    resume: (id, publish, renew) => withMessage(id)?.resume(id, { publish, renew }),
    strand: async (id) => withMessage(id)?.strand(id),

    wake: () => all().forEach((room) => void room.wake()),
    wakeStorage: () => all().forEach((room) => void room.wakeStorage()),
    close: () => all().forEach((room) => void room.release()),
  };
}
