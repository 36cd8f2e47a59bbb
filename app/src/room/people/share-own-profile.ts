import { runAttempt } from '../../../../lib/flow/attempt.ts';
import type { ActingPerson } from '../../account/acting-person.ts';
import type { OpenRoom } from '../../open/open-room.ts';

/**
 * Gives the room the profile that the person has published, with their photo: nobody there has to ask a server for it. Not in a quiet
 * room, whose relays would see when it changes.
 */
export function shareOwnProfile(room: OpenRoom, people: Pick<ActingPerson, 'profileFor' | 'onShown'>): void {
  const { session, access } = room;
  if (access?.policy?.quiet) return;
  let shared: string | null = null;

  const share = () =>
    runAttempt(room, async (attempt) => {
      const profile = await attempt.step(people.profileFor(session.participant));
      const next = profile && `${profile.event.id} ${profile.photo?.sha256}`;
      if (next === null || next === shared) return;
      session.shareProfile(profile);
      shared = next;
    }).catch((error) => console.warn('A profile could not be shared with the room:', error));

  // the photo may come later than the profile, and both may change
  room.onClose(people.onShown(() => void share()));
  void share();
}
