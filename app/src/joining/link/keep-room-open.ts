import type { OpenRoom } from '../../open/open-room.ts';
import { listsForLink } from '../../room/facts/lists-for-link.ts';
import { keeperKey } from './keeper-key.ts';
import { createLink } from './new-link.ts';
import { publishGroupInvitation } from './publish-group-invitation.ts';

/** Gives the room a link by which people come in also while nobody is there. Whoever has the one before is still let in by hand. */
export async function makeRoomPersistent(room: OpenRoom): Promise<string> {
  const { access, person, session, transport, page } = room;
  const key = access && keeperKey(person.records, session.participant, access);
  if (!key) throw new Error('Only the browser that opened this room can keep it open.');
  const { secret, relays } = access;
  const link = createLink(room, access, { persistent: true, inviterSk: key });
  try {
    const { invitation, inviterSk } = link;
    await publishGroupInvitation(
      { invitation, inviterSk, secret, ...listsForLink(person.records, session.roomId, relays) },
      { transport, clock: page.clock },
    );
  } catch (error) {
    link.drop();
    throw error;
  }
  link.use();
  return 'This room now stays open. Share the updated invite link; the old temporary link still needs somebody online.';
}
