import { messageSendOptions } from '../../../../lib/chat/compose-message.ts';
import type { RoomContext } from '../../open/room-context.ts';
import type { Status } from '../../shell/status-line.ts';
import type { Renew } from '../outbox/pending-message.ts';
import { readOwnMessage } from './own-message.ts';
import { withRoomAccess } from './room-access.ts';
import { SIGNER_SLOW, sendFailureMessage } from './send-failure.ts';

export type RenewNeeds = { readonly room: RoomContext; readonly showStatus: (status: Status) => void };

const UNREADABLE = 'This message cannot be sent again from here. Copy it into the conversation to send it.';

/** Makes a message that waited too long anew: the same words, written now. */
export const messageRenewer =
  ({ room, showStatus }: RenewNeeds): Renew =>
  async (record) => {
    const session = room.joined?.session;
    if (!session || !room.current()) return undefined;
    const message = readOwnMessage(room, record);
    const options = message && messageSendOptions(message);
    if (!options) {
      showStatus({ kind: 'problem', text: UNREADABLE });
      return undefined;
    }
    const { chat } = session;
    // no relay had answered, and yet it went through
    if (chat.messages().some(({ id, participant }) => id === record.id && participant === session.participant)) {
      return 'acknowledged';
    }
    try {
      let slow = false;
      const prepared = await withRoomAccess(
        session,
        () => chat.prepare(message.text, options),
        () => {
          slow = true;
          if (room.current()) showStatus({ kind: 'progress', text: SIGNER_SLOW });
        },
      );
      if (!room.current()) return undefined;
      if (slow) showStatus({ kind: 'done', text: '' });
      const { id, text } = prepared.message;
      return { id, text, files: record.files, event: prepared.event, publish: () => prepared.publish() };
    } catch (error) {
      if (room.current()) showStatus({ kind: 'problem', text: sendFailureMessage(error) });
      return undefined;
    }
  };
