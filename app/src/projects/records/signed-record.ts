import { eventId, isSameTags, type NostrEvent, readEvent, type UnsignedEvent } from '../../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../../lib/nostr/event-verifier.ts';

/** The account's key, whatever holds it. */
export type ProjectIdentity = {
  readonly pubkey: string;
  signEvent(event: UnsignedEvent): Promise<NostrEvent>;
};

/** The kind of the events with updates and logos. */
export const PROJECT_RECORD_KIND = 30_078;

/** Whether its signer wrote it so, with exactly these tags. */
export const isSoundRecord = (event: NostrEvent, tags: NostrEvent['tags']): boolean =>
  event.kind === PROJECT_RECORD_KIND &&
  event.created_at >= 0 &&
  isSameTags(event.tags, tags) &&
  verifyEventUncached(event);

/** Null when the signer gave something else than it was asked for. */
export async function signRecord(identity: ProjectIdentity, asked: UnsignedEvent): Promise<NostrEvent | null> {
  const event = readEvent(await identity.signEvent(asked));
  return event?.id === eventId({ pubkey: identity.pubkey, ...asked }) && verifyEventUncached(event) ? event : null;
}
