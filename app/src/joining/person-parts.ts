/*
 * Puts together, for one person, the list of rooms they asked to enter and the ways by which rooms
 * come on screen. Both take clock and records from that person and the page around them.
 */
import { part } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import { whoAsks } from '../account/who-goes-in.ts';
import { pageAround } from '../open/person-parts.ts';
import { knownPeople } from '../people/page-parts.ts';
import { createAskToJoin } from './asking/ask-to-join.ts';
import { createAskedRooms } from './asking/asked-rooms.ts';
import { loadRoomParts } from './host.ts';
import { createWaysIn } from './ways-in.ts';

export const roomsAsked = part('rooms that were asked for', (person: Person) => {
  const { clock } = pageAround.of(person);
  return createAskedRooms({ records: person.records, clock, life: person });
});

/** How rooms come on screen. */
export const waysIn = part('ways into rooms', (person: Person) => {
  const page = pageAround.of(person);
  const { clock, relays } = page;
  const { account, records, name, rename, reconnect } = person;
  // The same list goes to askToJoin and to createWaysIn, so what one of them notes there the other
  // can see.
  const asked = roomsAsked.of(person);
  const askToJoin = createAskToJoin({
    asked,
    clock,
    name,
    rename,
    // Wrapped in a function, so that who asks is worked out when it is needed and not once when
    // the parts are made.
    whoAsks: () => whoAsks({ account, store: records, clock }, reconnect),
    openPool: (named) => relays.pool('lookup', named),
  });
  return createWaysIn(person, page, {
    askToJoin,
    asked,
    blocked: knownPeople.of(page).inRooms,
    loadParts: loadRoomParts.of(page),
  });
});
