import { nowSeconds } from '../../../lib/flow/clock.ts';
import { homeOfWindow } from '../home-server/page-parts.ts';
import type { Page } from '../open/page.ts';
import { isRoomAlive } from '../records/saved-room.ts';

/** The rooms that go over a relay of a person's own, while public relays hear nothing of them. */
export type OwnRoutes = {
  /** The account that has to withdraw the room's route. Null where there is none, and for a room that is over or forgotten. */
  holder(roomId: string): string | null;
  /** Withdraws the route of a room that is over or forgotten, if there is one. */
  release(roomId: string): Promise<void>;
};

export const WITHDRAW_FIRST = {
  forget: 'Withdraw this room’s Yarnel permissions before forgetting it.',
  tidyUp: 'Withdraw this room’s Yarnel permissions before public cleanup.',
};

export function ownRoutesOf(page: Page): OwnRoutes {
  const { routes, activation } = homeOfWindow.of(page);
  return {
    holder(roomId) {
      const { account = null } = routes.selected(roomId) ?? {};
      return isRoomAlive(page.storage, roomId, nowSeconds(page.clock)) ? account : null;
    },
    async release(roomId) {
      if (routes.selected(roomId)) await activation.release(roomId);
    },
  };
}
