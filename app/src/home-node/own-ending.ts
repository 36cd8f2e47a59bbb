import { nowSeconds } from '../../../lib/flow/clock.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import type { CloseInstruction } from '../../../lib/home-node/closing.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { publishEndNotices } from '../../../lib/session/keeper/end-notices.ts';
import { pendingClosure } from '../records/node-pairing.ts';
import type { NodeRoom } from './node-room.ts';

/** The last changes of the room's key, which say that it is over. */
export const lastWordsOf = ({ events }: Pick<CloseInstruction, 'events'>): readonly NostrEvent[] =>
  events.filter(({ kind }) => kind === KINDS.ROOM_REKEY);

/**
 * Repeats the room's end where the room was before its move: a member who was away looks for it there, and another may have
 * heard only a part of its end. False for a room that has never moved.
 */
export function sayWhereItWas({ movedFrom, needs }: NodeRoom, words: readonly NostrEvent[]): boolean {
  const relays = readLink(movedFrom ?? '')?.relays ?? [];
  if (relays.length === 0) return false;
  const transport = needs.openRelays(relays);
  void publishEndNotices(words, transport, needs.requests.clock).then(() => transport.close());
  return true;
}

/**
 * The room is over. Its node may have taken the word of this very person, whom its answer never reached: then the rest of their ending
 * is done now. `isMeant` tells their word from that of another of their devices. Null when it was not theirs, or had its answer.
 */
export function goOnWithEnding(
  home: NodeRoom,
  isMeant: (ending: CloseInstruction) => boolean,
): Pick<CloseInstruction, 'destruct'> | null {
  const { node, participant, needs } = home;
  const { records, requests } = needs;
  const staged = pendingClosure(records, node.room, participant, nowSeconds(requests.clock));
  if (!staged || !isMeant(staged.instruction)) return null;
  const { instruction } = staged;
  sayWhereItWas(home, [...lastWordsOf(instruction), ...instruction.notices]);
  return instruction;
}
