import { ownReceiptKey, RECEIPT_LIFE_SECONDS } from '../../../lib/chat/delivery-receipt.ts';
import { findOwnMessages } from '../../../lib/chat/envelope.ts';
import { wipe } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { type MakeDeletion, tidyUpDeletion } from '../../../lib/deletion/deletion-request.ts';
import type { Leftovers } from '../../../lib/deletion/leftovers.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { type Filter, type NostrEvent, signEvent, tagValue } from '../../../lib/nostr/event.ts';
import { KINDS, ROOM_EVENT_KINDS } from '../../../lib/room/kinds.ts';
import type { ScopeKey } from '../../../lib/room/room-keys.ts';

/** Events of which each is signed with a key of its own. Only the device that sent them can make these keys again. */
type SignedOnce = Pick<Leftovers, 'filter' | 'isOwn' | 'requests'>;

/** How this device has confirmed messages in the streams. */
export function ownReceipts(
  streams: readonly ScopeKey[],
  deviceSk: Uint8Array,
  now: Seconds,
  make?: MakeDeletion,
): SignedOnce {
  const own = { deviceSk, device: publicKeyOf(deviceSk) };
  const filter = { ...inStreams(ROOM_EVENT_KINDS.DELIVERY_RECEIPT, streams), since: now - RECEIPT_LIFE_SECONDS };
  return signedOnce(
    filter,
    (event) => {
      const stream = streams.find(({ id }) => id === tagValue(event, 'd'));
      return stream ? ownReceiptKey(event, stream, own) : null;
    },
    make,
  );
}

/** The messages with which this device has not shown its key to relays. */
export const ownHiddenMessages = (
  streams: readonly ScopeKey[],
  deviceSk: Uint8Array,
  make?: MakeDeletion,
): SignedOnce =>
  signedOnce(
    inStreams(KINDS.CHAT, streams),
    (event) => findOwnMessages([event], streams, deviceSk)[0]?.sk ?? null,
    make,
  );

const inStreams = (kind: number, streams: readonly ScopeKey[]): Filter => ({
  kinds: [kind],
  '#d': streams.map(({ id }) => id),
});

function signedOnce(
  filter: Filter,
  keyOf: (event: NostrEvent) => Uint8Array | null,
  make: MakeDeletion = tidyUpDeletion,
): SignedOnce {
  /** Looking for the key takes longer than all the rest, and others' events come again with each reading. */
  const keys = new Map<string, Uint8Array | null>();
  return {
    filter,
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
