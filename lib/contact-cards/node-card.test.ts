/*
 * Checks readNodeCard with one signed card and variations of it, and readOnionHost with one name
 * and misspellings of it. The card helper assembles the bytes from hex, with the signature and the
 * hints replaceable. The table of refusals gives the clock, the highest known serial and the
 * expected rule for each case.
 */
import { expect, test } from 'vitest';
import { fromHex } from '../crypto/bytes.ts';
import { readOnionHost } from '../nostr/onion-host.ts';
import { readNodeCard } from './node-card.ts';

const T = 1_767_225_600;
const NODE = '03a107bff3ce10be1d70dd18e74bc09967e4d6309ba50d5f1ddc8664125531b8';
/**
 * Fits only the card without hints. The cases with other hints can still use it, because hints are
 * checked before the signature.
 */
const SIGNATURE =
  '49c2b6d9726615fa5ddc2d6647b4d8dac657ff420cd873578dde6c80ee7312' +
  'ca532d7e6bbd5cc664968e4f1f3f11141bb728a1e7ceadf03adcce14dfd2e2c500';
/**
 * Eight big-endian bytes as 16 digits: 7 becomes 0000000000000007. Without the padding, all later
 * fields would shift.
 */
const number = (value: number) => value.toString(16).padStart(16, '0');
const card = (signature = SIGNATURE, hints = '00') =>
  fromHex(`5456543101${NODE}${number(T)}${number(T + 86_400)}${number(7)}${hints}${signature}`);

test('reads the card that a machine has signed', () => {
  const read = { nodeId: NODE, issuedAt: T, expiresAt: T + 86_400, serial: 7, relays: [], onions: [] };
  expect(readNodeCard(card(), T)).toEqual({ ok: true, card: read });
  // a signature that is valid only when points of small order are accepted
  const loose =
    '6a84d583f06569edb3f5ed77df65544b27d6948b4f0b2cb76f33dd8413b20719' +
    '6d71e859793f3f50bcd872acce56016a17a3f0c4d44df3c6d19be96199ffc000';
  // A count of one, then the hint: kind 1, a two-byte length and the text.
  const relay = (text: string) => {
    const bytes = Buffer.from(text);
    return `01${(1).toString(16).padStart(2, '0')}${bytes.length.toString(16).padStart(4, '0')}${bytes.toString('hex')}`;
  };
  const refused: [Uint8Array, number, number | undefined, number, string][] = [
    [card().subarray(1), T, undefined, 1, 'length'],
    [card().with(4, 2), T, undefined, 2, 'magic or version'],
    [card(SIGNATURE, '11'), T, undefined, 3, 'hint count'],
    [card(SIGNATURE, relay('\ufeffwss://relay.example/')), T, undefined, 3, 'relay hint utf-8'],
    [card(SIGNATURE, relay('http://relay.example/')), T, undefined, 3, 'relay hint url'],
    [card(SIGNATURE, `${relay('wss://relay.example/')}00`), T, undefined, 3, 'hints do not end at the signature'],
    [card(loose), T, undefined, 4, 'signature'],
    [card(), T - 301, undefined, 5, 'issued in the future'],
    [card(), T + 86_400, undefined, 6, 'expired'],
    [card(), T, 7, 8, 'stale serial'],
  ];
  for (const [bytes, now, highest, rule, reason] of refused) {
    expect(readNodeCard(bytes, now, highest), reason).toEqual({ ok: false, rule, reason });
  }
  // Both limits at their edge: a clock exactly 300 seconds behind the issue time, and serial 7
  // after 6.
  expect(readNodeCard(card(), T - 300, 6).ok).toBe(true);
});

test('refuses a mistyped onion name', () => {
  const host = 'aoqqpp7tzyil4hlq3umoos6atft6jvrqtosq2xy53sdgiesvgg4bqead.onion';
  expect(readOnionHost(host.toUpperCase())).toBe(host);
  for (const wrong of [host.replace('aoq', 'boq'), host.slice(1), 'relay.example'])
    expect(readOnionHost(wrong)).toBeNull();
});
