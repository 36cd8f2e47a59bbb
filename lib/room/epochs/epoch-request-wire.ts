import { isHexKeyInAnyCase } from '../../check.ts';
import { toBase64url } from '../../crypto/bytes.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, signEvent, tagValue } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { copySender, decryptFromSender, encryptToDevice, eventSender } from '../credentials/seal-keys.ts';
import type { EpochRefusal } from '../errors.ts';
import { capExpirationTag, type Expiry } from '../events/expiration.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import { sanitiseDisplayName } from '../names.ts';
import { isEpoch } from '../room-keys.ts';
import {
  isTimely,
  openBody,
  readKeys,
  readSecret,
  requireKey,
  requireKeys,
  requireSecret,
  sortKeys,
} from './epoch-fields.ts';
import { bytesLeft, fitMembers, fitRemoved, PERSON_BYTES } from './frame-size.ts';
import {
  type AskingDevice,
  type Introduction,
  type IntroductionCheck,
  introduce,
  readIntroduction,
} from './introduction.ts';
import { MOST_PAST_EPOCHS, type PastEpoch } from './past-epochs.ts';

/** A device asks the room's authority for the current epoch, and gets it or the reason of a refusal. */

/** The keys and lists that bring a device up to date. */
export type EpochGrant = {
  readonly epoch: number;
  /** Null for epoch 0, whose keys come from the room's own secret. */
  readonly secret: Uint8Array | null;
  /** The keys of removed people. The authority puts the latest first, because a grant has no room for hundreds. */
  readonly removed: readonly string[];
  /** Null when the grant does not list the members. */
  readonly members: readonly string[] | null;
  /** Some of the epochs before this one, in order. */
  readonly passed: readonly PastEpoch[];
  /** The rekeys that lead to this epoch, when a member sent them. They have been checked. */
  readonly rekeys?: readonly NostrEvent[];
};

export type EpochAnswer = EpochGrant | { readonly refused: EpochRefusal };

const REFUSALS: readonly unknown[] = ['removed', 'closed', 'unknown'] satisfies EpochRefusal[];

export function encodeEpochRequest(request: Introduction & { readonly expiresAt?: Expiry | undefined }): NostrEvent {
  const { roomId, authority, deviceSk, name, now, expiresAt } = request;
  const content = JSON.stringify({ ...introduce(request), name });
  const tags = [
    ['d', roomId],
    ['p', authority],
  ];
  const unsigned = {
    kind: KINDS.EPOCH_REQUEST,
    created_at: now,
    tags: capExpirationTag(tags, expiresAt),
    content: encryptNip44(content, conversationKey(deviceSk, authority)),
  };
  return signEvent(unsigned, deviceSk);
}

export function decodeEpochRequest(
  event: NostrEvent,
  { authoritySk, ...check }: Omit<IntroductionCheck, 'authority'> & { readonly authoritySk: Uint8Array },
): AskingDevice | null {
  const authority = publicKeyOf(authoritySk);
  if (event.kind !== KINDS.EPOCH_REQUEST || !isAddressed(event, check.roomId, authority)) return null;
  if (!isTimely(event, check.now) || !verifyEventUncached(event)) return null;
  const body = openBody(() => decryptNip44(event.content, conversationKey(authoritySk, event.pubkey)));
  const asking = body && readIntroduction(event, body, { ...check, authority });
  return asking && { ...asking, name: sanitiseDisplayName(body.name) ?? undefined };
}

export function encodeEpochGrant(grant: {
  readonly roomId: string;
  readonly authoritySk: Uint8Array;
  readonly device: string;
  /** The id of the request. */
  readonly request: string;
  readonly answer: EpochAnswer;
  readonly credential?: NostrEvent | undefined;
  /** The answer is sealed by a key that is thrown away afterwards. */
  readonly oneTimeSender?: boolean | undefined;
  readonly now: Seconds;
  readonly expiresAt?: Expiry | undefined;
}): NostrEvent {
  const { authoritySk, request, answer, credential, now, expiresAt } = grant;
  requireSecret(authoritySk, 'authority secret key');
  const device = requireKey(grant.device, 'device pubkey');
  const start = { v: 1, request };
  const body = 'refused' in answer ? { ...start, ...answer } : fitLists({ ...start, ...writeGrant(answer) });
  const sender = copySender(authoritySk, grant.oneTimeSender);
  const tags = [['d', requireKey(grant.roomId, 'room id')], ['p', device], ...sender.tags];
  const unsigned = {
    kind: KINDS.EPOCH_GRANT,
    created_at: now,
    tags: capExpirationTag(tags, expiresAt),
    content: encryptToDevice(JSON.stringify(body), sender.secretKey, device, credential),
  };
  sender.done();
  return signEvent(unsigned, authoritySk);
}

