import { NEW_ROOM_STUN_RECORD, readStunOverride } from '../../../lib/calls/ice/stun-list.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import type { Person } from '../account/person.ts';
import { goesInAs, wayBackIn, whoAsks } from '../account/who-goes-in.ts';
import type { Page } from '../open/page.ts';
import type { RoomAccess, RoomContext } from '../open/room-context.ts';
import { createApprovedRooms } from '../records/approved-rooms.ts';
import { nameInRoomSince } from '../records/name-in-room.ts';
import { guestInChat } from '../records/participant-key.ts';
import { saidName } from '../records/person-name.ts';
import { isInList, listRoomRecords, roomStores } from '../records/saved-room.ts';
import { roomTitle } from '../records/saved-rooms.ts';
import { createRoomEnded } from '../room/endings/room-ended.ts';
import { createAskOwner } from './asking/ask-owner.ts';
import type { AskToJoin } from './asking/ask-to-join.ts';
import type { AskedRooms } from './asking/asked-rooms.ts';
import { createPairThisDevice } from './asking/pair-this-device.ts';
import { createRoomFlow, type NewRoom } from './create/create-room.ts';
import { endReplacedRooms } from './enter/end-replaced.ts';
import { createEndedRooms } from './enter/ended-room.ts';
import { enterNodeRoom } from './enter/enter-node-room.ts';
import { createKeyFollower } from './enter/follow-keys.ts';
import { createJoinFlow, type JoinHow, type JoinNeeds } from './enter/join-room.ts';
import { createOpenFlow } from './enter/open-room.ts';
import { createSavedCopies } from './enter/open-saved-copy.ts';
import { createKeyReplacement } from './letting-in/replace-shared-key.ts';
import { createEndNotices } from './link/end-notice.ts';
import { createKnownAdmissions } from './link/known-admission.ts';
import { createKnownLinks } from './link/known-link.ts';
import { createLoadLink } from './link/load-link.ts';
import { createLookupRelays } from './link/lookup-relays.ts';

/** All ways by which a room comes on screen. */
export interface WaysIn {
  /** Opens a room by a link, as it was sent or kept. `isWanted`: the person has said already that they want to go in. */
  open(link: string, title?: string, isWanted?: boolean): void;
  /** Opens one of the rooms that this device remembers. */
  openSaved(roomId: string): void;
  /** Opens the link of a room that did not open once more. */
  retry(room: RoomContext): Promise<void>;
  /** Goes in from the door. */
  join(room: RoomContext, how: JoinHow): Promise<void>;
  /** Gives a new key to a room whose key others have come to know. Gives whether it is open again under that key. */
  replaceKey(room: RoomContext): Promise<boolean>;
  /** Resolves when the new room exists; the person is then on their way in. */
  start(room: NewRoom, signal: AbortSignal): Promise<void>;
  /** Starts a room on the home node that the person owns. `say` hears how it goes. */
  startOnNode(room: NewRoom, signal: AbortSignal, say: (progress: string) => void): Promise<void>;
}

type WaysInNeeds = Pick<JoinNeeds, 'blocked' | 'loadParts'> & {
  /** Asks for a person who has to be let in. */
  readonly askToJoin: AskToJoin;
  readonly asked: AskedRooms;
};

