import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { Person } from '../../account/person.ts';
import type { Page } from '../../open/page.ts';
import { loadSavedRoom, roomStores } from '../../records/saved-room.ts';
import { endSavedRoom, markRoomSelfDestruct } from '../../records/saved-rooms.ts';
import { ENDED_BY_KEEPER, ENDED_BY_YOU, roomEndedText } from './end-texts.ts';

/** A room that is over for all members. */
export type RoomEnd = {
  readonly roomId: string;
  /** `time`: the end that the room was given has come. Else its keeper has ended it, on another device or on this one. */
  readonly how: 'time' | 'byKeeper' | 'byMe';
  readonly at: Seconds;
  /** Its people delete it. */
  readonly destruct: boolean;
};

type Needs = Pick<Page, 'storage' | 'stage' | 'destructs' | 'showStatus'> & {
  readonly person: Pick<Person, 'records' | 'pubkey'>;
};

/**
 * A session, the clock, a watch or a link that learns of a room’s end reports it here, and nowhere else is anything done about
 * it. A second report changes nothing.
 */
export const createRoomEnded =
  ({ person, storage, stage, destructs, showStatus }: Needs) =>
  ({ roomId, how, at, ...end }: RoomEnd): void => {
    // a keeper who ends a room that was to destroy itself need not say so again
    const stores = roomStores(storage, person);
    const saved = stores.map((records) => loadSavedRoom(records, roomId));
    const mayDestruct = how === 'byMe' || !saved.some((room) => room?.hadNoKeeper);
    const destruct = mayDestruct && (end.destruct || saved.some((room) => room?.destruct));
    try {
      for (const records of stores) {
        if (destruct) markRoomSelfDestruct(records, roomId);
        endSavedRoom(records, roomId, at);
      }
    } catch (error) {
      // the room closes all the same: when it is opened again, its end is heard again
      console.warn('The end of a room could not be saved:', error);
    }
    const open = [stage.shown, stage.docked].filter((room) => room?.access?.roomId === roomId);
    for (const room of open) if (room) stage.close(room);
    // the window that removes the room says so
    if (destruct) destructs.tell(roomId, open.length > 0);
    else if (open.length > 0) {
      showStatus({ kind: how === 'byMe' ? 'done' : 'problem', text: how === 'time' ? roomEndedText(at) : TEXTS[how] });
    }
  };

const TEXTS = { byKeeper: ENDED_BY_KEEPER, byMe: ENDED_BY_YOU };
