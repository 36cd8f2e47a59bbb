import { every, nowSeconds } from '../../../../lib/flow/clock.ts';
import { ASKED_BACK_SECONDS } from '../../../../lib/room/epochs/past-epochs.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { reseedArchivedEvents } from '../../archive/reseed-relays.ts';
import type { ReseedStream } from '../../archive/reseed-stream.ts';
import { createReseedTurns } from '../../archive/reseed-turns.ts';
import type { OpenRoom } from '../../open/open-room.ts';

/** What the person came for is asked first. */
const AFTER_ENTERING_MS = 5000;
const MOST_MESSAGES = 500;
const MOST_REKEYS = 1000;
/** Each relay has its turn once a day. */
const KEYS_AGAIN_MS = 60 * 60 * 1000;

/**
 * Whoever comes into a room brings along what its relays have lost of it. The changes of its key they get back also later:
 * without them, others go on under a key that somebody who was removed has.
 */
export function reseedRoomArchive(room: OpenRoom): void {
  const { session, transport, page, person } = room;
  const { clock, archives } = page;
  const { roomId } = session;

  const rekeys = { kind: KINDS.ROOM_REKEY, d: roomId, limit: MOST_REKEYS };

  function everything(): readonly ReseedStream[] {
    const since = nowSeconds(clock) - ASKED_BACK_SECONDS;
    const conversations = archives.conversationsUnder(roomId, session.chat.stream);
    return [rekeys, ...conversations.map((stream) => ({ ...stream, since, limit: MOST_MESSAGES }))];
  }

  async function giveBack(streams: readonly ReseedStream[]): Promise<void> {
    const returned = await reseedArchivedEvents(streams, {
      pool: transport,
      archive: archives.of(roomId, person.records),
      clock,
      turns: createReseedTurns(person.records, roomId, clock),
      pace: archives.pace,
      own: session.device,
      signal: room.signal,
    });
    for (const [relay, count] of returned) {
      console.info(`room archive: returned ${count} event${count === 1 ? '' : 's'} to ${relay}`);
    }
  }

  const start = (streams: readonly ReseedStream[]) =>
    void giveBack(streams).catch((error) => console.warn('room archive reseed:', error));
  room.onClose(clock.later(() => start(everything()), AFTER_ENTERING_MS));
  room.onClose(every(clock, KEYS_AGAIN_MS, () => start([rekeys])));
}
