import { type NostrEvent, readEvent, tagValue } from '../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../lib/nostr/event-verifier.ts';
import { parseJson } from '../../../lib/parse-json.ts';

/** Who has paid, as the server that took the payment says (NIP-57). */
export type Zap = {
  readonly donor: string;
  /** Thousandths of a sat. */
  readonly msats: number;
  /** It is paid once, however many receipts there are. */
  readonly invoice: string;
};

export const ZAP_RECEIPT_KIND = 9735;
const ZAP_REQUEST_KIND = 9734;

/** Amount and unit stand before the last 1, what the receiver signed after it (BOLT 11). */
const INVOICE = /^lnbc([1-9]\d*)([munp]?)1[02-9ac-hj-np-z]{110,}$/;
const MSATS = { '': 100_000_000_000, m: 100_000_000, u: 100_000, n: 100 };

/** Null for an invoice without an amount, too. */
export function parseInvoiceMsats(invoice: string): number | null {
  const [, digits, unit] = INVOICE.exec(invoice.trim().toLowerCase()) ?? [];
  const amount = Number(digits);
  const msats = unit === 'p' ? amount / 10 : amount * MSATS[unit as keyof typeof MSATS];
  return Number.isSafeInteger(amount) && Number.isSafeInteger(msats) ? msats : null;
}

/** `receipt` came over a connection, which has checked its signature. */
export function validateZapReceipt(receipt: NostrEvent, provider: string, recipient: string): Zap | null {
  const isFor = (event: NostrEvent) => tagValue(event, 'p') === recipient;
  if (receipt.kind !== ZAP_RECEIPT_KIND || receipt.pubkey !== provider || !isFor(receipt)) return null;
  const request = readEvent(parseJson(tagValue(receipt, 'description') ?? ''));
  if (request?.kind !== ZAP_REQUEST_KIND || !isFor(request) || !verifyEventUncached(request)) return null;
  const invoice = (tagValue(receipt, 'bolt11') ?? '').trim().toLowerCase();
  const msats = parseInvoiceMsats(invoice);
  return msats === null ? null : { donor: request.pubkey, msats, invoice };
}
