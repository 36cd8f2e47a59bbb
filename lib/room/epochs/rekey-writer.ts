import { randomBytes, toBase64url } from '../../crypto/bytes.ts';
import { encryptNip44 } from '../../crypto/nip44.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { copySender, encryptToDevice } from '../credentials/seal-keys.ts';
import { capExpirationTag, type Expiry } from '../events/expiration.ts';
import { KINDS } from '../kinds.ts';
import { deriveEpoch, epochCommitment, isEpoch } from '../room-keys.ts';
import { requireKey, requireKeys, requireSecret } from './epoch-fields.ts';
import { bytesLeft, fitMembers, fitRemoved, PERSON_BYTES } from './frame-size.ts';
import { newcomerTag } from './newcomer-notice.ts';

/**
 * A rekey moves the room to its next epoch. It is sealed with the key of the epoch that it ends, and has the next secret for
 * each device that stays: removed people can read the rekey, and nothing after it.
 */
export type Rekey = {
  readonly roomId: string;
  readonly authoritySk: Uint8Array;
  /** The epoch that ends, and its key. */
  readonly current: { readonly epoch: number; readonly key: Uint8Array };
  readonly next: { readonly epoch: number; readonly secret: Uint8Array };
  /**
   * The most important devices first. Relays accept only a limited size, and devices that are left out have to ask for the
   * epoch.
   */
  readonly recipients: readonly RekeyRecipient[];
  /** The keys of people, not of devices. */
  readonly removed: readonly string[];
  /**
   * The people whom earlier rekeys have removed, the latest first: there is room for 50 to 150 of them. With them, the rekey has a notice for
   * newcomers.
   */
  readonly removedBefore?: readonly string[] | undefined;
  /** The people who stay. */
  readonly members?: readonly string[] | undefined;
  /** The admin who asked for the removal. */
  readonly by?: string | undefined;
  /** Ends the room: no device gets keys for the next epoch. */
  readonly closed?: boolean | undefined;
  /** Devices that read this delete the room as well. */
  readonly destruct?: boolean | undefined;
  /** A regular change of the key that removes no member. */
  readonly scheduled?: boolean | undefined;
  /** Lets devices check the secret when another member passes it on. */
  readonly commit?: boolean | undefined;
  /** The copies are sealed by a key that is thrown away afterwards. Boards cannot read them. */
  readonly oneTimeSender?: boolean | undefined;
  readonly now: Seconds;
  readonly expiresAt?: Expiry | undefined;
};

export type RekeyRecipient = {
  readonly device: string;
  /** Names the key for which the copy is sealed. Without it, that is the device's own key. */
  readonly credential?: NostrEvent | undefined;
};

/** For the first two recipients: the device that changes the key, and the room's authority. */
const FIRST_COPIES_BYTES = 512;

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
  // the order of the fields is part of the wire format
  const lists = {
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
  };
  const fitting = fitMembers(lists, FIRST_COPIES_BYTES + 2 * PERSON_BYTES);
  const before = rekey.removedBefore && !closed && fitRemoved(rekey.removedBefore, bytesLeft(fitting) / 4);
  const body = before ? { ...fitting, before: requireKeys(before, 'removed participant') } : fitting;
  const sender = copySender(authoritySk, rekey.oneTimeSender && !closed);
  const keys = closed ? {} : sealCopies(next.secret, sender.secretKey, recipients, bytesLeft(body));
  sender.done();
  const content = encryptNip44(JSON.stringify({ ...body, keys }), current.key);
  const forNewcomers = before ? [newcomerTag(content, current, deriveEpoch(next))] : [];
  const tags = [['d', roomId], ['epoch', String(next.epoch)], ...sender.tags, ...forNewcomers];
  const unsigned = { kind: KINDS.ROOM_REKEY, created_at: now, tags: capExpirationTag(tags, expiresAt), content };
  return signEvent(unsigned, authoritySk);
}

/** Seals as many copies as fit. A device that is listed twice gets its copy by the later credential. */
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
