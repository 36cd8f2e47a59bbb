/*
 * Adds up the zaps sent to one address, per donor, from receipts that relays hold. A refresh finds
 * out which key signs receipts for the address, listens to the relays for a few seconds, and tells
 * the listeners once at the end. Sums and known invoices stay in memory between rounds, so a later
 * round adds only what is new.
 */
import { isRecord, readHexKey } from '../../../lib/check.ts';
import { type Clock, pause } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { payEndpointOf } from '../../../lib/lightning-address.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import type { PoolView } from '../relays/pool-view.ts';
import { validateZapReceipt, ZAP_RECEIPT_KIND } from './zap-receipt.ts';

/** How much everybody has sent to one address, as far as relays have receipts. */
export interface ZapTally {
  satsOf(pubkey: string): number;
  /** Counts, unless that was done a moment ago. */
  refresh(): void;
  onChange(listener: () => void): () => void;
}

export type ZapTallyNeeds = {
  readonly clock: Clock;
  readonly address: string;
  /** The key to which the receipts are written. */
  readonly recipient: string;
  readonly load: typeof fetch;
  openPool(): Pick<PoolView, 'subscribe' | 'close'>;
};

const FRESH_MS = 600_000;
const LISTENING_MS = 6_000;
const LONGEST_WAIT_MS = 5_000;
const MOST_RECEIPTS = 5_000;

export function createZapTally({ clock, address, recipient, load, openPool }: ZapTallyNeeds): ZapTally {
  const changes = createListeners('zaps');
  const msats = new Map<string, number>();
  const counted = new Set<string>();
  let provider: string | null = null;
  let freshUntil = 0;

  async function count(): Promise<void> {
    // Kept once found, so later rounds do not ask the server again. A null is not kept and is
    // looked up anew in the next round.
    provider ??= await fetchProvider(address, load);
    if (provider !== null) await listen(provider);
  }

  async function listen(provider: string): Promise<void> {
    let received = 0;
    const pool = openPool();
    const filter = { kinds: [ZAP_RECEIPT_KIND], authors: [provider], '#p': [recipient] };
    // Receipts are counted before they are checked, so invalid ones use up the limit as well. The
    // 5,000th is still looked at, the next one is not.
    pool.subscribe([filter], (receipt) => ++received <= MOST_RECEIPTS && add(receipt, provider));
    await pause(clock, LISTENING_MS);
    pool.close();
    changes.tell();
  }

  function add(receipt: NostrEvent, provider: string): void {
    const zap = validateZapReceipt(receipt, provider, recipient);
    // The invoice decides, not the id of the event: a second receipt for the same payment adds
    // nothing, even in a later round.
    if (!zap || counted.has(zap.invoice)) return;
    counted.add(zap.invoice);
    msats.set(zap.donor, (msats.get(zap.donor) ?? 0) + zap.msats);
  }

  return {
    // Rounded only after adding up: two zaps of 1,500 msats make 3 sats, not 2.
    satsOf: (pubkey) => Math.floor((msats.get(pubkey) ?? 0) / 1000),
    refresh() {
      if (clock.steadyMs() < freshUntil) return;
      // Set before the count begins, so that many pictures appearing together start one round. A
      // failed round also waits out the ten minutes.
      freshUntil = clock.steadyMs() + FRESH_MS;
      count().catch((error) => console.warn('Zaps could not be counted:', error));
    },
    onChange: changes.add,
  };
}

/** Who signs the receipts of this address. */
async function fetchProvider(address: string, load: typeof fetch): Promise<string | null> {
  const endpoint = payEndpointOf(address);
  if (!endpoint) return null;
  const response = await load(endpoint, {
    credentials: 'omit',
    referrerPolicy: 'no-referrer',
    signal: AbortSignal.timeout(LONGEST_WAIT_MS),
  });
  const answer: unknown = response.ok ? await response.json() : null;
  return isRecord(answer) && answer.allowsNostr === true ? readHexKey(answer.nostrPubkey) : null;
}
