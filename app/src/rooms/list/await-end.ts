import { parseLink } from '../../../../lib/home-node/any-link.ts';
import { cleanRelayUrls } from '../../../../lib/nostr/relay-url.ts';
import { createEndNotices } from '../../joining/link/end-notice.ts';
import type { Page } from '../../open/page.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import type { RoomEnd } from '../../room/endings/room-ended.ts';

/**
 * Listens at a room's link for its end, and for nothing else. That is the only sign of it where the room's keys cannot be
 * followed, or where the person has left. Gives the end of listening.
 */
export function awaitEnd(
  saved: SavedRoom,
  { relays: pools, clock }: Pick<Page, 'clock'> & { readonly relays: Pick<Page['relays'], 'pool'> },
  ended: (end: RoomEnd) => void,
): () => void {
  const { roomId, link } = saved;
  const { invitation, relays } = parseLink(link);
  const openPool = () => pools.pool(`room:${roomId}`, cleanRelayUrls(relays));
  return createEndNotices({ rooms: () => [saved], clock, ended, openPool }).follow({ roomId, invitation, relays });
}
