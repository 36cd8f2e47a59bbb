import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import { MAX_EPOCH } from '../room-keys.ts';

/** Whose rekeys count, and for which room. */
export type RekeySource = { readonly roomId: string; readonly authority: string };

const EPOCH_TAG = /^[1-9][0-9]{0,6}$/;

/** The number of the epoch that a rekey opens, or null when it is none of this room's. Nothing is decrypted. */
export function peekRekeyEvent(event: NostrEvent, { roomId, authority }: RekeySource): number | null {
  if (event.kind !== KINDS.ROOM_REKEY || !hexEquals(event.pubkey, authority)) return null;
  if (!hexEquals(tagValue(event, 'd') ?? '', roomId)) return null;
  const epoch = tagValue(event, 'epoch') ?? '';
  if (!EPOCH_TAG.test(epoch) || Number(epoch) > MAX_EPOCH) return null;
  return verifyEventUncached(event) ? Number(epoch) : null;
}
