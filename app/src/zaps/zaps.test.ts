/*
 * Checks the way from a Lightning address to a sum per donor: reading addresses, working out
 * invoice amounts, accepting receipts and counting them. The receipts come from the fixture,
 * signed with fixed keys, and the tally runs on a fake clock.
 */
import { expect, test, vi } from 'vitest';
import { normaliseLightningAddress, payEndpointOf } from '../../../lib/lightning-address.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import {
  ann,
  annSk,
  ben,
  benSk,
  maker,
  otherSk,
  REST,
  server,
  serverSk,
  tagged,
  zap,
  zapServices,
} from './zap-fixture.ts';
import { parseInvoiceMsats, validateZapReceipt } from './zap-receipt.ts';
import { createZapTally } from './zap-tally.ts';

test('an address is a name at a host', () => {
  expect(normaliseLightningAddress('  Ann.B-1_@Pay.Example.org ')).toBe('ann.b-1_@pay.example.org');
  expect(payEndpointOf('ann@example.org')).toBe('https://example.org/.well-known/lnurlp/ann');
  // Each fails for its own reason, such as a missing name, a second @, a host without a dot, an IP
  // address or a slash in the name.
  const wrong = ['ann', '@example.org', 'a@b@example.org', 'ann@localhost', 'ann@127.0.0.1', 'ann@-a.org', 'a/b@c.org'];
  for (const text of [...wrong, 'ann@example.org/x', `${'a'.repeat(65)}@b.org`]) {
    expect([normaliseLightningAddress(text), payEndpointOf(text)], text).toEqual([null, null]);
  }
});

test.each([
  ['lnbc5n', 500],
  ['LNBC20U', 2_000_000],
  ['lnbc1m', 100_000_000],
  ['lnbc2', 200_000_000_000],
  ['lnbc250p', 25],
  ['lnbc25p', null],
  ['lnbc0n', null],
  ['lnbc01n', null],
  ['lnbc', null],
  ['lntb5n', null],
  ['lnbc99999999999999999p', null],
  ['lnbc999999', null],
])('an invoice of %s is worth %s thousandths of a sat', (amount, msats) => {
  expect(parseInvoiceMsats(amount + REST)).toBe(msats);
  // Without the 1 that ends the amount nothing can be read. The next check leaves 109 characters
  // after it, one too few.
  expect(parseInvoiceMsats(amount + REST.slice(1))).toBeNull();
  expect(parseInvoiceMsats(amount + REST.slice(0, -1))).toBeNull();
});

test('a receipt counts when the server of the address has signed it, and the donor what it is about', () => {
  const zapped = (receipt: NostrEvent) => validateZapReceipt(receipt, server, maker)?.donor;
  expect(zapped(zap(annSk, 'lnbc5n'))).toBe(ann);
  expect(zapped(zap(annSk, 'lnbc5n', { signer: otherSk }))).toBeUndefined();
  // The receipt still names the maker, but the request inside names Ben, and both have to agree.
  expect(zapped(zap(annSk, 'lnbc5n', { to: ben }))).toBeUndefined();
  // The donor is swapped after signing, so the signature of the request no longer fits.
  expect(zapped(zap(annSk, 'lnbc5n', { request: { pubkey: ben } }))).toBeUndefined();
  expect(zapped(tagged(9735, [['p', maker]], serverSk))).toBeUndefined();
});

test('each payment is counted once, however often it is asked for and told of', async () => {
  const clock = createFakeClock();
  const receipts = [zap(annSk, 'lnbc20u'), zap(annSk, 'lnbc10u'), zap(benSk, 'lnbc15n')];
  const services = zapServices(receipts);
  const [load, openPool] = [vi.fn(services.load), vi.fn(services.openPool)];
  const tally = createZapTally({ ...services, clock, load, openPool });
  const changed = vi.fn();
  tally.onChange(changed);
  for (const _avatar of [1, 2, 3]) tally.refresh();
  await clock.pass(60_000);
  tally.refresh();
  await clock.pass(0);
  // 20u and 10u are 2,000 and 1,000 sats. 15n are 1.5 sats, rounded down to 1.
  expect([tally.satsOf(ann), tally.satsOf(ben), tally.satsOf(maker)]).toEqual([3000, 1, 0]);
  expect([changed, openPool].map((each) => each.mock.calls.length)).toEqual([1, 1]);

  await clock.pass(600_000);
  // the server has said it once more, in other words
  receipts.push({ ...(receipts[0] as NostrEvent), id: 'f'.repeat(64) }, zap(annSk, 'lnbc30u'));
  tally.refresh();
  await clock.pass(60_000);
  // The repeated receipt has a new id but a known invoice, so only the 3,000 sats of 30u are
  // added.
  expect([tally.satsOf(ann), tally.satsOf(ben)]).toEqual([6000, 1]);
  expect(load).toHaveBeenCalledExactlyOnceWith('https://example.org/.well-known/lnurlp/maker', expect.anything());
});
