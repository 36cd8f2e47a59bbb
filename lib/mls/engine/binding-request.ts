import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { encodeLeafBinding, leafBindingDigest } from '../formats/leaf-binding.ts';
import type { BindingTerms, SignRequest } from './types.ts';

/** A device signs nothing that is to be kept for longer. */
export const SIGN_SECONDS = 600;

export const newId = (): string => toHex(randomBytes(32));

/** What a device has to sign before it may hold a leaf. */
export function requestBinding(now: number, terms: BindingTerms, leafId: string, signatureKey: string): SignRequest {
  const body = encodeLeafBinding({ ...terms, leafId, signatureKey });
  return { operation: newId(), body, digest: toHex(leafBindingDigest(body)), expiresAt: now + SIGN_SECONDS };
}
