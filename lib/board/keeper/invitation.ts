import { toHex, utf8 } from '../../crypto/bytes.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import {
  decodeEpochInvitation,
  type EpochInvitation,
  encodeEpochInvitationLink,
  parseEpochInvitationLink,
  prepareEpochInvitation,
} from '../../session/kit.ts';
import { isThisComputer } from '../../this-computer.ts';
import { buildInvitationMetadata, type InvitationMetadata, parseInvitationMetadata } from '../link/metadata.ts';
import { type BoardRecordBody, MAX_INVITE_BYTES } from '../record/check-record.ts';

export type BoardInvitationParts = InvitationMetadata & {
  readonly authoritySecretKey: Uint8Array;
  readonly roomId: string;
  readonly current: { readonly epoch: number; readonly secret: Uint8Array };
  /** What stands before the "#" of the link. */
  readonly base: string;
  readonly relays: readonly string[];
  /** The invitation that ends with the new one. */
  readonly previous?: EpochInvitation | undefined;
  /** Whole seconds. */
  readonly at: number;
};

export type BoardInvitation = {
  readonly link: string;
  readonly invitation: EpochInvitation;
  /** The event that relays are to hold under the link, and the end of the link before, if that ends. Both are still to be published. */
  readonly welcome: NostrEvent;
  readonly retirement?: NostrEvent;
};

const MAX_BASE_BYTES = 512;

/** Makes a new link to a board. */
export function prepareBoardInvitation(parts: BoardInvitationParts): BoardInvitation {
  const { authoritySecretKey, roomId, current, relays, previous, at } = parts;
  const base = checkInvitationBase(parts.base);
  const { invitation, welcome, retirement } = prepareEpochInvitation({
    authoritySk: authoritySecretKey,
    roomId,
    current,
    previous,
    now: at,
    app: buildInvitationMetadata(parts),
  });
  const link = linkWithin(base, invitation, relays);
  // there would be no telling why a link opens nothing, and the link before it ends now
  const opened = decodeEpochInvitation(welcome, parseEpochInvitationLink(link).invitation);
  if (!opened || opened.current.epoch !== current.epoch || toHex(opened.current.secret) !== toHex(current.secret)) {
    throw new Error('Prepared invitation does not round-trip to the owned epoch');
  }
  parseInvitationMetadata(opened.app, current.epoch, at);
  return { link, invitation, welcome, ...(retirement && { retirement }) };
}

/**
 * The board's present link, as the keeper hands it out. A board that moves keeps its invitation: only the relays in the link are others, as
 * the earlier ones may have closed down.
 */
export function currentInviteLink({ invite, relays }: Pick<BoardRecordBody, 'invite' | 'relays'>): string {
  return linkWithin(invite.slice(0, invite.indexOf('#')), parseEpochInvitationLink(invite).invitation, relays);
}

/** Makes a link of the length that records can hold. One relay in it is enough to find the board: the record names all. */
export function linkWithin(base: string, invitation: EpochInvitation, relays: readonly string[]): string {
  for (let count = relays.length; count > 0; count--) {
    const link = encodeEpochInvitationLink(base, { invitation, relays: relays.slice(0, count) });
    if (utf8(link).length <= MAX_INVITE_BYTES) return link;
  }
  throw new Error('No relay fits into the link to the board');
}

export function checkInvitationBase(base: string): string {
  const isPlain = utf8(base).length <= MAX_BASE_BYTES && !/[#?]/.test(base) && URL.canParse(base);
  const url = isPlain ? new URL(base) : null;
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isThisComputer(url.hostname));
  if (!isSafe || url.username || url.password) throw new Error('Invalid invitation base URL');
  return url.href;
}
