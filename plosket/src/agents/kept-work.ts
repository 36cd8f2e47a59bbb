/*
 * Reads from this device's store what the person has kept about agents for the desk's card. One
 * transaction-like read fetches two key ranges for the person and board, one of associations and
 * one of applications. Associations yield offers and reviewed actions, which are checked and then
 * narrowed to this device, card and room, while applications yield the receipts.
 */
import { type AgentApplicationReceipt, applicationsOf } from '../../../lib/board/agents/apply-result.ts';
import { associationsOf, type CardDisclosure, checkCardDisclosure } from '../../../lib/board/agents/disclosure.ts';
import { checkReviewedRoomAction, type ReviewedRoomAction } from '../../../lib/board/agents/room-action.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import type { AgentDesk } from './desk.ts';

/** What the person has offered, decided and approved for the card in this room, on this device. */
export type KeptWork = {
  readonly offers: readonly CardDisclosure[];
  readonly actions: readonly ReviewedRoomAction[];
  readonly receipts: readonly AgentApplicationReceipt[];
};

export async function readKeptWork(database: PlosketDatabase, desk: AgentDesk): Promise<KeptWork> {
  const { session, room, cardId } = desk;
  const owner = { person: desk.person, boardId: session.boardId };
  const [associations, applications] = await database.read(['device'], ({ device }) =>
    Promise.all([device.startingWith(associationsOf(owner)), device.startingWith(applicationsOf(owner))]),
  );
  // A record made from another device, or for the same card in another room, does not belong on
  // this desk, so these four fields have to agree.
  const isHere = (each: CardDisclosure | ReviewedRoomAction) =>
    each.device === session.device &&
    each.cardId === cardId &&
    each.room === room.roomId &&
    each.roomDevice === room.device;
  // An association without an offer or without an action adds nothing to that list. Receipts are
  // matched by card alone.
  return {
    offers: associations.flatMap(({ offer }) => (offer ? [checkCardDisclosure(offer)] : [])).filter(isHere),
    actions: associations.flatMap(({ action }) => (action ? [checkReviewedRoomAction(action)] : [])).filter(isHere),
    receipts: (applications as unknown as readonly AgentApplicationReceipt[]).filter((row) => row.cardId === cardId),
  };
}
