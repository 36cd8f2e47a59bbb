import { invitationAuthority } from '../../../../lib/room/invitations/invitation.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { madeHere } from './keeper-key.ts';
import { createLink } from './new-link.ts';

/** For somebody whose right to let others in has run out: this device lets in whoever comes with the new link. */
export async function makeOwnLink(room: OpenRoom): Promise<string> {
  const { access, person } = room;
  if (!access?.invitation) throw new Error('This room has no invitation that could be made anew.');
  const made = madeHere(person.records, invitationAuthority(access.invitation));
  createLink(room, access, { persistent: false, inviterSk: made?.inviterSk ?? null }).use();
  return 'This device has its own link now. Share it, and keep the room open here so it can let people in.';
}
