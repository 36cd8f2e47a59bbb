import { type EventSigner, isSameTags, type NostrEvent, readEvent, type UnsignedEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { hexEquals } from '../hex.ts';

/**
 * Asks a signer to sign for a device or a key, with an event whose tags contain all terms. The signer may be another program,
 * so the result is accepted only when it matches the request. Only the signer's time may differ.
 */
export async function signTerms(identity: EventSigner, unsigned: UnsignedEvent, what: string): Promise<NostrEvent> {
  const signed = await identity.signEvent(unsigned);
  if (!hexEquals(signed.pubkey, identity.pubkey)) {
    throw new Error(`the signer returned a ${what} signed by a different key`);
  }
  if (signed.kind !== unsigned.kind || signed.content !== unsigned.content) {
    throw new Error(`the signer returned a ${what} for something else`);
  }
  if (!isSameTags(signed.tags, unsigned.tags)) {
    throw new Error(`the signer returned a ${what} on different terms than it was asked for`);
  }
  // readers expect exactly the seven fields, so any others that the signer added are removed
  const plain = readEvent(signed);
  if (!plain || !verifyEventUncached(plain)) throw new Error(`the signer returned a ${what} that does not verify`);
  return plain;
}
