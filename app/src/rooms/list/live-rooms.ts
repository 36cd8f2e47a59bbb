import { callsAmong } from '../../../../lib/session/people-view.ts';
import type { Person } from '../../account/person.ts';
import type { CallNews } from '../../notifications/call-news.ts';
import type { RoomNews } from '../../notifications/notices.ts';
import type { Page } from '../../open/page.ts';
import type { RoomBlocks } from '../../people/blocks.ts';
import { keptVisitor } from '../../records/participant-key.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import { createRoomEnded } from '../../room/endings/room-ended.ts';
import type { PersonsRooms } from '../of-account/follow-account.ts';
import { awaitEnd } from './await-end.ts';
import { createRoomSummaries, type RoomSummaries } from './room-summaries.ts';
import { type RoomWatches, watchRooms } from './watch-rooms.ts';
import { type SavedRoomWatch, type SavedRoomWatchNeeds, watchSavedRoom } from './watch-saved-room.ts';

/** Knows what is said in a person's rooms, and who is there: from a watch over each, and from the rooms that the person is in. */
export type LiveRooms = Pick<RoomWatches, 'watch' | 'end' | 'endReplaced'> & {
  /** Asks the room itself from now on, because the person is in it. It knows more than a watch. */
  readonly ask: RoomSummaries['ask'];
  readonly summaryOf: RoomSummaries['of'];
  readonly look: RoomSummaries['look'];
  /** The calls in those of these rooms that are private chats, and not open here. */
  callsIn(rooms: readonly RoomNews[]): readonly CallNews[];
  /** Ends all watches, and forgets what was said. */
  clear(): void;
};

export type LiveRoomsNeeds = Pick<SavedRoomWatchNeeds, 'changed' | 'resaved'> & {
  readonly blocked: RoomBlocks;
  /** Keeps in step how far the person has read a room that is watched. */
  readonly followReading: PersonsRooms['reading']['follow'];
  /** A guest asks to come into the room. Gives what is to be called when they no longer wait. */
  knocked(room: SavedRoom, ...guest: Parameters<SavedRoomWatchNeeds['knocked']>): () => void;
};

export function followLiveRooms(person: Person, page: Page, needs: LiveRoomsNeeds): LiveRooms {
  const { blocked, changed, resaved, followReading, knocked } = needs;
  const { account, records } = person;
  const ended = createRoomEnded({ ...page, person });
  const summaries = createRoomSummaries(changed, blocked.known);
  const watches = watchRooms({ clock: page.clock, open: watch });
  const ends = watchRooms({ clock: page.clock, open: watchEnd });
  const chats = new Map<string, SavedRoomWatch>();

  function watch(room: SavedRoom): SavedRoomWatch | null {
    const { roomId, endsAt } = room;
    const watched = watchSavedRoom(room, person, page, {
      participant: () => account.remembered?.pubkey ?? keptVisitor(records) ?? '',
      blocked,
      changed,
      resaved,
      ended,
      knocked: (guest) => knocked(room, guest),
    });
    if (!watched) return null;
    summaries.ask(roomId, watched);
    const { participant, keys, watch } = watched;
    if (watched.isPrivate) chats.set(roomId, watched);
    const stopReading = followReading({ participant, keys, endsAt, chat: watch.chat });
    return {
      ...watched,
      close() {
        chats.delete(roomId);
        stopReading();
        watched.close();
      },
    };
  }

  /** A room that the person has left tells them nothing more but its end. */
  function watchEnd(room: SavedRoom) {
    const close = awaitEnd(room, page, (end) => {
      ended(end);
      resaved();
    });
    return { watch: { sweep() {} }, isReplaced: () => false, close };
  }

  function callIn({ roomId, title, nameOf }: RoomNews): readonly CallNews[] {
    const { watch, participant: reader } = chats.get(roomId) ?? {};
    const [call] = callsAmong(watch?.present() ?? []);
    if (!watch || !call) return [];
    const isAnswered = call.participants.some(({ participant }) => participant === reader);
    return [{ roomId, title, nameOf, call, seconds: watch.secondsOn(call.id), isAnswered }];
  }

  return {
    watch(rooms) {
      watches.watch(rooms.filter(({ left }) => !left));
      ends.watch(rooms.filter(({ left }) => left));
    },
    end(roomId) {
      watches.end(roomId);
      ends.end(roomId);
    },
    endReplaced: watches.endReplaced,
    ask: summaries.ask,
    summaryOf: summaries.of,
    look: summaries.look,
    callsIn: (rooms) => rooms.flatMap(callIn),
    clear() {
      watches.close();
      ends.close();
      summaries.clear();
    },
  };
}
