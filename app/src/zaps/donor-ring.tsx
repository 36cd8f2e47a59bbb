/*
 * Draws a ring around a picture according to the sats its owner has sent. The rings made by one
 * createDonorRing share a single tally: each asks it to refresh when it appears and draws itself
 * again when the tally reports a change.
 */
import { useEffect, useState } from 'preact/hooks';
import type { PictureRing } from '../pictures/people-pictures.ts';
import { createZapTally, type ZapTallyNeeds } from './zap-tally.ts';

/** By the sats that somebody has sent, the highest first. */
const RINGS = [
  [100_000, 'ring-5'],
  [50_000, 'ring-4'],
  [10_000, 'ring-3'],
  [1_000, 'ring-2'],
  [100, 'ring-1'],
] as const;

/** Lies around the picture of whoever has sent enough. */
export function createDonorRing(needs: ZapTallyNeeds): PictureRing {
  const { address, recipient } = needs;
  const tally = createZapTally(needs);
  return function DonorRing({ pubkey }) {
    const [, redraw] = useState(0);
    useEffect(() => {
      tally.refresh();
      return tally.onChange(() => redraw((times) => times + 1));
    }, []);
    const sats = tally.satsOf(pubkey);
    // The first match wins, hence the order of the list: 12,000 sats give ring-3. Below 100
    // nothing matches and no ring is drawn.
    const [, ring] = RINGS.find(([least]) => sats >= least) ?? [];
    const title =
      `${sats.toLocaleString()} sats zapped to ${address} (${recipient.slice(0, 12)}…). Worked out in this browser ` +
      'from public zap receipts, and asserted by nobody.';
    return ring ? <span class={`donorRing ${ring}`} title={title} /> : null;
  };
}