export function createWaysIn(
  person: Person,
  page: Page,
  { askToJoin, asked, blocked, loadParts }: WaysInNeeds,
): WaysIn {
  const { records: store } = person;
  const { stage, clock, relays, archives, linkBase, defaultRelays, showStatus } = page;
  const identity = { account: person.account, store, clock };
  const listed = () => roomStores(page.storage, person).flatMap(listRoomRecords);
  const ended = createRoomEnded({ ...page, person });
  const approved = createApprovedRooms({ store, clock, lock: page.lock });
  const participant = () => goesInAs(identity);
  const acting = () => person.account.remembered?.pubkey ?? null;

  const openPool = (room: Pick<RoomAccess, 'roomId' | 'relays'>) => relays.pool(`room:${room.roomId}`, room.relays);
  const atNode = {
    records: store,
    requests: page.nodes.requests,
    relays: page.nodes.relays,
    base: linkBase,
    owner: () => person.account.current?.signer ?? null,
  };
  const desk = (roomId: string) => page.keeperDesk(roomId, true);
  const entering = { nodes: page.nodes, person, stage, desk, showStatus, ended };
  const notices = createEndNotices({ rooms: listed, clock, ended, openPool });
  const join = createJoinFlow({
    ...identity,
    archives,
    blocked,
    loadParts,
    desk,
    signerRestored: person.signerRestored,
    ownName: (room) => ({ name: person.name(room) ?? undefined, nameAt: nameInRoomSince(store, room) }),
    enterNodeRoom: (...entered) => enterNodeRoom(entering, ...entered),
    openPool(room) {
      relays.choices.setRoomRelays(room.roomId, { fixed: room.relays });
      return openPool(room);
    },
    followKeys: createKeyFollower({
      stage,
      isListed: (roomId) => isInList(page.storage, person, roomId),
      store,
      clock,
      approved,
      archives,
      showStatus,
      ended,
      awaitEnd: notices.follow,
    }),
  });
  const asking = {
    store,
    clock,
    openPool: (named: readonly string[]) => relays.pool('lookup', named),
    say: (text: string) => showStatus({ kind: 'progress', text }),
  };
  const known = createKnownAdmissions({ store, clock, approved, participant });
  const loadLink = createLoadLink({
    ...asking,
    askToJoin,
    participant,
    known,
    ended,
    lookup: createLookupRelays(relays, defaultRelays),
    askOwner: createAskOwner({ approved, askToJoin }),
    async loadNodeLink(...opened) {
      const { createLoadNodeLink } = await import('./link/load-node-link.ts');
      const { name, rename, reconnect } = person;
      const whoAsksHere = () => whoAsks(identity, reconnect);
      return createLoadNodeLink({ ...atNode, asked, name, rename, whoAsks: whoAsksHere, participant, ended })(
        ...opened,
      );
    },
  });
  const savedCopies = createSavedCopies({ store, clock, archives, participant, acting, known });
  const { open, enterNew, retry, comeBack } = createOpenFlow({
    stage,
    store,
    clock,
    loadLink,
    join,
    knownLink: createKnownLinks({ store, known }),
    pairThisDevice: createPairThisDevice({
      ...asking,
      dialogs: page.dialogs,
      acting,
    }),
    wayBackIn(room, joinedAs) {
      const way = wayBackIn(identity, room, joinedAs);
      // the door asks for it
      const lacksName = guestInChat(store, room.roomId) === null && saidName(store, null) === null;
      return way?.byNameAlone && lacksName ? null : way;
    },
    endedRoom: createEndedRooms({ store, clock, archives, known, acting }),
    savedCopies,
    isAskedFor: (link) => asked.all.some((room) => room.link === link),
    linkEnded: notices.found,
  });
  endReplacedRooms({ stage, showStatus, store, window: page.window, signal: person.signal });
  // their signer may have been away
  person.onClose(person.account.onChange(() => stage.shown && void comeBack(stage.shown)));
  const stunServers = () => readStunOverride(page.store, NEW_ROOM_STUN_RECORD);
  const createRoom = createRoomFlow({ store, clock, relays, participant, base: linkBase, stunServers });

  return {
    open: (link, title = roomTitle(readLink(link) ?? {}), isWanted = false) => void open(link, title, isWanted),
    openSaved(roomId) {
      const room = listed().find((each) => each.roomId === roomId);
      if (room) void open(room.link, roomTitle(room));
    },
    retry,
    join,
    replaceKey: createKeyReplacement({ stage, approved, clock, linkBase, open }),
    async start(room, signal) {
      const { access, link } = await createRoom(room, signal);
      void enterNew(link, access, roomTitle(access));
    },
    async startOnNode(room, signal, say) {
      const { createOnNode } = await import('./create/on-node.ts');
      const isListed = (roomId: string) => listed().some((each) => each.roomId === roomId);
      const { access, link } = await createOnNode({ ...atNode, isListed }, room, signal, say);
      void enterNew(link, access, roomTitle(access));
    },
  };
}
