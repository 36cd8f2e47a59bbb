import { wipe } from '../../crypto/bytes.ts';
import { hkdfSha256 } from '../../crypto/hash.ts';
import { isSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { createSubKeyCertificate, hexEquals, localIdentity, verifySubKeyCertificate } from '../../session/kit.ts';
import { type BoardEpoch, boardScope } from '../encoding/scope.ts';
import { verifyPersonCredential } from './person-credential.ts';

/**
 * A device on one board. It signs on each board, and in each of its epochs, with another key, so strangers cannot tell that it is the same
 * device.
 */
export type DeviceOnBoard = BoardEpoch & { readonly deviceSecretKey: Uint8Array };

export type BoardSender =
  | { readonly ok: true; readonly participant: string; readonly device: string; readonly subKeyPubkey: string }
  | { readonly ok: false; readonly reason: string };

/** The key that signs the events of a board. The caller wipes it. */
export const boardSignerKey = (device: DeviceOnBoard): Uint8Array => deriveKey(device, 'signer');

/** The key that signs requests to the board's file servers. The caller wipes it. */
export const boardUploaderKey = (device: DeviceOnBoard): Uint8Array => deriveKey(device, 'uploader');

/** Makes the certificate by which a device vouches for its key on the board. It holds as long as the person's credential for the device. */
export async function issueSubKeyCertificate(
  device: DeviceOnBoard,
  credential: NostrEvent,
  now: number,
): Promise<{ readonly cert: NostrEvent; readonly signingSubKey: Uint8Array; readonly signingSubKeyPubkey: string }> {
  const identity = localIdentity(device.deviceSecretKey);
  const expiresAt = certificateExpiry(credential, identity.pubkey);
  const signerId = boardScope(device.epoch, device.boardId, 'signer').id;
  const signingSubKey = boardSignerKey(device);
  try {
    const signingSubKeyPubkey = publicKeyOf(signingSubKey);
    const terms = { identity, signerId, subKeyPubkey: signingSubKeyPubkey, expiresAt, now };
    return { cert: await createSubKeyCertificate(terms), signingSubKey, signingSubKeyPubkey };
  } catch (error) {
    wipe(signingSubKey);
    throw error;
  }
}

/** Finds out who wrote an event, by the two certificates that come with it: the person's for the device, and the device's for its key. */
export function verifyBoardSender(
  credential: NostrEvent,
  certificate: NostrEvent,
  expected: BoardEpoch & { readonly eventPubkey: string; readonly at: number; readonly skewSeconds?: number },
): BoardSender {
  const { epoch, boardId, eventPubkey, at, skewSeconds } = expected;
  // without a time, no certificate would ever have expired
  if (!Number.isFinite(at)) throw new Error('opts.at is required and must be a finite number');
  const person = verifyPersonCredential(credential, { identity: credential.pubkey, now: at });
  if (!person.ok) return person;
  const signerId = boardScope(epoch, boardId, 'signer').id;
  const key = { signerId, credential, subKeyPubkey: eventPubkey, now: at, at, skewSeconds };
  const device = verifySubKeyCertificate(certificate, key);
  return device.ok ? { ...device, participant: person.participant } : device;
}

function deriveKey({ deviceSecretKey, epoch, boardId }: DeviceOnBoard, purpose: 'signer' | 'uploader'): Uint8Array {
  const { key } = boardScope(epoch, boardId, purpose);
  for (let attempt = 0; attempt < 256; attempt++) {
    const candidate = hkdfSha256(deviceSecretKey, `plosket/v1/board-${purpose}/${attempt}`, key);
    if (isSecretKey(candidate)) return candidate;
  }
  throw new Error('scalar(): exhausted all HKDF counters without a valid scalar');
}

function certificateExpiry(credential: NostrEvent, devicePubkey: string): number {
  const refuse = (reason: string) => new Error(`issueSubKeyCertificate: ${reason}`);
  const device = tagValue(credential, 'device');
  const expiration = tagValue(credential, 'expiration');
  if (!device) throw refuse('credential is missing its device tag');
  if (!hexEquals(device, devicePubkey)) throw refuse("identity.pubkey does not match the credential's device tag");
  if (!expiration) throw refuse('credential is missing its expiration tag');
  if (!Number.isSafeInteger(Number(expiration))) throw refuse('credential expiration tag is not a safe integer');
  return Number(expiration);
}
