import { isSameTags, type NostrEvent, type UnsignedEvent } from '../../../../lib/nostr/event.ts';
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
