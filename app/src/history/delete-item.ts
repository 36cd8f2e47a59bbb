import { DELETION_KIND } from '../../../lib/deletion/deletion-request.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { EventSigner, NostrEvent } from '../../../lib/nostr/event.ts';
import { signExactly } from '../../../lib/nostr/sign-exactly.ts';
import type { HistoryIndex } from './history-index.ts';
import type { OpenBox } from './open-box.ts';

const RECORDED = ['recorded', 'duplicate'];

/** The box will not take the event again. Rejects with the sentence to show when it has not said so. */
export async function boxDeletionBarrier(box: Pick<OpenBox, 'ask'>, id: string): Promise<string> {
  const reply = await box.ask({ op: 'delete', id });
  const outcome = reply.ok ? (reply.outcomes[0] ?? '') : '';
  if (RECORDED.includes(outcome)) return outcome;
  const reason = reply.ok ? '' : reply.message || reply.code;
  throw new Error(`The selected box did not record this deletion barrier: ${reason || 'no governed deletion receipt'}`);
}

export type DeletionNeeds = {
  readonly eventId: string;
  readonly index: Pick<HistoryIndex, 'remove'>;
  /** Rejects when the box did not. */
  recordPrivateTombstone(eventId: string): Promise<string>;
};

/** Deletes an item here only after the box has recorded it: otherwise a later run would bring it back. */
export async function deleteImportedItem({ eventId, index, recordPrivateTombstone }: DeletionNeeds) {
  const box = await recordPrivateTombstone(eventId);
  const wasHere = await index.remove(eventId);
  return { box, device: wasHere ? 'removed' : 'already-removed' };
}

/** Asks relays to delete what the account itself has published. */
export function signPublicDeletion(signer: EventSigner, clock: Clock, { id, kind }: Pick<NostrEvent, 'id' | 'kind'>) {
  const tags = [
    ['e', id],
    ['k', String(kind)],
  ];
  const request = { kind: DELETION_KIND, created_at: nowSeconds(clock), tags, content: '' };
  return signExactly(signer, request, 'The signer changed or refused the public deletion request.');
}
