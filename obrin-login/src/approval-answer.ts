import { isRecord } from '../../lib/check.ts';
import { fromHex, wipe } from '../../lib/crypto/bytes.ts';
import { conversationKey, decryptNip44 } from '../../lib/crypto/nip44.ts';
import { verifyDigest } from '../../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../../lib/flow/clock.ts';
import { eventId, type NostrEvent, tagValue } from '../../lib/nostr/event.ts';
import { parseJson } from '../../lib/parse-json.ts';
import { hexEquals } from '../../lib/room/hex.ts';
import { cleanText } from './clean-text.ts';
import { readProof, verifyAuthEvent } from './login-proof.ts';
import { isBunkerUri } from './remote/signer-links.ts';

/** What the signer application says when the person has approved a sign-in. */
export type RelayApproval = {
  readonly pubkey: string;
  readonly authEvent: NostrEvent;
  readonly displayName?: string;
  /** A remote signer that can sign from now on. */
  readonly bunkerUri?: string;
  /** Passed on unread: only scripts that are no part of the page know what to do with it. */
  readonly credential?: unknown;
  /** Of the proof. */
  readonly createdAt: Seconds;
};

export type ApprovalRequest = {
  /** The challenge of the sign-in, 64 hex digits. */
  readonly requestId: string;
  /** Made for this request alone. The answer is sealed to it. */
  readonly sessionKey: Uint8Array;
  /** Of the page that asks. */
  readonly origin: string;
};

/** Only `stale` and `denied` say something about the request; whatever is not meant for it is null. */
export type ApprovalAnswer = RelayApproval | 'denied' | 'stale' | null;

const SEAL = 13;
const ANSWER = 29999;
/** For how long a request and its answer count, in seconds. */
export const APPROVAL_SECONDS = 300;
const LONGEST_DISPLAY_NAME = 64;

/** Opens what came in a gift wrap. The wrap is signed by a throwaway key, so its own signature says nothing. */
export function readApprovalAnswer(wrap: NostrEvent, request: ApprovalRequest, nowSeconds: number): ApprovalAnswer {
  const answer = openWrap(wrap, request.sessionKey);
  if (!answer || !hexEquals(tagValue(answer, 'session') ?? '', request.requestId)) return null;
  const status = tagValue(answer, 'status');
  if (status === 'rejected') return 'denied';
  if (status !== 'approved') return null;
  if (!isFresh(answer.created_at, nowSeconds)) return 'stale';

  const payload = parseRecord(answer.content);
  if (payload?.type !== 'obrin-auth-response' || payload.requestId !== request.requestId.toLowerCase()) return null;
  const proof = readProof(payload.authEvent);
  if (!proof) return null;
  const check = verifyAuthEvent(proof, {
    challenge: request.requestId,
    origin: request.origin,
    pubkey: answer.pubkey,
    // its age is told apart below
    nowMs: proof.created_at * 1000,
  });
  if (!check.valid) return null;
  if (!isFresh(proof.created_at, nowSeconds)) return 'stale';

  const displayName = cleanText(payload.displayName, LONGEST_DISPLAY_NAME);
  const { bunkerUri, credential } = payload;
  return {
    pubkey: check.pubkey,
    authEvent: { ...proof, id: proof.id.toLowerCase(), pubkey: check.pubkey },
    ...(displayName && { displayName }),
    ...(typeof bunkerUri === 'string' && isBunkerUri(bunkerUri) && { bunkerUri }),
    ...(credential !== undefined && { credential }),
    createdAt: proof.created_at,
  };
}

const isFresh = (seconds: number, nowSeconds: number) => Math.abs(nowSeconds - seconds) <= APPROVAL_SECONDS;

type Rumor = Pick<NostrEvent, 'pubkey' | 'created_at' | 'tags' | 'content'>;

function openWrap(wrap: NostrEvent, sessionKey: Uint8Array): Rumor | null {
  // A seal is a signed event like a proof, in either letter case.
  const seal = readProof(openRecord(wrap, sessionKey));
  if (seal?.kind !== SEAL || !hexEquals(eventId(seal), seal.id)) return null;
  if (!verifyDigest(seal.sig, fromHex(seal.id), seal.pubkey)) return null;

  const rumor = openRecord(seal, sessionKey);
  if (rumor?.kind !== ANSWER || rumor.pubkey !== seal.pubkey) return null;
  const { created_at, tags, content } = rumor;
  if (typeof created_at !== 'number' || typeof content !== 'string') return null;
  if (!Array.isArray(tags) || !tags.every(Array.isArray)) return null;
  return { pubkey: seal.pubkey, created_at, tags, content };
}

function openRecord({ pubkey, content }: Pick<NostrEvent, 'pubkey' | 'content'>, sessionKey: Uint8Array) {
  let key: Uint8Array | null = null;
  try {
    key = conversationKey(sessionKey, pubkey.toLowerCase());
    return parseRecord(decryptNip44(content, key));
  } catch {
    return null;
  } finally {
    wipe(key);
  }
}

function parseRecord(text: string) {
  const value = parseJson(text);
  return isRecord(value) ? value : null;
}
