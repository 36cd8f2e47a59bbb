import { toBase64url, wipe } from '../../crypto/bytes.ts';
import { decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, readEvent, signEvent, tagValue } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { parseJson } from '../../parse-json.ts';
import { decryptFromSender, encryptToDevice } from '../credentials/seal-keys.ts';
import { capExpirationTag, type Expiry } from '../events/expiration.ts';
import { constantTimeHexEquals, hexEquals } from '../hex.ts';
import { ROOM_EVENT_KINDS as KINDS } from '../kinds.ts';
import { deriveEpoch, deriveMemberEpochRequestKey, type EpochKey, epochCommitment, isEpoch } from '../room-keys.ts';
import { isTimely, openBody, readKeys, readSecret, requireKey, requireSecret, sortKeys } from './epoch-fields.ts';
import type { EpochGrant } from './epoch-request-wire.ts';
import { bytesLeft } from './frame-size.ts';
import {
  type AskingDevice,
  type Introduction,
  type IntroductionCheck,
  introduce,
  readIntroduction,
} from './introduction.ts';
import { decodeNewcomerNotice } from './newcomer-notice.ts';
import { isForgottenBefore } from './past-epochs.ts';
import { decodeRekeyNotice, type RekeyNotice, type RekeySource } from './rekey-reader.ts';

/**
 * Any member can pass on the epochs that a device missed: each secret with the rekey by which the authority opened its epoch.
 * The device checks secrets and rekeys against each other, so it has to trust only the authority. A member who lacks the first of
 * these epochs begins with a later one, whose rekey has a notice for newcomers.
 */

/** An asking device, and the epoch that it has. */
export type MemberEpochRequest = AskingDevice & {
  readonly have: number;
  /** The ids of later rekeys that it has from relays. Null for earlier versions, which need whole rekeys in the sealed part of a grant. */
  readonly seen: readonly string[] | null;
};

/** One epoch: its secret and the rekey that opened it. */
export type EpochLink = { readonly epoch: number; readonly secret: Uint8Array; readonly rekey: NostrEvent };

export const MOST_EPOCHS_GRANTED = 32;
/** The longest rekey has 56,000 bytes. Many relays refuse frames of more than 65,536, and the rest of a grant needs 6,000 at most. */
const LONGEST_REKEYS = 59_000;

export function encodeMemberEpochRequest(
  request: Introduction & Pick<MemberEpochRequest, 'have' | 'seen'> & { readonly expiresAt?: Expiry | undefined },
): NostrEvent {
  const { roomId, roomKey, deviceSk, have, seen, now, expiresAt } = request;
  if (!isEpoch(have)) throw new Error('have must be a small non-negative integer');
  const content = JSON.stringify({ ...introduce(request), have, seen });
  const unsigned = {
    kind: KINDS.MEMBER_EPOCH_REQUEST,
    created_at: now,
    tags: capExpirationTag([['d', roomId]], expiresAt),
    content: encryptNip44(content, deriveMemberEpochRequestKey(roomKey)),
  };
  return signEvent(unsigned, deviceSk);
}

export function decodeMemberEpochRequest(
  event: NostrEvent,
  check: Omit<IntroductionCheck, 'legacyParticipants'>,
): MemberEpochRequest | null {
  if (event.kind !== KINDS.MEMBER_EPOCH_REQUEST || !hexEquals(tagValue(event, 'd') ?? '', check.roomId)) return null;
  if (!isTimely(event, check.now) || !verifyEventUncached(event)) return null;
  const body = openBody(() => decryptNip44(event.content, deriveMemberEpochRequestKey(check.roomKey)));
  if (!body || !isEpoch(body.have)) return null;
  const asking = readIntroduction(event, body, check);
  return asking && { ...asking, have: body.have, seen: readKeys(body.seen) };
}

/**
 * Null when the grant is larger than relays accept. Rekeys that the device has seen are only named. The others stand beside the sealed part:
 * relays may see them, and sealed, those of large rooms would be too long.
 */
export function encodeMemberEpochGrant(grant: {
  readonly roomId: string;
  readonly device: string;
  /** The id of the request. */
  readonly request: string;
  readonly seen: MemberEpochRequest['seen'];
  /** Consecutive epochs. */
  readonly links: readonly EpochLink[];
  readonly credential?: NostrEvent | undefined;
  readonly now: Seconds;
  readonly expiresAt?: Expiry | undefined;
}): NostrEvent | null {
  const { request, seen, links, credential, now, expiresAt } = grant;
  const [first] = links;
  if (!first || links.length > MOST_EPOCHS_GRANTED) throw new Error('a member grant carries 1 to 32 epochs');
  if (first.epoch < 1) throw new Error('a member grant never carries epoch 0');
  for (const [index, { epoch, secret }] of links.entries()) {
    requireSecret(secret, 'epoch secret');
    if (epoch !== first.epoch + index) throw new Error('epochs must be consecutive');
  }
  const rekeys = links.map(({ rekey }) => readEvent(rekey));
  const body = {
    v: 1,
    request,
    epoch: first.epoch + links.length - 1,
    secrets: links.map(({ secret }) => toBase64url(secret)),
    rekeys: seen ? rekeys.map((rekey) => rekey?.id) : rekeys,
  };
  const beside = seen ? `\n${JSON.stringify(rekeys.filter((rekey) => rekey && !seen.includes(rekey.id)))}` : '';
  if (bytesLeft(body) < 0 || JSON.stringify(beside).length > LONGEST_REKEYS) return null;

  const device = requireKey(grant.device, 'device pubkey');
  const tags = [
    ['d', requireKey(grant.roomId, 'room id')],
    ['p', device],
  ];
  // a key for this grant alone, so that the member who answers stays unknown
  const senderSk = newSecretKey();
  try {
    const unsigned = {
      kind: KINDS.MEMBER_EPOCH_GRANT,
      created_at: now,
      tags: capExpirationTag(tags, expiresAt),
      content: encryptToDevice(JSON.stringify(body), senderSk, device, credential) + beside,
    };
    return signEvent(unsigned, senderSk);
  } finally {
    wipe(senderSk);
  }
}

