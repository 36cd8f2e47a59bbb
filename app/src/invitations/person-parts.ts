import { part } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import { whileSignedIn } from '../account/while-signed-in.ts';
import { waysIn } from '../joining/person-parts.ts';
import { destinations } from '../open/page-parts.ts';
import { pageAround } from '../open/person-parts.ts';
import { knownPeople, peopleInbox, peopleOffers, peoplePictures } from '../people/page-parts.ts';
import { commandsOnScreen } from '../room/page-parts.ts';
import { drawings, listOfRooms } from '../rooms/person-parts.ts';
import { connectPrivateChats } from './connect-private-chats.ts';
import { offerPrivateChats } from './offer-private-chats.tsx';

/** Where the person writes to one other each. `current` is null for a visitor. */
export const privateChats = part('private chats', (person: Person) => {
  const page = pageAround.of(person);
  const known = knownPeople.of(page);
  const list = listOfRooms.of(person);
  const inRoom = commandsOnScreen.of(page);
  return whileSignedIn(person, (signedIn) => {
    const chats = connectPrivateChats(signedIn, page, { inbox: peopleInbox.of(page), known, list });
    offerPrivateChats(signedIn, page, {
      chats,
      ways: waysIn.of(person),
      list,
      onRooms: drawings.of(person).add,
      known: known.inRooms.known,
      offers: peopleOffers.of(page),
      showChats: () => destinations.of(page).showDestination('chats'),
      inShownRoom: {
        joinCall: (choices) => inRoom.current?.joinCall(choices),
        compareWords: (participant, name) => inRoom.current?.compareWords(participant, name),
        inviteToRoom: (participant, name) => inRoom.current?.inviteToRoom(participant, name),
      },
      looksOf(pubkey) {
        const address = known.pictureOf(pubkey);
        return { name: known.nameOf(pubkey), picture: address ? peoplePictures.of(page).at(address) : null };
      },
      block: async (pubkey) => known.current?.blocks.block(pubkey),
    });
    return chats;
  });
});
