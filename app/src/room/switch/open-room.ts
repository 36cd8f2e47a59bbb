import { type Attempt, runAttempt } from '../../../../lib/flow/attempt.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { loadSavedRoom } from '../../room-records/saved-room.ts';
import type { JoinHow } from '../join/join-room.ts';
import { createRoomContext, type RoomAccess, type RoomContext } from '../state/room-context.ts';
import type { RoomStage } from '../state/room-stage.ts';

export type OpenNeeds = {
  readonly stage: RoomStage;
  readonly store: KeyValueStore;
  loadLink(attempt: Attempt, link: string): Promise<RoomAccess>;
  join(room: RoomContext, how: JoinHow): Promise<void>;
  /** How the person goes back in as the one they were there, or null when they have to choose. */
  wayBackIn(roomId: string, joinedAs: string): JoinHow | null;
};

/**
 * Opens a link, also one of the room list, in place of what is on screen. A room that is still connecting gives way at once.
 * Whoever was in the room before goes straight in; others choose at the door.
 */
export function createOpenFlow({ stage, store, loadLink, join, wayBackIn }: OpenNeeds) {
  function show(link: string, title: string): RoomContext {
    const room = createRoomContext(link, title);
    stage.show(room);
    return room;
  }

  async function load(room: RoomContext): Promise<void> {
    room.show({ at: 'opening' });
    try {
      await runAttempt(room, async (attempt) => enterOrAsk(room, await loadLink(attempt, room.link)));
    } catch (error) {
      console.error('room link failed:', error);
      room.show({ at: 'failed', problem: error instanceof Error ? error.message : String(error) });
    }
  }

  async function enterOrAsk(room: RoomContext, access: RoomAccess): Promise<void> {
    room.load(access);
    const joinedAs = loadSavedRoom(store, access.roomId)?.joinedAs;
    const how = joinedAs === undefined ? null : wayBackIn(access.roomId, joinedAs);
    if (how) await join(room, how);
    else room.show({ at: 'door', problem: null });
  }

  return {
    async open(link: string, title: string): Promise<void> {
      const { shown } = stage;
      if (shown?.link !== link || shown.phase.at === 'failed') await load(show(link, title));
    },
    /** A room that was just made here: nothing has to be asked of anybody. */
    async enterNew(link: string, access: RoomAccess, title: string): Promise<void> {
      const room = show(link, title);
      room.load(access);
      await join(room, { byNameAlone: false });
    },
    retry: load,
  };
}
