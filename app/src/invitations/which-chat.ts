import type { Seconds } from '../../../lib/flow/clock.ts';

/** A room in which two people may write to each other. */
export type ChatCandidate = {
  readonly roomId: string;
  readonly sentAt: Seconds;
  /** Who has made the room, where that is known. */
  readonly inviter: string | null;
  /** When each of the two was first seen there by the other, or has written there. Both know the same of that. */
  readonly usedAt: ReadonlyMap<string, Seconds>;
};

/** Clocks of two people differ by as much. */
const APART_SECONDS = 60;

/**
 * Two people may invite each other at the same moment. Both then write in the room that was made first:
 *
 *     Ann makes a room    Ben makes another    both choose Ann's
 *
 * Unless somebody makes another one although they have made or used the first: they have forgotten it, and would not read there
 * any more.
 */
export function chooseChat<Chat extends ChatCandidate>(chats: readonly Chat[]): Chat | null {
  const left = chats.filter((chat) => !chats.some((next) => hasLeftFor(next, chat)));
  return left.sort(compareByAge)[0] ?? null;
}

const compareByAge = (a: ChatCandidate, b: ChatCandidate) => a.sentAt - b.sentAt || (a.roomId < b.roomId ? -1 : 1);

function hasLeftFor(next: ChatCandidate, before: ChatCandidate): boolean {
  const { inviter, sentAt } = next;
  if (inviter === null || compareByAge(before, next) >= 0) return false;
  const usedAt = before.usedAt.get(inviter) ?? Number.POSITIVE_INFINITY;
  return inviter === before.inviter || usedAt + APART_SECONDS < sentAt;
}
