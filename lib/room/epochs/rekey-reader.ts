import { isHexKeyInAnyCase } from '../../check.ts';
import { decryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../../nostr/event-verifier.ts';
import { decryptFromSender, eventSender } from '../credentials/seal-keys.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import { type EpochKey, MAX_EPOCH } from '../room-keys.ts';
import { openBody, readKeys, readSecret } from './epoch-fields.ts';

/** The authority whose rekeys are valid, and the room. */
export type RekeySource = {
  readonly roomId: string;
  readonly authority: string;
  /** A caller that has checked the signatures before passes its own function. */
  readonly verify?: EventCheck | undefined;
};

/** What a rekey tells every holder of the key of the epoch that it ends. */
export type RekeyNotice = {
  /** The epoch that the rekey opens. */
  readonly epoch: number;
  /** When the new epoch began. */
  readonly at: Seconds;
  /** The keys of removed people, in lower case and sorted. */
  readonly removed: readonly string[];
  /** The people whom earlier rekeys have removed. Only in the notice for newcomers. */
  readonly removedBefore?: readonly string[];
  readonly closed: boolean;
  readonly by?: string;
  readonly destruct?: true;
  readonly scheduled?: true;
  /** The commitment that the secret of the new epoch must match. */
  readonly commit?: string;
  readonly members?: readonly string[];
};

/** Without `secret`, this device was removed or only left out. */
export type OpenedRekey = RekeyNotice & { readonly secret?: Uint8Array };

type Body = Readonly<Record<string, unknown>>;

const EPOCH_TAG = /^[1-9][0-9]{0,6}$/;

/** The number of the epoch that a rekey opens, or null when it is not for this room. Decrypts nothing. */
export function peekRekeyEvent(event: NostrEvent, source: RekeySource): number | null {
  const { roomId, authority, verify = verifyEventUncached } = source;
  if (event.kind !== KINDS.ROOM_REKEY || !hexEquals(event.pubkey, authority)) return null;
  if (!hexEquals(tagValue(event, 'd') ?? '', roomId)) return null;
  const epoch = readEpochTag(tagValue(event, 'epoch'));
  return epoch !== null && verify(event) ? epoch : null;
}

export const readEpochTag = (value = ''): number | null =>
  EPOCH_TAG.test(value) && Number(value) <= MAX_EPOCH ? Number(value) : null;

/** Reads the rekey that opens the next epoch, with its secret if there is a copy for this device. */
export function decodeRekeyEvent(
  event: NostrEvent,
  source: RekeySource,
  current: Pick<EpochKey, 'epoch' | 'key'>,
  deviceSk: Uint8Array,
  sealSks: readonly Uint8Array[] = [],
): OpenedRekey | null {
  const body = openRekeyBody(event, source, current);
  const notice = body && readNotice(event, body);
  if (!notice || typeof body.keys !== 'object' || body.keys === null) return null;
  const secret = ownCopy(event, body.keys, deviceSk, sealSks);
  return secret ? { ...notice, secret } : notice;
}

/** Reads the rekey without looking for a secret. */
export function decodeRekeyNotice(
  event: NostrEvent,
  source: RekeySource,
  previous: Pick<EpochKey, 'epoch' | 'key'>,
): RekeyNotice | null {
  const body = openRekeyBody(event, source, previous);
  return body && readNotice(event, body);
}

/** A rekey opens only with the key of the epoch just before. */
export function openRekeyBody(
  event: NostrEvent,
  source: RekeySource,
  { epoch, key }: Pick<EpochKey, 'epoch' | 'key'>,
): Body | null {
  if (peekRekeyEvent(event, source) !== epoch + 1) return null;
  const body = openBody(() => decryptNip44(event.content, key));
  return body?.epoch === epoch + 1 ? body : null;
}

/** Reads the opened body of a rekey. */
export function readNotice(event: NostrEvent, body: Body): RekeyNotice | null {
  const removed = readKeys(body.removed);
  if (!removed) return null;
  const closed = body.closed === true;
  const members = readKeys(body.members);
  return {
    epoch: body.epoch as number,
    at: event.created_at,
    removed,
    closed,
    ...(isHexKeyInAnyCase(body.by) && { by: body.by.toLowerCase() }),
    ...(closed && body.destruct === true && { destruct: true }),
    ...(!closed && removed.length === 0 && body.scheduled === true && { scheduled: true }),
    ...(isHexKeyInAnyCase(body.commit) && { commit: body.commit.toLowerCase() }),
    ...(members && { members }),
  };
}

function ownCopy(
  event: NostrEvent,
  copies: object,
  deviceSk: Uint8Array,
  sealSks: readonly Uint8Array[],
): Uint8Array | null {
  const device = publicKeyOf(deviceSk);
  const copy: unknown = Object.entries(copies).find(([key]) => hexEquals(key, device))?.[1];
  const sender = eventSender(event);
  if (typeof copy !== 'string' || !sender) return null;
  return readSecret(openBody(() => decryptFromSender(copy, sender, deviceSk, sealSks))?.secret);
}
