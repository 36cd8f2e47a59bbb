import { hasExactly, isWholeNumber } from '../../check.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import {
  decodeEpochInvitation,
  deriveEpoch,
  type EpochInvitation,
  type EpochKey,
  encodeEpochInvitationLink,
  prepareEpochInvitation,
} from '../../session/kit.ts';
import { isBoardId } from '../keys/scope.ts';

/** What a board's link leads to: the key of its first epoch. */
export type BoardWelcome = {
  readonly boardId: string;
  /** Whole seconds. */
  readonly created: number;
  readonly authority: string;
  readonly keys: EpochKey;
  /** What they come from. */
  readonly secret: Uint8Array;
};

const SKEW_SECONDS = 300;

const NEWER_KEY = 'This board has a new key since, which this version of Quendle cannot open yet.';
const NO_BOARD = 'Invitation does not identify a valid Plosket board';

type InvitationParts = {
  readonly authoritySecretKey: Uint8Array;
  readonly epochSecret: Uint8Array;
  readonly boardId: string;
  readonly created: number;
};

export function inviteToBoard({ authoritySecretKey, epochSecret, boardId, created }: InvitationParts) {
  const { invitation, welcome } = prepareEpochInvitation({
    authoritySk: authoritySecretKey,
    roomId: deriveEpoch({ epoch: 0, secret: epochSecret }).id,
    current: { epoch: 0, secret: epochSecret },
    now: created,
    app: { boardId, created },
  });
  return {
    welcome,
    linkOver: (base: string, relays: readonly string[]) => encodeEpochInvitationLink(base, { invitation, relays }),
  };
}

/** Null for an event that does not belong to the invitation. Throws when it leads to no board that can be entered. */
export function readBoardWelcome(event: NostrEvent, invitation: EpochInvitation, now: number): BoardWelcome | null {
  const opened = decodeEpochInvitation(event, invitation);
  if (!opened) return null;
  const { authority, current, app } = opened;
  if (current.epoch > 0) throw new Error(NEWER_KEY);
  const { boardId, created } = app ?? {};
  const isBoard = app && hasExactly(app, ['boardId', 'created']) && isBoardId(boardId) && isWholeNumber(created);
  if (!isBoard || created < 0 || created > now + SKEW_SECONDS) throw new Error(NO_BOARD);
  return { boardId, created, authority, keys: deriveEpoch(current), secret: current.secret };
}
