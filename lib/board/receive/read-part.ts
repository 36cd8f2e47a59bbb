import type { NostrEvent } from '../../nostr/event.ts';
import type { InboxRow } from '../store/received-rows.ts';
import type { ArrivedPart, ReceiveContext } from './context.ts';
import { isRetired } from './identities.ts';

type Known = {
  readonly row?: InboxRow | undefined;
  /** Its signature was checked before. */
  readonly isVerified: boolean;
};

type UnreadPart =
  { readonly status: 'refused'; readonly reason: string; readonly isOther?: boolean } | { readonly status: 'held' };

/** Opens an event, and finds out who wrote it. */
export function readPart(
  context: ReceiveContext,
  event: NostrEvent,
  relays: readonly string[],
  { row, isVerified }: Known,
): ArrivedPart | UnreadPart {
  const checked = context.check(event, isVerified);
  if (checked.status === 'refused') return checked;
  if (checked.type !== 'u') {
    return { status: 'refused', reason: 'not an update', isOther: checked.status === 'accepted' };
  }
  if (checked.status === 'held') return { status: 'held' };
  const { participant, device, credentialExpiresAt, payload } = checked;
  const isRetiredOwn = device === context.device && isRetired(payload.k, context.turn.counters);
  return { event, participant, device, credentialExpiresAt, payload, relays, isRetiredOwn, row };
}
