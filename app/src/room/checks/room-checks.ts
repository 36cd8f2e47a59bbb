import { createTurns } from '../../../../lib/flow/turns.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { type ChannelChecks, createChannelChecks } from './channel-checks.ts';

/** Beside the conversations of people. */
const CHANNEL = 'obrin-checks-v1';

/** The comparisons of words in a room: what others say of them reaches this person while the room is open. */
export function createRoomChecks(room: OpenRoom, isBlocked: (participant: string) => boolean): ChannelChecks {
  const { session, person, page } = room;
  const log = session.channel(CHANNEL);
  const checks = createChannelChecks({
    roomId: session.roomId,
    own: session.participant,
    isBlocked,
    store: person.records,
    lock: page.lock,
    clock: page.clock,
    send: (text) => log.send(text),
  });
  const heard = new Set<string>();
  const inTurn = createTurns();

  function hear(): void {
    for (const { id, participant, text } of log.messages()) {
      if (heard.has(id)) continue;
      heard.add(id);
      inTurn(() => checks.receive(participant, text)).catch((error) =>
        console.warn('Word checks: a message of others was left out:', error),
      );
    }
  }

  room.onClose(log.onChange(hear));
  hear();
  return checks;
}
