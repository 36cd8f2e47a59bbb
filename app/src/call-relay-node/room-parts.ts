import { memberRelays } from '../calls/host.ts';
import { hostedRelay, nodeRequests, pairedRelay } from './page-parts.ts';
import { followRoomRelay } from './room-relay.ts';

export const roomRelay = memberRelays.by((room) =>
  followRoomRelay(room, {
    paired: pairedRelay.of(room.page),
    hosted: hostedRelay.of(room.page),
    ask: nodeRequests.of(room.page),
  }),
);
