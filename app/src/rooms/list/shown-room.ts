import { createUnreadList } from '../../conversation/unread.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomAppearance } from '../room-appearance.ts';
import type { SummarySource } from './room-summary.ts';

export type ShownRoomNeeds = {
  readonly appearance: RoomAppearance;
  /** The reader's own. */
  readonly name: string | null;
  changed(): void;
};

/** A room that the person is in, as the list sees it. */
export function summaryOfShownRoom(room: OpenRoom, { appearance, name, changed }: ShownRoomNeeds): SummarySource {
  const { session } = room;
  const { participant, chat } = session;
  const listUnread = createUnreadList({ participant, name }, room.access?.policy ?? undefined);
  for (const end of [chat.onChange(changed), session.onChange(changed)]) room.onClose(end);
  return {
    participant,
    watch: {
      get name() {
        return appearance.name;
      },
      get logo() {
        return appearance.logo;
      },
      chat,
      present: session.participants,
      unread: (read) => listUnread(chat.messages(), session.participants(), read),
    },
  };
}
