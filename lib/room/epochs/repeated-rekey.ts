import type { Seconds } from '../../flow/clock.ts';
import { eventId, type NostrEvent, readEvent, signEvent } from '../../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../../nostr/event-verifier.ts';

/**
 * A home node keeps a rekey for 30 days. The room's authority can sign it again, for another 30 days. The repetition names what the
 * rekey had in its place, so that readers get back the very same event: no device takes it for another change of the key.
 */
const FIRST = 'first';
const EXPIRATION = 'expiration';

/** `rekey` has an expiration, and is no repetition itself. Its copies and its date stay the same. */
export function repeatRekey(
  { kind, created_at, tags, content, sig }: NostrEvent,
  authoritySk: Uint8Array,
  until: Seconds,
): NostrEvent {
  const lasting = tags.flatMap((tag) => {
    const [name, expiration = ''] = tag;
    if (name !== EXPIRATION) return [tag];
    return [
      [EXPIRATION, String(until)],
      [FIRST, expiration, sig],
    ];
  });
  return signEvent({ kind, created_at, tags: lasting, content }, authoritySk);
}

/** The rekey that an event repeats, or the event itself. */
export function firstRekey(event: NostrEvent, verify: EventCheck = verifyEventUncached): NostrEvent {
  const [, expiration, sig] = event.tags.find(([name]) => name === FIRST) ?? [];
  if (expiration === undefined || sig === undefined) return event;
  const tags = event.tags.flatMap((tag) => {
    if (tag[0] === FIRST) return [];
    return [tag[0] === EXPIRATION ? [EXPIRATION, expiration] : tag];
  });
  const { pubkey, created_at, kind, content } = event;
  const first = { pubkey, created_at, kind, tags, content };
  const rekey = readEvent({ id: eventId(first), ...first, sig });
  return rekey && verify(rekey) ? rekey : event;
}
