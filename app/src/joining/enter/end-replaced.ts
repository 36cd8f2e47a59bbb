import type { Page } from '../../open/page.ts';
import { KEY_REPLACED } from '../../records/approved-rooms.ts';
import { isAccessReplaced, onRotatedRoom } from '../../records/rotated-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';

type Needs = Pick<Page, 'stage' | 'showStatus'> & {
  readonly window: Pick<Window, 'addEventListener'>;
  readonly store: PersonStore;
  readonly signal: AbortSignal;
};

/** Others may hold the key that was replaced, so a window that still has the room open under it closes the room. */
export function endReplacedRooms({ window, store, signal, stage, showStatus }: Needs): void {
  onRotatedRoom(window, signal, (roomId) => {
    for (const room of [stage.shown, stage.docked]) {
      if (room?.access?.roomId !== roomId) continue;
      if (!isAccessReplaced(store, roomId, room.access.approved?.participant)) continue;
      stage.close(room);
      showStatus({ kind: 'problem', text: KEY_REPLACED });
    }
  });
}
