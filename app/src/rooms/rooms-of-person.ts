import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { Person } from '../account/person.ts';
import type { Notices } from '../notifications/notices.ts';
import type { Page } from '../open/page.ts';
import { onForgottenRoom } from '../records/forgotten-rooms.ts';
import { loadSavedRoom, nextEnd, type SavedRoom } from '../records/saved-room.ts';
import { warnOfSelfDestructs } from '../room/endings/heads-up.ts';
import { createForgetFlow } from './forgetting/forget-flow.ts';
import { forgettingInWindow, type RoomForgettingNeeds } from './forgetting/forget-room.ts';
import { createTidyUpFlow, type TidyUpRoom } from './forgetting/tidy-up-flow.ts';
import { followAccount, type PersonsRooms } from './of-account/follow-account.ts';
import { ownRoutesOf } from './own-routes.ts';
import { followSelfDestructs } from './self-destructs/self-destructs.ts';

export type RoomsOfPerson = {
  /** Reads all records anew. Newest first. */
  list(): readonly SavedRoom[];
  /** How the rooms follow the person's account. */
  readonly account: Omit<PersonsRooms, 'list'>;
  /** Forgets a room once the person has confirmed it. */
  readonly forget: ReturnType<typeof createForgetFlow>;
  readonly tidyUp: TidyUpRoom;
};

export type RoomsOfPersonNeeds = {
  /** Ends a room that is being forgotten, where it is open in this window. Called at once for those of the last start. */
  readonly close: RoomForgettingNeeds['close'];
  /** Called when the list of rooms has changed, or what there is to say about it. */
  changed(): void;
  /** Tells the person that a room will soon destroy itself. */
  readonly willDestruct: Notices['willDestruct'];
};

/**
 * Knows which rooms a person has. They come from this device and with the account (`of-account/`), and stay until the person
 * forgets them (`forgetting/`) or they destroy themselves (`self-destructs/`).
 */
export function followRoomsOfPerson(person: Person, page: Page, needs: RoomsOfPersonNeeds): RoomsOfPerson {
  const { account, records, signal } = person;
  const { window, showStatus, relays, network, storage, clock, seconds, archives } = page;
  const { changed } = needs;
  const ownRoutes = ownRoutesOf(page);
  let listed: readonly SavedRoom[] = [];
  let endsNext = Number.POSITIVE_INFINITY;

  const takeBackWarning = warnOfSelfDestructs(person, { seconds, rooms: () => listed, notify: needs.willDestruct });
  const forgettingOf = forgettingInWindow(page, (roomId) => {
    takeBackWarning(roomId);
    return needs.close(roomId);
  });
  const forgetting = forgettingOf(records, () => account.remembered?.pubkey ?? null);
  // this comes before the account is asked for its rooms: one that is being forgotten must not go there again
  forgetting.goOn();
  const rooms = followAccount(person, {
    network,
    storage,
    clock,
    archives,
    openPool: () => relays.pool('default'),
    changed,
    async forgetRoomData(roomId) {
      await forgetting.forgetRoomData(roomId);
      // what the person left elsewhere may have to go, too
      destructs.look();
    },
  });
  const destructs = followSelfDestructs(person, page, {
    rooms,
    ownRoutes,
    changed,
    forgetting: (own, pubkey) => forgettingOf(own, () => pubkey),
  });
  onForgottenRoom(window, signal, (roomId) => {
    if (!loadSavedRoom(records, roomId)) void forgetting.forgottenElsewhere(roomId);
  });
  const stopWaitingForEnds = seconds.listen((now) => {
    if (now < endsNext) return;
    changed();
    destructs.look();
  });
  person.onClose(stopWaitingForEnds);
  window.addEventListener('online', rooms.wake, { signal });

  return {
    list() {
      listed = rooms.list();
      endsNext = nextEnd(listed, nowSeconds(clock));
      return listed;
    },
    account: rooms,
    forget: createForgetFlow({ person, dialogs: page.dialogs, rooms, ownRoutes, say: showStatus }),
    tidyUp: createTidyUpFlow({ window, showStatus, account, rooms, ownRoutes, plan: destructs.tidyUpPlan }),
  };
}