function writeGrant({ epoch, secret, removed, members, passed }: EpochGrant) {
  if (!isEpoch(epoch)) throw new Error('epoch must be a small non-negative integer');
  if (epoch > 0) requireSecret(secret ?? new Uint8Array(), 'epoch secret');
  const gone = removed.map((each) => requireKey(each, 'removed participant'));
  return {
    epoch,
    secret: epoch > 0 && secret ? toBase64url(secret) : undefined,
    removed: gone,
    members: members ? requireKeys(members, 'member participant').filter((each) => !gone.includes(each)) : undefined,
    passed: passed.length > 0 ? writePassed(passed, epoch) : undefined,
  };
}

/** The members go first: the device would ask its person about each one whom it does not know. */
function fitLists<Body extends ReturnType<typeof writeGrant>>(body: Body): Body {
  const fitting = fitMembers({ ...body, removed: [] }, PERSON_BYTES);
  return { ...fitting, removed: sortKeys(fitRemoved(body.removed, bytesLeft(fitting))) };
}

function writePassed(passed: readonly PastEpoch[], granted: number) {
  const inOrder = passed.toSorted((a, b) => a.epoch - b.epoch);
  if (inOrder.length > MOST_PAST_EPOCHS) throw new Error(`a grant carries at most ${MOST_PAST_EPOCHS} passed epochs`);
  return inOrder.map(({ epoch, secret, leftAt }, index) => {
    requireSecret(secret, 'epoch secret');
    if (!isEpoch(epoch) || epoch === 0 || epoch >= granted) {
      throw new Error('a passed epoch comes after epoch 0 and before the one granted');
    }
    if (epoch === inOrder[index - 1]?.epoch) throw new Error('a passed epoch is listed once');
    if (!isTime(leftAt)) throw new Error('leftAt must be a non-negative integer');
    return { epoch, secret: toBase64url(secret), left: leftAt };
  });
}

export function decodeEpochGrant(
  event: NostrEvent,
  expected: {
    readonly roomId: string;
    readonly authority: string;
    readonly deviceSk: Uint8Array;
    readonly sealSks: readonly Uint8Array[];
    /** The ids of this device's requests that may still be answered. */
    readonly requests: readonly string[];
    readonly now: Seconds;
  },
): EpochAnswer | null {
  const { roomId, authority, deviceSk, sealSks, requests, now } = expected;
  if (event.kind !== KINDS.EPOCH_GRANT || !hexEquals(event.pubkey, authority)) return null;
  if (!isAddressed(event, roomId, publicKeyOf(deviceSk))) return null;
  if (!isTimely(event, now) || !verifyEventUncached(event)) return null;
  const sender = eventSender(event);
  const body = sender && openBody(() => decryptFromSender(event.content, sender, deviceSk, sealSks));
  if (!body || !requests.some((id) => id === body.request)) return null;
  if (REFUSALS.includes(body.refused)) return { refused: body.refused as EpochRefusal };

  const { epoch } = body;
  const secret = epoch === 0 ? null : readSecret(body.secret);
  if (!isEpoch(epoch) || (epoch > 0 && !secret)) return null;
  return {
    epoch,
    secret,
    removed: readListed(body.removed),
    members: readKeys(body.members),
    passed: readPassed(body.passed, epoch),
  };
}

/** One malformed name must not hide that the other people were removed. */
const readListed = (value: unknown): string[] =>
  Array.isArray(value) ? sortKeys(value.filter(isHexKeyInAnyCase).map((key) => key.toLowerCase())) : [];

/** Returns all epochs or none: those after a damaged entry could have a wrong number. */
function readPassed(value: unknown, granted: number): PastEpoch[] {
  if (!Array.isArray(value) || value.length > MOST_PAST_EPOCHS) return [];
  const passed: PastEpoch[] = [];
  for (const entry of value) {
    const { epoch, secret, left } = Object(entry) as Readonly<Record<string, unknown>>;
    const bytes = readSecret(secret);
    const isNext = isEpoch(epoch) && epoch > (passed.at(-1)?.epoch ?? 0) && epoch < granted;
    if (!isNext || !bytes || !isTime(left)) return [];
    passed.push({ epoch, secret: bytes, leftAt: left });
  }
  return passed;
}

const isAddressed = (event: NostrEvent, roomId: string, to: string): boolean =>
  hexEquals(tagValue(event, 'd') ?? '', roomId) && hexEquals(tagValue(event, 'p') ?? '', to);

const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
