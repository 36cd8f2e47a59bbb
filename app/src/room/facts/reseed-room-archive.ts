import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { reseedArchivedEvents } from '../../archive/reseed-relays.ts';
import { createReseedTurns } from '../../archive/reseed-turns.ts';
import type { OpenRoom } from '../../open/open-room.ts';

/** What the person came for is asked first. */
const AFTER_ENTERING_MS = 5000;
/** Relays promise to keep messages no longer. */
const KEPT_SECONDS = 30 * 24 * 60 * 60;
const MOST_MESSAGES = 500;
const MOST_REKEYS = 1000;

/** Whoever comes into a room brings along what its relays have lost of it. */
export function reseedRoomArchive(room: OpenRoom): void {
  const { session, transport, page, person } = room;
  const { clock, archives } = page;
  const { roomId } = session;

  async function giveBack(): Promise<void> {
    const since = nowSeconds(clock) - KEPT_SECONDS;
    const conversations = archives.conversationsUnder(roomId, session.chat.stream);
    const streams = [
      { kind: KINDS.ROOM_REKEY, d: roomId, limit: MOST_REKEYS },
      ...conversations.map((stream) => ({ ...stream, since, limit: MOST_MESSAGES })),
    ];
    const returned = await reseedArchivedEvents(streams, {
      pool: transport,
      archive: archives.of(roomId, person.records),
      clock,
      turns: createReseedTurns(person.records, roomId, clock),
      isAlive: () => room.current() && !transport.closed,
    });
    for (const [relay, count] of returned) {
      console.info(`room archive: returned ${count} event${count === 1 ? '' : 's'} to ${relay}`);
    }
  }

  const start = () => void giveBack().catch((error) => console.warn('room archive reseed:', error));
  room.onClose(clock.later(start, AFTER_ENTERING_MS));
}
