import { toHex } from '../../crypto/bytes.ts';
import { publicKeyOf, signDigest } from '../../crypto/nostr-keys.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { encodeLeafBinding, leafBindingDigest, signedLeafBinding } from './leaf-binding.ts';

export const repeated = (byte: number): Uint8Array => new Uint8Array(32).fill(byte);

type BindingTerms = {
  readonly credential: NostrEvent;
  readonly device: string;
  readonly expiresAt: number;
  readonly homeBox: Uint8Array;
};

export const encodeBinding = ({ credential, device, expiresAt, homeBox }: BindingTerms): Uint8Array =>
  encodeLeafBinding({
    leafId: toHex(repeated(5)),
    signatureKey: toHex(repeated(6)),
    credential,
    device,
    expiresAt,
    homeBox: toHex(homeBox),
  });

/** Gives the binding with an eighth field, the signature of its device. */
export const signBinding = (unsigned: Uint8Array, deviceKey: Uint8Array): Uint8Array =>
  signedLeafBinding(unsigned, signDigest(leafBindingDigest(unsigned), deviceKey));

/** The keys of the person and the device in these tests. */
export const [personKey, deviceKey] = [repeated(1), repeated(2)];
export const [person, device] = [publicKeyOf(repeated(1)), publicKeyOf(repeated(2))];
