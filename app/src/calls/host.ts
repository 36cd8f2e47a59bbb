import { offer } from '../../../lib/flow/parts.ts';
import type { OpenConversation } from '../conversation/open-conversation.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { ChatOpening, PeopleChecks, PeoplePhotos } from './call-people.ts';
import type { RoomRelays } from './connections/room-relays.ts';
import type { JoinChoices } from './join-choices.ts';
import type { RoomMeetingNeeds } from './meeting/room-meeting.ts';
import type { ShowCallNeeds } from './show-call.ts';

/** What calls use of the room around them. */
type RoomAroundCall = Pick<RoomMeetingNeeds, 'sayToRoom' | 'note'> &
  Pick<ShowCallNeeds, 'invite' | 'board'> & {
    readonly photos: PeoplePhotos;
    readonly checks: PeopleChecks;
    /** The conversation in which the person writes now. */
    shown(): Pick<OpenConversation, 'conversation' | 'files'>;
    /** The title of the room, with its projects. */
    title(): string;
  };

export const roomAroundCall = offer<OpenRoom, RoomAroundCall>('what calls use of their room');

/** Relays for calls that members of the room run. */
export const memberRelays = offer<OpenRoom, RoomRelays>('call relays of members');

/** What the person has chosen at the door. Null where they came in without a question. */
export const choicesAtDoor = offer<OpenRoom, JoinChoices | null>('choices at the door');

export const openingOfChat = offer<OpenRoom, ChatOpening>('whether a private chat was opened');
