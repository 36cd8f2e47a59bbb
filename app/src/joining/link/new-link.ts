import { wipe } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createRoomInvitation, type RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { encodeShareFragment } from '../../open/share-fragment.ts';
import {
  dropInvitationOwner,
  dropKeptAdmission,
  keepAdmission,
  writeInvitationOwner,
} from '../../records/kept-admissions.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import { madeHere } from './keeper-key.ts';

/** Another link to an open room. This device can serve, renew and end it from the beginning. It is used or dropped, once. */
export interface NewLink {
  readonly invitation: RoomInvitation;
  readonly inviterSk: Uint8Array;
  /** It is the room's link from now on. */
  use(): void;
  /** Nobody has got it. */
  drop(): void;
}

export type NewLinkParts = {
  readonly persistent: boolean;
  /** Of whom the invitation is, or null for somebody who has not invited anybody yet. */
  readonly inviterSk: Uint8Array | null;
};

export function createLink(room: OpenRoom, before: RoomAccess, parts: NewLinkParts): NewLink {
  const { records } = room.person;
  const { clock, linkBase } = room.page;
  const { roomId, secret: roomSecret, authority, endsAt, destruct } = before;
  const { invitation: made, inviterSk } = createRoomInvitation(parts.persistent, parts.inviterSk ?? undefined);
  const invitation = authority === null || authority === made.inviter ? made : { ...made, authority };

  // a key that came with the account is good only while the account is here, so no record of this device may hold it
  const isAccounts = parts.inviterSk !== null && !before.inviterSk && !madeHere(records, made.inviter);
  const kept = { roomSecret, ends: endsAt ?? undefined, destruct: destruct || undefined };
  const now = nowSeconds(clock);
  if (isAccounts) keepAdmission(records, invitation, kept, now);
  else writeInvitationOwner(records, invitation, { ...kept, inviterSk }, now);

  function drop(): void {
    wipe(inviterSk);
    if (isAccounts) dropKeptAdmission(records, invitation);
    else dropInvitationOwner(records, invitation);
  }

  return {
    invitation,
    inviterSk,
    use() {
      const saved = loadSavedRoom(records, roomId);
      // ended or forgotten meanwhile
      if (!saved || saved.endedAt !== undefined) return drop();
      const { openedAt, name = null } = saved;
      const link = `${linkBase}#${encodeShareFragment({ ...before, invitation, name: name ?? before.name })}`;
      rememberRoom(records, { roomId, link, openedAt, name });
      if (room.current()) room.changeLink(link, { invitation, inviterSk: isAccounts ? null : inviterSk.slice() });
      wipe(inviterSk);
    },
    drop,
  };
}
