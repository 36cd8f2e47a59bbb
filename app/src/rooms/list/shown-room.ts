import { watchRoomLogo } from '../../../../lib/chat/room-logo.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { keepRoomLogo, keptRoomLogo } from '../../records/kept-appearance.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { SummarySource } from './room-summary.ts';
import { createUnreadCount } from './unread.ts';

export type ShownRoomNeeds = {
  /** Of whoever is in the room. */
  readonly store: PersonStore;
  readonly clock: Clock;
  readonly random: () => number;
  readonly name: string | null;
  changed(): void;
};

/** A room that the person is in, as the list sees it. */
export function summaryOfShownRoom(
  room: OpenRoom,
  { store, clock, random, name, changed }: ShownRoomNeeds,
): SummarySource {
  const { session } = room;
  const { roomId, participant, chat } = session;
  const countUnread = createUnreadCount({ participant, name }, room.access?.policy ?? undefined);
  const logo = watchRoomLogo(session, {
    ...{ clock, random, kept: keptRoomLogo(store, roomId) },
    onChange(change) {
      keepRoomLogo(store, roomId, change);
      changed();
    },
  });
  for (const end of [logo.close, chat.onChange(changed), session.onChange(changed)]) room.onClose(end);
  return {
    participant,
    watch: {
      // the room's record has it, and is read anew with each change
      name: null,
      get logo() {
        return logo.current()?.image;
      },
      chat,
      present: session.participants,
      unread: (read) => countUnread(chat.messages(), session.participants(), read),
    },
  };
}
