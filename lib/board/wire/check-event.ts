import { messageOf } from '../../message-of.ts';
import { type NostrEvent, readEvent, tagValue } from '../../nostr/event.ts';
import type { EpochKey } from '../../room/room-keys.ts';
import { verifyEventUncached } from '../../session/kit.ts';
import { SKEW_SECONDS } from '../encoding/clock-skew.ts';
import type { BoardKind, PayloadType } from '../encoding/kinds.ts';
import type { boardScope } from '../encoding/scope.ts';
import { verifyBoardSender } from '../keys/signing-keys.ts';
import { checked, must, mustPass, refuse } from './checked.ts';
import { checkPayload, type Payloads } from './payloads.ts';
import { boardEventTags, decodeBoardContent } from './seal.ts';

export type ExpectedBoardEvent = {
  readonly kind: BoardKind;
  readonly boardId: string;
  readonly epoch: EpochKey;
  /** The stream in which the event was found. */
  readonly scope: ReturnType<typeof boardScope>;
  /** When the epoch began. Needed from epoch 1 on. */
  readonly rekeyCreatedAt?: number | undefined;
  /** Whole seconds. */
  readonly now: number;
  /** By how many seconds clocks may differ. */
  readonly skewSeconds?: number;
  /** Whether the signature was checked before, as for all events that `BoardRelays` gives. */
  readonly isVerified?: boolean;
};

export type AcceptedBoardEvent = {
  [Type in PayloadType]: {
    readonly status: 'accepted';
    readonly kind: BoardKind;
    readonly type: Type;
    readonly boardId: string;
    readonly epoch: number;
    readonly at: number;
    readonly participant: string;
    readonly device: string;
    readonly subKeyPubkey: string;
    /** When the person's credential for the device runs out, in whole seconds. */
    readonly credentialExpiresAt: number;
    readonly payload: Payloads[Type];
  };
}[PayloadType];

export type CheckedBoardEvent =
  | AcceptedBoardEvent
  /** Only the date of the event is wrong: it lies ahead. */
  | { readonly status: 'held'; readonly reason: 'future'; readonly at: number; readonly type: PayloadType }
  | { readonly status: 'refused'; readonly reason: string };

/** Finds out whether an event belongs to the board, and who made it. Never throws. */
export function checkBoardEvent(event: NostrEvent, expected: ExpectedBoardEvent): CheckedBoardEvent {
  try {
    const result = checked(() => check(event, expected));
    return result.ok ? result.value : { status: 'refused', reason: result.reason };
  } catch (error) {
    const reason = `internal error (codec never throws, but caught one): ${messageOf(error)}`;
    return { status: 'refused', reason };
  }
}

/**
 * Recognises events that strangers sent under a board's tags, which are public. That costs a tenth of a signature check for most events, so
 * it comes before one. A stranger has no key to seal with, and a certificate copied from a member is for the member's key.
 */
export const isSealedByMember = (event: NostrEvent, conversationKey: Uint8Array): boolean =>
  claimedSender(event, conversationKey) !== null;

/** The person whom the event names as its sender, or null when a stranger sent it. Only signatures prove the name. */
export function claimedSender(event: NostrEvent, conversationKey: Uint8Array): string | null {
  const opened = decodeBoardContent(event.content, conversationKey, event.kind);
  if (!opened.ok || opened.value.at !== event.created_at) return null;
  const [cred, cert] = [readEvent(opened.value.cred), readEvent(opened.value.cert)];
  if (!cred || !cert) return null;
  const isChain = cert.pubkey === tagValue(cred, 'device') && tagValue(cert, 'device') === event.pubkey;
  return isChain ? cred.pubkey : null;
}

function check(received: NostrEvent, expected: ExpectedBoardEvent): CheckedBoardEvent {
  const { kind, boardId, epoch, scope, rekeyCreatedAt, now, skewSeconds = SKEW_SECONDS, isVerified = false } = expected;
  const event = readEvent(received);
  must(event !== null, 'event is not signature-shaped');
  must(event.kind === kind, 'kind does not match the subscription');
  mustHaveTags(event, boardEventTags(kind, scope.id, event.created_at));
  must(isVerified || verifyEventUncached(event), 'signature does not verify');

  const opened = mustPass(decodeBoardContent(event.content, scope.key, kind));
  const { t: type, at } = opened;
  must(opened.b === boardId, 'b does not match the expected boardId');
  must(opened.e === epoch.epoch, 'e does not match the expected epoch');
  must(at === event.created_at, 'at does not equal created_at');

  const [cred, cert] = [readEvent(opened.cred), readEvent(opened.cert)];
  must(cred !== null, 'cred is missing or not an object');
  must(cert !== null, 'cert is missing or not an object');
  const sender = verifyBoardSender(cred, cert, { epoch, boardId, eventPubkey: event.pubkey, at, skewSeconds });
  if (!sender.ok) return refuse(`signer: ${sender.reason}`);
  const { participant, device, subKeyPubkey } = sender;

  if (epoch.epoch > 0) {
    must(rekeyCreatedAt !== undefined, 'rekeyCreatedAt is required to check the epoch-1 lower bound for epoch >= 1');
    must(at >= rekeyCreatedAt - 2 * skewSeconds, 'at is below the epoch’s rekey lower bound');
  }
  const payload = mustPass(checkPayload(type, opened, { boardId, device, participant }), 'payload: ');
  if (at > now + skewSeconds) return { status: 'held', reason: 'future', at, type };
  const credentialExpiresAt = Number(tagValue(cred, 'expiration'));
  const signer = { participant, device, subKeyPubkey, credentialExpiresAt };
  return { status: 'accepted', kind, type, boardId, epoch: epoch.epoch, at, ...signer, payload } as AcceptedBoardEvent;
}

function mustHaveTags({ tags }: NostrEvent, expected: NostrEvent['tags']): void {
  must(tags.length === expected.length, `tags: expected ${expected.length} tags, got ${tags.length}`);
  for (const [index, tag] of tags.entries()) {
    const [found, wanted] = [JSON.stringify(tag), JSON.stringify(expected[index])];
    must(found === wanted, `tags: tag ${index} does not match: expected ${wanted}, got ${found}`);
  }
}
