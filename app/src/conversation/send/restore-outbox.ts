import type { RoomContext } from '../../open/room-context.ts';
import type { Status } from '../../shell/status-line.ts';
import type { Renew } from '../outbox/pending-message.ts';
import type { PendingMessageStore } from '../outbox/pending-message-store.ts';
import { readOwnMessage } from './own-message.ts';

export type RestoreNeeds = {
  readonly room: RoomContext;
  readonly outbox: PendingMessageStore;
  readonly renew: Renew;
  readonly showStatus: (status: Status) => void;
};

const UNREADABLE = 'This device could not read the messages that you had not sent yet in this room.';

/** Takes up what was written on earlier visits and never sent. Runs once, when the room has been joined. */
export async function restoreOutbox({ room, outbox, renew, showStatus }: RestoreNeeds): Promise<void> {
  if (!room.joined || !room.current()) return;
  const { session } = room.joined;
  outbox.release(session.roomId);
  // At the very moment: the same room may be opened again while this one still closes.
  room.signal.addEventListener('abort', () => outbox.release(session.roomId), { once: true });
  try {
    for (const record of await outbox.restore(session.roomId)) {
      if (readOwnMessage(room, record)) outbox.resume(record.id, (event) => session.publish(event), renew);
      else await outbox.strand(record.id);
    }
  } catch (error) {
    console.warn('Unsent messages could not be restored:', error);
    if (room.current()) showStatus({ kind: 'problem', text: UNREADABLE });
  }
}
