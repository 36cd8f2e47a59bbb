import { part } from '../../../../lib/flow/parts.ts';
import { roomCall } from '../../calls/room-parts.ts';
import type { Writer } from '../../conversation/log/message-row.tsx';
import type { OpenRoom } from '../../open/open-room.ts';
import { actingPerson } from '../../open/page-parts.ts';
import { knownPeople } from '../../people/page-parts.ts';
import { keyChecks } from '../checks/room-parts.ts';
import { meetingElsewhere } from '../host.ts';
import { openParticipantCard } from './participant-card.tsx';
import { photosOfOthers } from './person-parts.ts';
import { createRoomPhotos } from './room-photos.ts';
import { shareOwnProfile } from './share-own-profile.ts';

export const roomPhotos = part('photos of a room', ({ session, person, page }: OpenRoom) =>
  createRoomPhotos(session, photosOfOthers.of(person), knownPeople.of(page).onNames),
);

/** The room gets the profile that the person has published. */
export const ownProfile = (room: OpenRoom): void => shareOwnProfile(room, actingPerson.of(room.page));

/** A participant's Nostr address, once its domain has confirmed it. No server is asked for it. */
export const addressIn =
  ({ page }: OpenRoom) =>
  (participant: string): string | null =>
    knownPeople.of(page).current?.profiles.of(participant)?.nip05 ?? null;

/** Shows who a participant is, and what the person can do about them. */
export function showPerson(room: OpenRoom, writer: Writer): void {
  const { messagePrivately, messageQuietly, inviteToRoom } = meetingElsewhere.of(room);
  openParticipantCard(
    room,
    {
      photos: roomPhotos.of(room),
      volumesFor: roomCall.of(room).volumesFor,
      checks: keyChecks.of(room),
      cardOf: (participant) => knownPeople.of(room.page).current?.cards.find(participant) ?? null,
      addressOf: addressIn(room),
      messagePrivately,
      messageQuietly,
      inviteToRoom,
    },
    writer,
  );
}
