import { isRecord } from '../../check.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, signEvent, tagValue } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { parseJson } from '../../parse-json.ts';
import { capExpirationTag } from '../events/expiration.ts';
import { KINDS } from '../kinds.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';

/** The inviter's statement that an invitation no longer admits anybody. */
export type InvitationRetirement = {
  /** The room itself has ended. Otherwise only its link was replaced. */
  readonly ended: boolean;
  /** The members' devices delete the room, too. */
  readonly destruct: boolean;
};

export const ROOM_ENDED_MESSAGE = 'this room was ended by the person who started it';

type NoticeTerms = Partial<InvitationRetirement> & {
  /** The event is not needed after the room's end. */
  readonly now: Seconds;
  readonly endsAt?: Seconds | undefined;
};

/** Delegates can admit people, but only the inviter can end the invitation. */
export function encodeInvitationRetirement({
  invitation,
  inviterSk,
  ...terms
}: NoticeTerms & { readonly invitation: RoomInvitation; readonly inviterSk: Uint8Array }): NostrEvent {
  if (publicKeyOf(inviterSk) !== invitation.inviter) {
    throw new Error('only the root inviter can retire an invitation');
  }
  return signNotice(deriveInvitationId(invitation), inviterSk, terms);
}

/** The statement that the room itself has ended, for members who entered by a link that its authority cannot retire. */
export const encodeRoomEnd = ({
  roomId,
  authoritySk,
  ...terms
}: Omit<NoticeTerms, 'ended'> & { readonly roomId: string; readonly authoritySk: Uint8Array }): NostrEvent =>
  signNotice(roomId, authoritySk, { ...terms, ended: true });

function signNotice(about: string, sk: Uint8Array, { now, endsAt, ended = false, destruct = false }: NoticeTerms) {
  if (destruct && !ended) throw new Error('only an ended room can self-destruct');
  const tags = capExpirationTag([['d', about]], endsAt);
  const content = JSON.stringify({ v: 1, ended: ended || undefined, destruct: destruct || undefined });
  return signEvent({ kind: KINDS.INVITATION_RETIREMENT, created_at: now, tags, content }, sk);
}

export const decodeInvitationRetirementNotice = (
  event: NostrEvent,
  invitation: RoomInvitation,
): InvitationRetirement | null => readNotice(event, deriveInvitationId(invitation), invitation.inviter);

export function decodeRoomEnd(
  event: NostrEvent,
  { roomId, authority }: { readonly roomId: string; readonly authority: string },
): InvitationRetirement | null {
  const notice = readNotice(event, roomId, authority);
  return notice?.ended ? notice : null;
}

function readNotice(event: NostrEvent, about: string, by: string): InvitationRetirement | null {
  if (event.kind !== KINDS.INVITATION_RETIREMENT || event.pubkey !== by) return null;
  if (tagValue(event, 'd') !== about || !verifyEventUncached(event)) return null;
  const notice = parseJson(event.content);
  if (!isRecord(notice) || notice.v !== 1) return null;
  const ended = notice.ended === true;
  return { ended, destruct: ended && notice.destruct === true };
}

/** The link no longer opens the room, whoever answers. */
export class RetiredInvitationError extends Error {
  override readonly name = 'RetiredInvitationError';
  readonly retirement: InvitationRetirement;

  constructor(retirement: InvitationRetirement) {
    super(retirement.ended ? ROOM_ENDED_MESSAGE : 'this room invitation has been retired');
    this.retirement = retirement;
  }
}

export const retirementError = (retirement: InvitationRetirement): Error => new RetiredInvitationError(retirement);
