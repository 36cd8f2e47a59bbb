import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { invitationOf } from '../../../../lib/home-node/any-link.ts';
import { invitationAuthority } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { idOfOwnInvitation, invitationOwner, keptAdmission } from '../../records/kept-admissions.ts';
import { loadSavedRoom, recordOfRoom } from '../../records/saved-room.ts';
import { partsOf } from '../../records/stores.ts';

const REPLACED_ELSEWHERE =
  'This link was replaced in another tab, so it no longer lets anybody new in. The room itself carries on as it was.';

/** Another window, or another device of the account, may give the room another link while it is open here. */
export function followLink(room: OpenRoom): void {
  const { records } = room.person;
  const hear = ({ key, newValue }: StorageEvent) => {
    const { name } = partsOf(key ?? '');
    const { invitation = null } = room.access ?? {};
    if (name === recordOfRoom(room.session.roomId)) takeListedLink(room);
    if (!invitation || newValue !== null || idOfOwnInvitation(name) !== deriveInvitationId(invitation)) return;
    // another persona may have had the same one
    if (!room.access?.inviterSk || invitationOwner(records, invitation)) return;
    room.changeLink(room.link, { invitation, inviterSk: null });
    room.say({ kind: 'problem', text: REPLACED_ELSEWHERE });
  };
  room.page.window.addEventListener('storage', hear, { signal: room.signal });
  takeListedLink(room);
}

/** Makes the link in the list the room's own. */
export function takeListedLink(room: OpenRoom): void {
  const { access, person, session } = room;
  const { records } = person;
  const link = loadSavedRoom(records, session.roomId)?.link;
  const invitation = link === undefined || link === room.link ? null : invitationOf(link);
  // where the owner lets people in by hand, another link comes with another key
  if (!link || !invitation || invitation.ownerApprovedRoom !== undefined || access?.approved) return;
  // earlier versions let links of other members into the list
  if (access?.invitation && invitationAuthority(access.invitation) !== invitationAuthority(invitation)) return;
  const kept = keptAdmission(records, invitation, nowSeconds(room.page.clock));
  room.changeLink(link, {
    invitation,
    inviterSk: invitationOwner(records, invitation)?.inviterSk ?? null,
    delegate: kept?.delegate,
  });
}
