import type { Clock } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { Person } from '../account/person.ts';
import { goesInAs, wayBackIn } from '../account/who-goes-in.ts';
import type { RoomArchives } from '../archive/archive-streams.ts';
import type { RoomContext } from '../open/room-context.ts';
import type { RoomStage } from '../open/room-stage.ts';
import { createApprovedRooms } from '../records/approved-rooms.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { roomTitle } from '../records/saved-rooms.ts';
import type { PersonStore } from '../records/stores.ts';
import type { RelayConnections } from '../relays/relay-connections.ts';
import type { Status } from '../shell/status-line.ts';
import { createAskOwner } from './asking/ask-owner.ts';
import { createPairThisDevice } from './asking/pair-this-device.ts';
import type { Guests } from './connect-guests.ts';
import { createRoomFlow } from './create/create-room.ts';
import { createKeyFollower } from './enter/follow-keys.ts';
import { createJoinFlow, type JoinHow } from './enter/join-room.ts';
import { createOpenFlow } from './enter/open-room.ts';
import { createKeyReplacement } from './letting-in/replace-shared-key.ts';
import { createKnownAdmissions } from './link/known-admission.ts';
import { createLoadLink } from './link/load-link.ts';

export type WaysInNeeds = {
  readonly stage: RoomStage;
  readonly person: Person;
  readonly store: PersonStore;
  readonly clock: Clock;
  readonly relays: RelayConnections;
  readonly archives: RoomArchives;
  /** The program's own servers. */
  readonly defaultRelays: readonly string[];
  /** What stands before the "#" of an invitation. */
  readonly linkBase: string;
  showStatus(status: Status): void;
  /** Held by one window of the program at a time. */
  readonly lock: Lock;
  /** Both sides of a door that does not open by itself. */
  readonly guests: Pick<Guests, 'askToJoin' | 'unknownAsking'>;
};

/** All ways by which a room comes on screen. */
export interface WaysIn {
  /** By a link, as it was sent or kept. */
  open(link: string, title?: string): void;
  /** One of the rooms that this device remembers. */
  openSaved(roomId: string): void;
  /** Opens the link of a room that did not open once more. */
  retry(room: RoomContext): Promise<void>;
  /** From the door. */
  join(room: RoomContext, how: JoinHow): Promise<void>;
  /** For a room whose key others have come to know. Gives whether it is open again, under another key. */
  replaceKey(room: RoomContext): Promise<boolean>;
  /** Resolves when the new room exists; the person is then on their way in. */
  start(name: string, signal: AbortSignal): Promise<void>;
}

export function createWaysIn(needs: WaysInNeeds): WaysIn {
  const { stage, person, store, clock, relays, archives, showStatus } = needs;
  const identity = { account: person.account, store, clock };
  const approved = createApprovedRooms({ store, clock, lock: needs.lock });
  const participant = () => goesInAs(identity);

  const join = createJoinFlow({
    ...identity,
    signerRestored: person.signerRestored,
    ownName: person.name,
    openPool({ roomId, relays: named }) {
      relays.choices.setRoomRelays(roomId, { fixed: named });
      return relays.pool(`room:${roomId}`, named);
    },
    archives,
    onUnknownAsking: needs.guests.unknownAsking,
    followKeys: createKeyFollower({ stage, store, clock, approved, archives, showStatus }),
  });
  const asking = {
    ...{ store, clock },
    openPool: (named: readonly string[]) => relays.pool('lookup', named),
    say: (text: string) => showStatus({ kind: 'progress', text }),
  };
  const { askToJoin } = needs.guests;
  const loadLink = createLoadLink({
    ...{ ...asking, askToJoin, defaultRelays: needs.defaultRelays },
    known: createKnownAdmissions({ store, clock, approved, participant }),
    askOwner: createAskOwner({ approved, askToJoin, participant }),
  });
  const { open, enterNew, retry } = createOpenFlow({
    stage,
    store,
    loadLink,
    pairThisDevice: createPairThisDevice(asking),
    join,
    wayBackIn: (roomId, joinedAs) => wayBackIn(identity, roomId, joinedAs),
  });
  const createRoom = createRoomFlow({ store, clock, relays, base: needs.linkBase });

  return {
    open: (link, title = 'this room') => void open(link, title),
    openSaved(roomId) {
      const room = loadSavedRoom(store, roomId);
      if (room) void open(room.link, roomTitle(room));
    },
    retry,
    join,
    replaceKey: createKeyReplacement({ stage, approved, clock, linkBase: needs.linkBase, open }),
    async start(name, signal) {
      const { access, link } = await createRoom(name, signal);
      void enterNew(link, access, roomTitle({ name: access.name ?? undefined }));
    },
  };
}
