import { isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import type { Seconds } from '../../flow/clock.ts';
import type { EventCheck } from '../../nostr/event-verifier.ts';
import { ADVERT_SECONDS, checkPublicRelayAdvert, type PublicRelayAdvert } from './relay-advert.ts';

/** The newest advert that was ever accepted from a relay, as it is stored, so that an older one cannot be replayed. */
export type Watermark = { readonly key: string; readonly createdAt: Seconds; readonly id: string };

export type AdvertWatermarks = {
  /** Whether the advert is valid, and newer than the known one. */
  accept(event: unknown, now: Seconds): boolean;
  /** The adverts that are valid now. */
  open(now: Seconds): readonly PublicRelayAdvert[];
  /** The watermarks to store, the newest first. */
  kept(now: Seconds): readonly Watermark[];
};

const MOST_RELAYS = 1024;

type Known = Omit<Watermark, 'key'> & {
  /** Null after a restart, until the same advert arrives again. */
  readonly advert: PublicRelayAdvert | null;
};

export function createAdvertWatermarks(saved: readonly Watermark[], verify?: EventCheck): AdvertWatermarks {
  const known = new Map<string, Known>();
  for (const { key, createdAt, id } of saved.slice(0, MOST_RELAYS)) {
    if (createdAt > (known.get(key)?.createdAt ?? -1)) known.set(key, { createdAt, id, advert: null });
  }

  function forgetLapsed(now: Seconds): void {
    for (const [key, { createdAt }] of known) if (createdAt + ADVERT_SECONDS <= now) known.delete(key);
  }

  return {
    accept(event, now) {
      forgetLapsed(now);
      const advert = checkPublicRelayAdvert(event, now, verify);
      if (!advert) return false;
      const { publicKey, createdAt, id } = advert;
      const before = known.get(publicKey);
      const isSame = before?.advert === null && before.id === id;
      if (before ? createdAt <= before.createdAt && !isSame : known.size >= MOST_RELAYS) return false;
      known.set(publicKey, { createdAt, id, advert });
      return true;
    },
    open: (now) =>
      [...known.values()].flatMap(({ advert }) => (advert?.offer && advert.expiresAt > now ? [advert] : [])),
    kept(now) {
      forgetLapsed(now);
      return Array.from(known, ([key, { createdAt, id }]) => ({ key, createdAt, id })).sort(
        (a, b) => b.createdAt - a.createdAt,
      );
    },
  };
}

export function readWatermark(value: unknown): Watermark | null {
  if (!isRecord(value)) return null;
  const { key, createdAt, id } = value;
  if (!isHexKey(key) || !isHexKey(id) || !isWholeNumber(createdAt) || createdAt < 0) return null;
  return { key, createdAt, id };
}
