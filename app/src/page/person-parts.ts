import type { Person } from '../account/person.ts';
import { whoAsks } from '../account/who-goes-in.ts';
import { createAskToJoin } from '../joining/asking/ask-to-join.ts';
import { createWaysIn, type WaysIn } from '../joining/ways-in.ts';
import type { Page } from '../open/page.ts';
import { createParticipantPhotos, type ParticipantPhotos } from '../pictures/participant-photos.ts';
import { createRoomList, type RoomList } from '../rooms/list/room-list.ts';
import { drawStart } from '../shell/start-view.tsx';
import { byId } from './page-elements.ts';
import { part } from './start-problem.ts';

export type PersonParts = {
  readonly person: Person;
  /** How rooms come on screen. */
  readonly ways: WaysIn;
  readonly list: RoomList;
  /** That they set for others. */
  readonly photos: ParticipantPhotos;
};

export type PersonPartsNeeds = {
  /** Told the number of unread messages in all rooms. */
  unreadChanged(count: number): void;
  /** Whatever else is on screen gives way to the rooms. */
  showChats(): void;
};

/** Everything that somebody has as long as they act at this window. A new subject adds a line. */
export function personParts(person: Person, page: Page, { unreadChanged, showChats }: PersonPartsNeeds): PersonParts {
  const { stage, clock, relays } = page;
  const askToJoin = createAskToJoin({
    ...{ document: page.window.document, clock, name: person.name, rename: person.rename },
    whoAsks: () => whoAsks({ account: person.account, store: person.records, clock }, person.reconnect),
    openPool: (named) => relays.pool('lookup', named),
    leave: () => stage.show(null),
  });
  const ways = part('ways into rooms', () => createWaysIn(person, page, askToJoin));
  let unreadBefore = 0;
  const list = part('list of rooms', () =>
    createRoomList(person, page, {
      element: byId('rooms'),
      viewport: byId('chatViewport'),
      open({ link, title }) {
        showChats();
        ways.open(link, title);
      },
      onDrawn({ rooms, unread }) {
        if (unread !== unreadBefore) unreadChanged(unread);
        unreadBefore = unread;
        drawStart({ words: byId('startWords'), newRoom: byId('newRoom') }, rooms > 0);
      },
    }),
  );
  return { person, ways, list, photos: createParticipantPhotos(person.records) };
}
