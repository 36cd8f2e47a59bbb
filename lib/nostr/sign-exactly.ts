import { type EventSigner, eventId, type NostrEvent, readEvent, type UnsignedEvent } from './event.ts';
import { verifyEventUncached } from './event-verifier.ts';

/** The signer gave another event than it was asked for. */
export class OtherEventError extends Error {
  override readonly name = 'OtherEventError';
}

/**
 * Asks a signer for this event. Rejects with the refusal when it gives another one: signers may change fields, and a person may have
 * switched their extension to another account. Only the signer's time may differ.
 */
export async function signAsAccount(signer: EventSigner, asked: UnsignedEvent, refusal: string): Promise<NostrEvent> {
  const event = readEvent(await signer.signEvent(structuredClone(asked)));
  // the id covers every field
  const wanted = event && eventId({ ...asked, pubkey: signer.pubkey, created_at: event.created_at });
  if (!event || event.id !== wanted || !verifyEventUncached(event)) throw new OtherEventError(refusal);
  return event;
}

/** The same where not even the time may differ. */
export async function signExactly(signer: EventSigner, asked: UnsignedEvent, refusal: string): Promise<NostrEvent> {
  const event = await signAsAccount(signer, asked, refusal);
  if (event.created_at !== asked.created_at) throw new OtherEventError(refusal);
  return event;
}
