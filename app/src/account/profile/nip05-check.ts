import { isRecord } from '../../../../lib/check.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';

/** Whether a domain says that an address belongs to a key. Never fails. */
export type AddressCheck = (address: string, pubkey: string, signal: AbortSignal) => Promise<boolean>;

const ADDRESS = /^([a-z0-9_.-]+)@([a-z0-9](?:[a-z0-9.-]*[a-z0-9])?)$/i;
const LONGEST_ADDRESS = 254;
const PATIENCE_MS = 5_000;

/**
 * Asks the domain's own document (NIP-05). It learns this device's network address, so nobody is asked unless the person
 * wants it. A redirect would let one domain speak for another.
 */
export function createAddressCheck(load: typeof fetch, clock: Clock): AddressCheck {
  return async (address, pubkey, signal) => {
    const [, name, domain] = (address.length <= LONGEST_ADDRESS && ADDRESS.exec(address)) || [];
    if (!name || !domain) return false;
    const patience = new AbortController();
    const stopWaiting = clock.later(() => patience.abort(), PATIENCE_MS);
    try {
      const answer = await load(`https://${domain}/.well-known/nostr.json?name=${encodeURIComponent(name)}`, {
        redirect: 'error',
        credentials: 'omit',
        referrerPolicy: 'no-referrer',
        signal: AbortSignal.any([signal, patience.signal]),
      });
      const document: unknown = answer.ok ? await answer.json() : null;
      const names = isRecord(document) ? document.names : null;
      return isRecord(names) && Object.hasOwn(names, name) && names[name] === pubkey;
    } catch {
      return false;
    } finally {
      stopWaiting();
    }
  };
}
