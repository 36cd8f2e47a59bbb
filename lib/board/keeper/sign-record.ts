import { wipe } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import type { EpochKey } from '../../session/kit.ts';
import { canonicalJson } from '../encoding/canonical-json.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import { boardSignerKey, verifyBoardSender } from '../keys/signing-keys.ts';
import { type BoardRecord, type BoardRecordBody, checkBoardRecord } from '../record/check-record.ts';
import { recordPayload } from '../wire/build-payloads.ts';
import { boardEventTemplate, sealBoardEnvelope } from '../wire/seal.ts';

export type RecordParts = {
  readonly body: BoardRecordBody;
  readonly authoritySecretKey: Uint8Array;
  readonly deviceSecretKey: Uint8Array;
  readonly epoch: EpochKey;
  /** The person's word for the device, and the device's for the key with which it signs in this epoch. */
  readonly credential: NostrEvent;
  readonly certificate: NostrEvent;
  /** Whole seconds. */
  readonly at: number;
};

/** A record as the board's authority signed it, and the event in which the keeper's device sends it. */
export type SignedRecord = { readonly inner: BoardRecord; readonly outer: NostrEvent };

export function signBoardRecord(parts: RecordParts): SignedRecord {
  const { body, authoritySecretKey, deviceSecretKey, epoch, credential, certificate, at } = parts;
  const { b: boardId, e, created, keeper } = body;
  const content = canonicalJson(body);
  const event = signEvent({ kind: BOARD_RECORD_KIND, created_at: at, tags: [], content }, authoritySecretKey);
  const authority = publicKeyOf(authoritySecretKey);
  const inner = checkBoardRecord(event, {
    authority,
    boardId,
    epoch: epoch.epoch,
    created,
    outerParticipant: keeper,
  });
  if (!inner.ok) throw new Error(inner.reason);

  const signingKey = boardSignerKey({ boardId, epoch, deviceSecretKey });
  const scope = boardScope(epoch, boardId, 'record');
  try {
    const eventPubkey = publicKeyOf(signingKey);
    const sender = verifyBoardSender(credential, certificate, { boardId, epoch, eventPubkey, at });
    if (!sender.ok || sender.participant !== keeper) {
      throw new Error('Record signer is not the credentialled keeper device');
    }
    const proof = { cred: credential, cert: certificate };
    const sealed = sealBoardEnvelope({ v: 1, t: 'r', b: boardId, e, at }, recordPayload(event), proof, scope.key);
    const outer = signEvent(boardEventTemplate(BOARD_RECORD_KIND, scope.id, at, sealed), signingKey);
    return { inner: inner.value, outer };
  } finally {
    wipe(signingKey);
    wipe(scope.key);
  }
}
