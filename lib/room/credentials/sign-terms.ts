import { type EventSigner, isSameTags, type NostrEvent, type UnsignedEvent } from '../../nostr/event.ts';
import { signAsAccount } from '../../nostr/sign-exactly.ts';

/**
 * Asks a signer to sign for a device or a key, with an event whose tags contain all terms. The error says what the signer has
 * changed. Only the signer's time may differ.
 */
export const signTerms = (identity: EventSigner, unsigned: UnsignedEvent, what: string): Promise<NostrEvent> =>
  signAsAccount(
    identity,
    unsigned,
    (given) => `the signer returned a ${what} ${given ? faultOf(given, identity, unsigned) : UNSOUND}`,
  );

const UNSOUND = 'that does not verify';

function faultOf(given: NostrEvent, { pubkey }: EventSigner, unsigned: UnsignedEvent): string {
  if (given.pubkey !== pubkey.toLowerCase()) return 'signed by a different key';
  if (given.kind !== unsigned.kind || given.content !== unsigned.content) return 'for something else';
  return isSameTags(given.tags, unsigned.tags) ? UNSOUND : 'on different terms than it was asked for';
}
