import type { BoardTurn } from '../ports.ts';
import { assertCanWrite } from '../session/fence.ts';
import type { DeviceRow } from '../store/row-types.ts';
import type { DeviceRows } from '../store/rows.ts';
import { assertOfSession, assertPersonsBoard, type BoardAtWork, liveCard } from './board-at-work.ts';
import { demand } from './checks.ts';
import {
  associationKey,
  associationsOf,
  type CardDisclosure,
  cardDisclosureHash,
  checkCardDisclosure,
} from './disclosure.ts';
import { checkReviewedRoomAction, type ReviewedRoomAction, roomActionKey } from './room-action.ts';

export type Review = {
  /** What the person has looked at is still so. */
  holds(): boolean;
  /** Nothing more comes of that assignment. */
  isOver(assignment: string): boolean;
};

/** Offers and decisions of one person on one board. */
export const MOST_ASSOCIATIONS = 1000;
const FULL = 'This board has reached its retained assignment limit';

/** Keeps an offer before the room hears of it, so that it is made once, however often the person tries. */
export async function retainReviewedCardOffer(
  { session, clock }: BoardAtWork,
  offer: CardDisclosure,
  review: Review,
): Promise<CardDisclosure> {
  const next = checkCardDisclosure(offer);
  assertOfSession(session, next);
  return session.turn(['boards', 'device'], async (turn) => {
    assertOpen(turn, review, 'Disclosure approval or board access changed');
    const card = liveCard(session.snapshot(), next.cardId);
    const isAsReviewed = card !== null && cardDisclosureHash(card) === next.cardHash;
    demand(isAsReviewed, 'The card changed. Review its disclosure again.');
    const { rows } = turn;
    await assertPersonsBoard(rows, next);
    const id = associationKey(next);
    const row = await rows.device.get(id);
    if (row) {
      const before = checkCardDisclosure(row.offer);
      demand(contentOf(before) === contentOf(next), 'Disclosure request already names different content');
      return before;
    }
    await makeRoom(rows.device, next, review);
    demand(review.holds(), 'Disclosure approval changed');
    await rows.device.put({ id, offer: next, savedAt: clock.nowMs() });
    return next;
  });
}

/** Keeps the person's decision on an offer before the room hears of it. */
export async function retainReviewedAgentAction(
  { session }: BoardAtWork,
  action: ReviewedRoomAction,
  review: Review,
): Promise<ReviewedRoomAction> {
  const next = checkReviewedRoomAction(action);
  assertOfSession(session, next);
  return session.turn(['boards', 'device'], async (turn) => {
    assertOpen(turn, review, 'Review or board access changed');
    demand(liveCard(session.snapshot(), next.cardId) !== null, 'Review or board access changed');
    const { rows } = turn;
    await assertPersonsBoard(rows, next);
    const row = await rows.device.get(associationKey({ ...next, id: next.associationId }));
    demand(row?.offer !== undefined, 'The card disclosure is missing');
    const offer = checkCardDisclosure(row.offer);
    const isOfOffer =
      (['person', 'device', 'cardId', 'room', 'roomDevice'] as const).every((name) => offer[name] === next[name]) &&
      offer.assignmentId === next.assignment;
    demand(isOfOffer, 'Room action does not match the disclosure');
    const id = roomActionKey(next);
    const before = await rows.device.get(id);
    if (before) {
      demand(JSON.stringify(before.action) === JSON.stringify(next), 'Room request already names different content');
      return next;
    }
    await makeRoom(rows.device, next, review);
    demand(review.holds(), 'Room review changed');
    await rows.device.put({ id, action: next });
    return next;
  });
}

function assertOpen({ counters }: BoardTurn, review: Review, message: string): void {
  assertCanWrite(counters);
  demand(!counters.closeRequested && review.holds(), message);
}

const contentOf = (offer: CardDisclosure): string => JSON.stringify({ ...offer, phase: 'intent' });

/**
 * Makes room for a new offer: finished ones give way, the oldest first, so that cards can be handed over on a board that has seen many
 * offers.
 */
async function makeRoom(
  device: DeviceRows,
  owner: Pick<CardDisclosure, 'person' | 'boardId'>,
  { isOver }: Review,
): Promise<void> {
  const rows = await device.startingWith(associationsOf(owner));
  const ended = rows
    .filter(({ offer }) => offer !== undefined && isOver((offer as CardDisclosure).assignmentId))
    .sort((a, b) => savedAt(a) - savedAt(b));
  let left = rows.length;
  for (const { id } of ended) {
    if (left < MOST_ASSOCIATIONS) break;
    await device.deleteStartingWith(id);
    left -= rows.filter((row) => row.id.startsWith(id)).length;
  }
  demand(left < MOST_ASSOCIATIONS, FULL);
}

const savedAt = (row: DeviceRow): number => Number(row.savedAt ?? 0);
