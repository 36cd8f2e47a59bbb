import { type EventSigner, type NostrEvent, readEvent, type UnsignedEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { hexEquals } from '../hex.ts';

/**
 * Has somebody sign for a device or a key, in an event whose tags say everything. The signer may be a program elsewhere: what
 * it gives back is taken only if it is what was asked for. It may have set its own time.
 */
export async function signTerms(identity: EventSigner, unsigned: UnsignedEvent, what: string): Promise<NostrEvent> {
  const signed = await identity.signEvent(unsigned);
  if (!hexEquals(signed.pubkey, identity.pubkey)) {
    throw new Error(`the signer returned a ${what} signed by a different key`);
  }
  if (signed.kind !== unsigned.kind || signed.content !== unsigned.content) {
    throw new Error(`the signer returned a ${what} for something else`);
  }
  if (JSON.stringify(signed.tags) !== JSON.stringify(unsigned.tags)) {
    throw new Error(`the signer returned a ${what} on different terms than it was asked for`);
  }
  // others read its seven fields in their plain form; anything more that the signer added stays behind
  const plain = readEvent(signed);
  if (!plain || !verifyEventUncached(plain)) throw new Error(`the signer returned a ${what} that does not verify`);
  return plain;
}
