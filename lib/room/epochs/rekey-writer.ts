import { randomBytes, toBase64url } from '../../crypto/bytes.ts';
import { encryptNip44 } from '../../crypto/nip44.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { copySender, encryptToDevice } from '../credentials/seal-keys.ts';
import { capExpirationTag, type Expiry } from '../events/expiration.ts';
import { KINDS } from '../kinds.ts';
import { epochCommitment, isEpoch } from '../room-keys.ts';
import { requireKey, requireKeys, requireSecret } from './epoch-fields.ts';
import { bytesLeft, fitMembers } from './frame-size.ts';

/**
 * A rekey moves the room to its next epoch. It is sealed under the key of the epoch that it ends, and carries the next secret
 * for each device that stays: whoever was removed reads of it, and nothing after it.
 */
export type Rekey = {
  readonly roomId: string;
  readonly authoritySk: Uint8Array;
  /** The epoch that ends, and its key. */
  readonly current: { readonly epoch: number; readonly key: Uint8Array };
  readonly next: { readonly epoch: number; readonly secret: Uint8Array };
  /** The most important first: relays take only so much at once, and devices left out have to ask for the epoch. */
  readonly recipients: readonly RekeyRecipient[];
  /** People, not devices. */
  readonly removed: readonly string[];
  /** Who stays. */
  readonly members?: readonly string[] | undefined;
  /** The admin who asked for it. */
  readonly by?: string | undefined;
  /** Ends the room: the next epoch has no keys for anybody. */
  readonly closed?: boolean | undefined;
  /** Whoever reads it deletes the room as well. */
  readonly destruct?: boolean | undefined;
  /** Made by the calendar: it removes nobody. */
  readonly scheduled?: boolean | undefined;
  /** Lets devices check the secret when somebody else than the authority hands it to them. */
  readonly commit?: boolean | undefined;
  /** The copies are sealed by a key that nobody has afterwards. Boards can't read them. */
  readonly oneTimeSender?: boolean | undefined;
  /** Whole seconds. */
  readonly now: number;
  readonly expiresAt?: Expiry | undefined;
};

export type RekeyRecipient = {
  readonly device: string;
  /** Names the key to which the copy is sealed. Without it, that is the device's own. */
  readonly credential?: NostrEvent | undefined;
};

export const generateEpochSecret = (): Uint8Array => randomBytes(32);

export function encodeRekeyEvent(rekey: Rekey): NostrEvent {
  const { authoritySk, current, next, recipients, by, closed, destruct, scheduled, commit, now, expiresAt } = rekey;
  requireSecret(authoritySk, 'authority secret key');
  requireSecret(next.secret, 'epoch secret');
  const roomId = requireKey(rekey.roomId, 'room id');
  if (!isEpoch(next.epoch)) throw new Error('epoch must be a small non-negative integer');
  if (next.epoch !== current.epoch + 1) throw new Error('a rekey moves the room forward by exactly one epoch');
  const removed = requireKeys(rekey.removed, 'removed participant');
  if (scheduled && (closed || removed.length > 0)) {
    throw new Error('a scheduled rekey removes nobody and does not close the room');
  }
  if (destruct && !closed) throw new Error('only a closing rekey can self-destruct the room');

  const members = rekey.members && requireKeys(rekey.members, 'member participant');
  // the order of the fields is part of the wire
  const body = fitMembers({
    v: 1,
    epoch: next.epoch,
    removed,
    by: by === undefined ? undefined : requireKey(by, 'admin'),
    closed: closed || undefined,
    destruct: destruct || undefined,
    scheduled: scheduled || undefined,
    commit: commit ? epochCommitment(roomId, next.epoch, next.secret) : undefined,
    members: members?.filter((member) => !removed.includes(member)),
    keys: {},
  });
  const sender = copySender(authoritySk, rekey.oneTimeSender && !closed);
  const keys = closed ? {} : sealCopies(next.secret, sender.secretKey, recipients, bytesLeft(body));
  sender.done();
  const tags = [['d', roomId], ['epoch', String(next.epoch)], ...sender.tags];
  const unsigned = {
    kind: KINDS.ROOM_REKEY,
    created_at: now,
    tags: capExpirationTag(tags, expiresAt),
    content: encryptNip44(JSON.stringify({ ...body, keys }), current.key),
  };
  return signEvent(unsigned, authoritySk);
}

/** As many as there is room for. A device named twice gets its copy by the later credential. */
function sealCopies(
  secret: Uint8Array,
  senderSk: Uint8Array,
  recipients: readonly RekeyRecipient[],
  roomLeft: number,
): Readonly<Record<string, string>> {
  const credentials = new Map(
    recipients.map(({ device, credential }) => [requireKey(device, 'recipient device'), credential]),
  );
  const text = JSON.stringify({ v: 1, secret: toBase64url(secret) });
  const copies: [string, string][] = [];
  let left = roomLeft;
  for (const [device, credential] of credentials) {
    const copy = encryptToDevice(text, senderSk, device, credential);
    left -= `"${device}":"${copy}",`.length;
    if (left < 0) break;
    copies.push([device, copy]);
  }
  return Object.fromEntries(copies);
}
