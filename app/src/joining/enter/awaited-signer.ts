import type { Clock } from '../../../../lib/flow/clock.ts';
import type { EventSigner } from '../../../../lib/nostr/event.ts';

/** Signers that know this program answer sooner by themselves. */
const BY_ITSELF_MS = 3000;

/** Tells when the person has to do something in their signer, and when that is over. */
export const awaitedSigner = (
  { pubkey, signEvent }: EventSigner,
  clock: Clock,
  waits: (isWaiting: boolean) => void,
): EventSigner => ({
  pubkey,
  async signEvent(event, signal) {
    const stop = clock.later(() => waits(true), BY_ITSELF_MS);
    try {
      return await signEvent(event, signal);
    } finally {
      stop();
      waits(false);
    }
  },
});
