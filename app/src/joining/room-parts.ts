/*
 * Connects an open room with its link, its commands and the guests who knock. linkChanges comes
 * first in both other parts: its retired goes to what keeps the link working and to what answers
 * guests, so both hear of a link that has ended. The rest hands the room functions that act on the
 * person's records and pages.
 */
import { part } from '../../../lib/flow/parts.ts';
import { personNotices } from '../notifications/person-parts.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { destinations } from '../open/page-parts.ts';
import { knownPeople, peopleOffers } from '../people/page-parts.ts';
import { createApprovedRooms } from '../records/approved-rooms.ts';
import { waysIntoRoom } from '../room/host.ts';
import { byId } from '../shell/page-elements.ts';
import { openInviteDialog } from './invite/invite-dialog.tsx';
import { answerGuests } from './letting-in/answer-guests.ts';
import { letsInByHand } from './letting-in/knock-setting.ts';
import { showKnocks } from './letting-in/show-knocks.ts';
import { hearLinkEnd } from './link/hear-link-end.ts';
import { keepChoice } from './link/keep-choice.ts';
import { keepLinkWorking } from './link/keep-link-working.ts';
import { createLinkChanges } from './link/link-changes.ts';
import { keysToEndRoom } from './link/link-rights.ts';
import { waysIn } from './person-parts.ts';

/** What becomes of the room's link. */
export const linkChanges = part('link of a room', (room: OpenRoom) => {
  // The changes have to exist before hearLinkEnd, which reports to their retired.
  const changes = createLinkChanges(room);
  hearLinkEnd(room, changes.retired);
  return changes;
});

/**
 * invite is settled once, from the access at the time the ways are made: with members in the
 * policy it is null and there is no dialog to open.
 */
export const waysIntoThisRoom = waysIntoRoom.by((room) => {
  const { access, person } = room;
  const links = linkChanges.of(room);
  const ways = waysIn.of(person);
  return {
    invite: access?.policy?.members ? null : () => openInviteDialog(room, links),
    renewLink: keepLinkWorking(room, links.retired),
    endKeys: () => keysToEndRoom(room),
    reopen: (link) => ways.open(link, room.title, true),
    replaceKey: ways.replaceKey,
    // Reads room.access anew with each call, unlike invite, and answers false for a room without
    // access.
    asks: () => room.access !== null && letsInByHand(person.records, room.access),
    keep: () => keepChoice(room),
  };
});

/** Shows the guests who ask to come in. */
export function guests(room: OpenRoom): void {
  const { person, page, session } = room;
  answerGuests(room, {
    knocks: showKnocks(room, {
      element: byId('knocks'),
      elsewhere: byId('knocksElsewhere'),
      showChats: () => destinations.of(page).showDestination('chats'),
    }),
    approved: createApprovedRooms({ store: person.records, clock: page.clock, lock: page.lock }),
    retired: linkChanges.of(room).retired,
    blocked: knownPeople.of(page).inRooms,
    // The page may offer no metInRoom at the moment. The optional call then gives undefined, which
    // becomes null here.
    metInRoom: (pubkey) => peopleOffers.of(page).current.metInRoom?.(pubkey) ?? null,
    // The title is read when somebody knocks, so the notice has the name that the room bears by
    // then.
    knocked: (name) => personNotices.of(person).knocked({ roomId: session.roomId, title: room.title }, name),
  });
}
