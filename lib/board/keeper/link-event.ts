import type { NostrEvent } from '../../nostr/event.ts';
import { encodeEpochInvitation, parseEpochInvitationLink } from '../../session/kit.ts';
import { buildInvitationMetadata, type EpochCheckpoint } from '../link/metadata.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import type { EpochRow } from '../store/epoch-rows.ts';
import { encodeApprovalDescriptor } from '../wire/approval-messages.ts';

export type LinkEventParts = {
  readonly body: Pick<BoardRecordBody, 'b' | 'created' | 'mode' | 'invite'>;
  readonly authoritySecretKey: Uint8Array;
  /** The id of the board's first epoch. */
  readonly roomId: string;
  readonly current: { readonly epoch: number; readonly secret: Uint8Array };
  readonly checkpoint: EpochCheckpoint | null;
  /** Whole seconds. */
  readonly at: number;
};

/** What the relays hold under the board's link. It opens the board, or tells that one has to ask. */
export function signLinkEvent(parts: LinkEventParts): NostrEvent {
  const { body, authoritySecretKey, roomId, at } = parts;
  const { b: boardId, created, mode, invite } = body;
  if (mode === 'link') return signWelcome(parts);
  const { invitation } = parseEpochInvitationLink(invite);
  return encodeApprovalDescriptor({
    invitation,
    authoritySecretKey,
    descriptor: { boardId, roomId, created },
    at,
  });
}

/** Signs the event that opens the board to everyone with the link. */
export const signWelcome = ({
  body,
  authoritySecretKey,
  roomId,
  current,
  checkpoint,
  at,
}: LinkEventParts): NostrEvent =>
  encodeEpochInvitation({
    invitation: parseEpochInvitationLink(body.invite).invitation,
    authoritySk: authoritySecretKey,
    roomId,
    current,
    app: buildInvitationMetadata({ boardId: body.b, created: body.created, checkpoint }),
    now: at,
  });

export const checkpointOf = ({ winnerId, rekeyCreatedAt }: EpochRow): EpochCheckpoint | null =>
  winnerId && rekeyCreatedAt !== undefined ? { winningRekeyId: winnerId, rekeyCreatedAt } : null;
