import { createUnreadList } from '../../conversation/unread.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomAppearance } from '../room-appearance.ts';
import type { SummarySource } from './room-summary.ts';

export type ShownRoomNeeds = {
  readonly appearance: RoomAppearance;
  /** The reader's own name. */
  readonly name: string | null;
  changed(): void;
};

/** A room that the person is in, as the list sees it. */
export function summaryOfShownRoom(room: OpenRoom, { appearance, name, changed }: ShownRoomNeeds): SummarySource {
  const { session, transport, guest } = room;
  const { participant, chat } = session;
  const listUnread = createUnreadList({ participant, guest, name }, room.access?.policy ?? undefined);
  for (const each of [chat.onChange, session.onChange, transport.onConnection]) room.onClose(each(changed));
  return {
    participant,
    guest,
    watch: {
      get name() {
        return appearance.name;
      },
      get logo() {
        return appearance.logo;
      },
      chat,
      present: session.participants,
      seenPeople: session.seenPeople,
      get connected() {
        return transport.connected;
      },
      unread: (read) => listUnread(chat.messages(), session.participants(), read),
    },
  };
}
