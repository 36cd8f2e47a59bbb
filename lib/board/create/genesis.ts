import { toBase64url, wipe } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { deriveEpoch } from '../../session/kit.ts';
import { prepareBoardInvitation } from '../keeper/invitation.ts';
import { signBoardRecord } from '../keeper/sign-record.ts';
import { issueSubKeyCertificate } from '../keys/signing-keys.ts';
import { isSavedName, type SavedBoard } from '../saved-list/board-list.ts';
import type { KeeperRow } from '../store/keeper-rows.ts';

export type GenesisParts = {
  readonly boardId: string;
  readonly name?: string | undefined;
  /** Whole seconds. All of it dates from then. */
  readonly created: number;
  readonly keeper: string;
  /** The person's word for this device. */
  readonly credential: NostrEvent;
  readonly authoritySecretKey: Uint8Array;
  readonly epochZeroSecret: Uint8Array;
  readonly deviceSecretKey: Uint8Array;
  readonly relays: readonly string[];
  readonly servers: readonly string[];
  /** What stands before the "#" of the board's link. */
  readonly linkBase: string;
};

export type Genesis = Omit<NonNullable<KeeperRow['creation']>, 'phase'> & {
  readonly savedBoard: SavedBoard;
  /** This device's word for its key on the board. */
  readonly certificate: NostrEvent;
};

/** Signs what a board begins with, beside its content. Nothing of it has left this device. */
export async function signGenesis(parts: GenesisParts): Promise<Genesis> {
  const { boardId, name, created, keeper, credential, authoritySecretKey, epochZeroSecret, deviceSecretKey } = parts;
  const { relays, servers, linkBase } = parts;
  const current = { epoch: 0, secret: epochZeroSecret };
  const epoch = deriveEpoch(current);
  const { link, invitation, welcome } = prepareBoardInvitation({
    authoritySecretKey,
    roomId: epoch.id,
    boardId,
    created,
    checkpoint: null,
    current,
    base: linkBase,
    relays,
    at: created,
  });
  const { cert: certificate, signingSubKey } = await issueSubKeyCertificate(
    { boardId, epoch, deviceSecretKey },
    credential,
    created,
  );
  wipe(signingSubKey);
  const { outer } = signBoardRecord({
    body: {
      v: 1,
      b: boardId,
      e: 0,
      seq: 0,
      prev: null,
      created,
      keeper,
      mode: 'link',
      members: [{ p: keeper, since: created, via: 'creator' }],
      keep: [],
      frozen: null,
      invite: link,
      relays,
      servers,
      grace: null,
    },
    authoritySecretKey,
    deviceSecretKey,
    epoch,
    credential,
    certificate,
    at: created,
  });
  const { v, bearer, inviter } = invitation;
  const savedBoard: SavedBoard = {
    boardId,
    created,
    membership: {
      v: 1,
      roomId: epoch.id,
      authority: publicKeyOf(authoritySecretKey),
      current: { epoch: 0, secret: toBase64url(epochZeroSecret) },
      invitation: { v, bearer: toBase64url(bearer), inviter },
      authorityKey: toBase64url(authoritySecretKey),
    },
    winningRekeyId: null,
    relays,
    ...(isSavedName(name) && { name }),
  };
  return { invitationLink: link, welcomeEvent: welcome, recordEvent: outer, savedBoard, certificate };
}
