import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent, type UnsignedEvent } from '../../nostr/event.ts';
import { deriveEpoch, issuePersonCredential, localIdentity } from '../../session/kit.ts';
import type { BoardKind, PayloadType } from '../encoding/kinds.ts';
import { type BoardStream, boardScope } from '../encoding/scope.ts';
import { issueSubKeyCertificate } from '../keys/signing-keys.ts';
import { boardEventTemplate, sealBoardEnvelope } from './seal.ts';

/** Bytes that count up. */
export const countingBytes = (first: number) => Uint8Array.from({ length: 32 }, (_, index) => first + index);

export const NOW = 1_767_225_600;
export const BOARD = '0b6e1f0a-3c5d-4e7f-8a9b-0c1d2e3f4a5b';

/** Signs an event, with the same signature each time. */
export const signAlike = (event: UnsignedEvent, secretKey: Uint8Array): NostrEvent =>
  signEvent(event, secretKey, new Uint8Array(32));

/** A member with one device on a board, in one of its epochs. */
export async function createMember(epochNumber = 0, personByte = 1, deviceByte = 2, stream: BoardStream = 'update') {
  const personKey = new Uint8Array(32).fill(personByte);
  const deviceSecretKey = new Uint8Array(32).fill(deviceByte);
  const devicePubkey = publicKeyOf(deviceSecretKey);
  const epoch = deriveEpoch({ epoch: epochNumber, secret: countingBytes(0) });
  const scope = boardScope(epoch, BOARD, stream);

  const identity = localIdentity(personKey);
  const cred = signAlike(await issuePersonCredential({ identity, devicePubkey, now: NOW }), personKey);
  const issued = await issueSubKeyCertificate({ boardId: BOARD, epoch, deviceSecretKey }, cred, NOW);
  const cert = signAlike(issued.cert, deviceSecretKey);

  return {
    person: identity.pubkey,
    personKey,
    device: devicePubkey,
    subKeyPubkey: issued.signingSubKeyPubkey,
    epoch,
    scope,
    cred,
    cert,
    /** An event as this device sends it, with a part of it changed where a test wants that. */
    send(
      kind: BoardKind,
      t: PayloadType,
      payload: object,
      { at = NOW + 60, nonce = countingBytes(64), ...changed } = {},
    ) {
      const envelope = { v: 1, t, b: BOARD, e: epochNumber, at, ...changed } as const;
      const content = sealBoardEnvelope(envelope, payload, { cred, cert }, scope.key, nonce);
      return signAlike(boardEventTemplate(kind, scope.id, at, content), issued.signingSubKey);
    },
  };
}