export type ExpectedMemberGrant = RekeySource & {
  readonly deviceSk: Uint8Array;
  readonly sealSks: readonly Uint8Array[];
  readonly participant: string;
  /** The ids of this device's latest requests. */
  readonly requests: readonly string[];
  /** The rekeys that this device has from relays. */
  readonly seen: readonly NostrEvent[];
  readonly current: EpochKey;
  /** People who are already known to be removed. */
  readonly removed: Iterable<string>;
  /** The highest epoch that a rekey is known to open. */
  readonly newest?: number | undefined;
  readonly now: Seconds;
};

export function decodeMemberEpochGrant(event: NostrEvent, expected: ExpectedMemberGrant): EpochGrant | null {
  const { roomId, deviceSk, sealSks, requests, seen, current, now } = expected;
  if (event.kind !== KINDS.MEMBER_EPOCH_GRANT || !hexEquals(tagValue(event, 'd') ?? '', roomId)) return null;
  if (!hexEquals(tagValue(event, 'p') ?? '', publicKeyOf(deviceSk))) return null;
  if (!isTimely(event, now) || !verifyEventUncached(event)) return null;

  const [sealed = '', beside = '[]'] = event.content.split('\n');
  const body = openBody(() => decryptFromSender(sealed, event.pubkey, deviceSk, sealSks));
  if (!body || !requests.some((id) => id === body.request)) return null;
  const { epoch, secrets, rekeys } = body;
  if (!Array.isArray(secrets) || !Array.isArray(rekeys) || secrets.length !== rekeys.length) return null;
  if (secrets.length < 1 || secrets.length > MOST_EPOCHS_GRANTED) return null;
  if (!isEpoch(epoch) || epoch < current.epoch + secrets.length) return null;
  const given = parseJson(beside);
  const named = [...seen, ...(Array.isArray(given) ? given.map(readEvent) : [])];
  // earlier versions send whole rekeys in their place
  const whole = rekeys.map((rekey) => named.find((each) => each?.id === rekey) ?? readEvent(rekey));
  return followRekeys(epoch - secrets.length + 1, secrets, whole, event.created_at, expected);
}

/**
 * Each rekey opens with the key of the epoch before. Only the first may have a notice for newcomers instead, and only when
 * members have forgotten the epoch before: otherwise a removed member could keep newcomers from what was said then. The last secret
 * must match the authority's commitment.
 */
function followRekeys(
  first: number,
  secrets: readonly unknown[],
  rekeys: readonly (NostrEvent | null)[],
  givenAt: Seconds,
  { roomId, authority, participant, current, removed, newest = 0 }: ExpectedMemberGrant,
): EpochGrant | null {
  const source = { roomId, authority };
  // relays may have lost the latest rekeys
  const highest = Math.max(newest, first + rekeys.length - 1);
  const steps: { readonly rekey: NostrEvent; readonly notice: RekeyNotice; readonly secret: Uint8Array }[] = [];
  let previous: EpochKey = current;
  for (const [index, rekey] of rekeys.entries()) {
    const epoch = first + index;
    const secret = readSecret(secrets[index]);
    if (!rekey || !secret) return null;
    const own = deriveEpoch({ secret, epoch });
    const mayBegin = index === 0 && isForgottenBefore({ epoch, at: rekey.created_at }, highest, givenAt);
    const notice =
      decodeRekeyNotice(rekey, source, previous) ?? (mayBegin ? decodeNewcomerNotice(rekey, source, own) : null);
    if (notice?.epoch !== epoch || notice.closed) return null;
    steps.push({ rekey, notice, secret });
    previous = own;
  }
  const gone = steps.flatMap(({ notice }) => [...(notice.removedBefore ?? []), ...notice.removed]);
  if (gone.includes(participant)) return null;

  const last = steps.at(-1);
  if (!last?.notice.commit) return null;
  const { epoch, commit } = last.notice;
  if (!constantTimeHexEquals(commit, epochCommitment(roomId, epoch, last.secret))) return null;
  return {
    epoch,
    secret: last.secret,
    removed: sortKeys([...removed, ...gone]),
    members: steps.findLast(({ notice }) => notice.members)?.notice.members ?? null,
    passed: steps.flatMap(({ notice, secret }, index) => {
      const next = steps[index + 1];
      return next ? [{ epoch: notice.epoch, secret, leftAt: next.notice.at }] : [];
    }),
    rekeys: steps.map(({ rekey }) => rekey),
  };
}
