import type { Clock } from '../flow/clock.ts';
import type { EventSigner } from '../nostr/event.ts';
import type { OpenSocket } from '../nostr/relay-client.ts';
import { RelayPool } from '../nostr/relay-pool.ts';
import { READ_KINDS } from './grant-event.ts';

export type RoomScopeNeeds = {
  /** The address of the relay on the person's own server. */
  readonly url: string;
  readonly openSocket: OpenSocket;
  /** The identity for this relay, which admits only known keys. */
  readonly signer: EventSigner;
  /** The `d` tag of the events. */
  readonly scope: string;
  readonly clock: Clock;
  readonly random: () => number;
};

/** Opens a connection for the events of one identifier. On each connection, the server sees only one conversation of a room. */
export const openRoomScope = ({ url, signer, scope, ...world }: RoomScopeNeeds): RelayPool =>
  new RelayPool([url], {
    ...world,
    within: { kinds: READ_KINDS, '#d': [scope] },
    isSafeUrl: (each) => each === url,
    isCircle: () => true,
    authentication: [{ url, identity: signer }],
    reconnectJitterMs: 0,
  });
