import { wipe } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { areOnThisComputer } from '../../../../lib/nostr/relay-url.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { encodeShareFragment } from '../../open/share-fragment.ts';
import { linkEndText } from '../../room/endings/end-texts.ts';
import { asksBeforeLettingIn } from '../letting-in/knock-setting.ts';
import type { LinkChange } from '../link/link-changes.ts';
import { linkKey, responderOf } from '../link/link-rights.ts';
import { HOST_LETS_IN, LINK_OVER, whoLetsIn } from './who-lets-in.ts';

export type InviteModel = {
  /** Null once it has ended: this device can make no other. */
  readonly link: string | null;
  /** The room's relays can't be reached from anywhere else. */
  readonly isOnThisComputer: boolean;
  readonly whoLetsIn: string;
  /** Null where the room lasts. */
  readonly ends: string | null;
  /** Whether guests wait until the person has let them in. Null where that is not theirs to choose. */
  readonly asks: boolean | null;
  /** Whether the link was made here, and a short code can stand for it. */
  readonly mayHaveCode: boolean;
  /** What this person can do about the link. */
  readonly changes: readonly LinkChange[];
};

export function inviteModel(room: OpenRoom, access: RoomAccess): InviteModel {
  const { person, page, session } = room;
  const { invitation, roomId } = access;
  const isPersonal = invitation !== null && !invitation.persistent && invitation.ownerApprovedRoom === undefined;
  const canAnswer = responderOf(access, nowSeconds(page.clock)) !== null;
  const isOwn = hasLinkKey(room);
  const can: Readonly<Record<LinkChange, boolean>> = {
    own: isPersonal && !canAnswer,
    keepOpen: isPersonal && session.keepsRoom,
    replace: !access.node && invitation?.ownerApprovedRoom === undefined && isOwn,
  };
  return {
    link: access.isLinkOver ? null : access.node ? room.link : `${page.linkBase}#${encodeShareFragment(access)}`,
    isOnThisComputer: areOnThisComputer(access.relays),
    whoLetsIn: access.isLinkOver ? LINK_OVER : access.node ? HOST_LETS_IN : whoLetsIn(invitation, canAnswer),
    ends: linkEndText(access.endsAt, access.destruct),
    asks: isPersonal && canAnswer ? asksBeforeLettingIn(person.records, roomId, invitation) : null,
    mayHaveCode: page.codeService !== undefined && isOwn && !access.isLinkOver,
    changes: (Object.keys(can) as LinkChange[]).filter((change) => can[change]),
  };
}

function hasLinkKey(room: OpenRoom): boolean {
  const key = linkKey(room);
  wipe(key);
  return key !== null;
}
