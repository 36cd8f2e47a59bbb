import type { RoomBoardDrafts } from '../../../../lib/board/room-frame.ts';
import { BOARD_CHANNEL } from '../../../../lib/chat/board-chunks.ts';
import { openRoomDraft } from '../../conversation/composer/room-draft.ts';
import type { OpenRoom } from '../../open/open-room.ts';

type BoardRoom = {
  readonly session: Pick<OpenRoom['session'], 'roomId' | 'participant' | 'device'>;
  readonly person: Pick<OpenRoom['person'], 'records'>;
  readonly page: Pick<OpenRoom['page'], 'clock'>;
};

/** What the person is writing on the room's board waits there as a message does that is not sent yet. */
export function openBoardDrafts({ session, person: { records }, page: { clock } }: BoardRoom): RoomBoardDrafts {
  const store = openRoomDraft({ records, clock }, session, BOARD_CHANNEL);
  return {
    read: () => store.restore()?.text ?? '',
    keep: (text) => store.save({ text: `${text}`, picked: new Map(), reply: null }),
  };
}
