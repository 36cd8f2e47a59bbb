import { ownReceiptKey, RECEIPT_LIFE_SECONDS } from '../../../lib/chat/delivery-receipt.ts';
import { wipe } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { type MakeDeletion, tidyUpDeletion } from '../../../lib/deletion/deletion-request.ts';
import type { Leftovers } from '../../../lib/deletion/leftovers.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { type NostrEvent, signEvent, tagValue } from '../../../lib/nostr/event.ts';
import { ROOM_EVENT_KINDS } from '../../../lib/room/kinds.ts';
import type { ScopeKey } from '../../../lib/room/room-keys.ts';

/** Each receipt is signed with a key of its own, which only the device that sent it can make again. */
export function ownReceipts(
  streams: readonly ScopeKey[],
  deviceSk: Uint8Array,
  now: Seconds,
  make: MakeDeletion = tidyUpDeletion,
): Pick<Leftovers, 'filter' | 'isOwn' | 'requests'> {
  const own = { deviceSk, device: publicKeyOf(deviceSk) };
  const streamOf = (event: NostrEvent) => streams.find(({ id }) => id === tagValue(event, 'd'));
  const keyOf = (event: NostrEvent) => {
    const stream = streamOf(event);
    return stream ? ownReceiptKey(event, stream, own) : null;
  };
  /** Looking for the key takes longer than all the rest, and others' receipts come again with each reading. */
  const keys = new Map<string, Uint8Array | null>();

  return {
    filter: {
      kinds: [ROOM_EVENT_KINDS.DELIVERY_RECEIPT],
      '#d': streams.map(({ id }) => id),
      since: now - RECEIPT_LIFE_SECONDS,
    },
    isOwn(event) {
      const key = keys.has(event.id) ? keys.get(event.id) : keyOf(event);
      keys.set(event.id, key ?? null);
      return key !== null && key !== undefined;
    },
    *requests(events, at) {
      for (const event of events) {
        const key = keys.get(event.id);
        if (!key) continue;
        const request = signEvent(make([event], at), key);
        wipe(key);
        yield request;
      }
    },
  };
}
