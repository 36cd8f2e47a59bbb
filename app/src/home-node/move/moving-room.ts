import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import type { NodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import type { Person } from '../../account/person.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import { roomDeviceKey } from '../../records/device-records.ts';
import type { NodeRoomRecord } from '../../records/node-rooms.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import type { LetSelfInNeeds } from '../let-self-in.ts';
import type { NodeRooms } from '../node-rooms.ts';
import type { RoomTerms } from './match.ts';

/** An open room, as far as a move needs to know it. */
export type MovingRoom = Life & {
  readonly session: RoomSession;
  readonly transport: PoolView;
  readonly link: string;
  readonly title: string;
  readonly access:
    | (RoomTerms & {
        readonly secret: Uint8Array;
        readonly node?: NodeRoomDescriptor | undefined;
        readonly approved?: unknown;
      })
    | null;
  readonly person: Pick<Person, 'records' | 'account' | 'name'>;
  readonly page: {
    readonly clock: NodeRooms['requests']['clock'];
    readonly nodes: Pick<NodeRooms, 'requests' | 'relays' | 'ledgersOf'>;
    readonly archives: Pick<RoomArchives, 'everythingOf'>;
    readonly linkBase: string;
  };
  say(status: { readonly kind: 'problem' | 'progress' | 'done'; readonly text: string }): void;
};

export const requestsOf = ({ person, page, signal }: MovingRoom): LetSelfInNeeds => ({
  records: person.records,
  requests: { ...page.nodes.requests, signal },
  owner: () => person.account.current?.signer ?? null,
});

/** What this device will keep of the room when it lives on the node. The caller wipes its keys. */
export function recordOnNode(room: MovingRoom, node: NodeRoomDescriptor) {
  const { session, access, person, page, link } = room;
  const { roomId, participant, epoch: epochHint } = session;
  const now = nowSeconds(page.clock);
  const saved = loadSavedRoom(person.records, roomId);
  if (!access) throw new Error('Open the original room before moving it');
  return {
    node,
    source: { link, activated: false },
    participant,
    secret: access.secret.slice(),
    deviceSk: roomDeviceKey(person.records, roomId, now, session.device),
    epochHint,
    startsAt: saved?.startsAt ?? now,
    name: saved?.name,
  } satisfies Partial<NodeRoomRecord>;
}
