import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import type { ParticipantPhotos } from '../../pictures/participant-photos.ts';

/** How the people of a room look to this person. No server is asked for any of it. */
export type RoomPhotos = {
  /** The photo that was set for them here, or else the one that they share with the room. */
  of(participant: string): StillImage | null;
  setHere(participant: string): StillImage | null;
  /** Null takes away what was set here. Throws the sentence to show. */
  set(participant: string, photo: StillImage | null): void;
  /** The listener is also told of members who come and go, and of changed names. */
  onChange(listener: () => void): () => void;
};

export function createRoomPhotos(
  { participant: me, profileOf, onChange }: Pick<RoomSession, 'participant' | 'profileOf' | 'onChange'>,
  photos: ParticipantPhotos,
  onNames: RoomPhotos['onChange'] = () => () => {},
): RoomPhotos {
  const setHere = (participant: string) => photos.get(me, participant);
  return {
    of: (participant) => setHere(participant) ?? profileOf(participant)?.photo ?? null,
    setHere,
    set: (participant, photo) => photos.save(me, participant, photo),
    onChange(listener) {
      const endings = [onChange(listener), photos.onChange(listener), onNames(listener)];
      return () => {
        for (const end of endings) end();
      };
    },
  };
}
