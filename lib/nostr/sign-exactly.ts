import { type EventSigner, eventId, type NostrEvent, readEvent, type UnsignedEvent } from './event.ts';
import { verifyEventUncached } from './event-verifier.ts';

/** The signer gave another event than it was asked for. */
export class OtherEventError extends Error {
  override readonly name = 'OtherEventError';
}

/** The sentence for the person, or a function that finds it by the event that the signer gave. Null stands for something that is no event. */
type Refusal = string | ((given: NostrEvent | null) => string);

/**
 * Asks a signer for this event. Rejects with the refusal when it gives another one: signers may change fields, and a person may have
 * switched their extension to another account. Only the signer's time may differ.
 *
 * Everything that is published in an account's name is signed through here, but for contact cards, which say what the signer has changed. A
 * key that this program holds itself signs with `signEvent` in `event.ts`, and changes nothing.
 */
export async function signAsAccount(
  signer: EventSigner,
  asked: UnsignedEvent,
  refusal: Refusal,
  signal?: AbortSignal,
): Promise<NostrEvent> {
  const event = readEvent(await signer.signEvent(structuredClone(asked), signal));
  const { kind, tags, content } = asked;
  // the id covers every field
  const wanted =
    event && eventId({ pubkey: signer.pubkey.toLowerCase(), created_at: event.created_at, kind, tags, content });
  if (!event || event.id !== wanted || !verifyEventUncached(event)) {
    throw new OtherEventError(typeof refusal === 'string' ? refusal : refusal(event));
  }
  return event;
}

/** The same where not even the time may differ. */
export async function signExactly(
  signer: EventSigner,
  asked: UnsignedEvent,
  refusal: string,
  signal?: AbortSignal,
): Promise<NostrEvent> {
  const event = await signAsAccount(signer, asked, refusal, signal);
  if (event.created_at !== asked.created_at) throw new OtherEventError(refusal);
  return event;
}
