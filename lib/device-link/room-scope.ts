import type { Clock } from '../flow/clock.ts';
import type { EventSigner } from '../nostr/event.ts';
import type { OpenSocket } from '../nostr/relay-client.ts';
import { RelayPool } from '../nostr/relay-pool.ts';
import { READ_KINDS } from './grant-event.ts';

export type RoomScopeNeeds = {
  /** Of the relay on the person's own server. */
  readonly url: string;
  readonly openSocket: OpenSocket;
  /** The relay lets nobody in whom it does not know. */
  readonly signer: EventSigner;
  /** What the events carry as their `d` tag. */
  readonly scope: string;
  readonly clock: Clock;
  readonly random: () => number;
};

/** A connection for what goes under one identifier: the server sees no more of a room on it than one of its conversations. */
export const openRoomScope = ({ url, signer, scope, ...world }: RoomScopeNeeds): RelayPool =>
  new RelayPool([url], {
    ...world,
    within: { kinds: READ_KINDS, '#d': [scope] },
    isSafeUrl: (each) => each === url,
    isCircle: () => true,
    authentication: [{ url, identity: signer }],
    reconnectJitterMs: 0,
  });
