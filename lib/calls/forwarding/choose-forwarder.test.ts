/*
 * Checks that the choice of a forwarder depends on which offers there are and not on their order,
 * and that offers count only while their member is present.
 */
import { expect, test } from 'vitest';
import { generateDeviceKeys } from '../../room/credentials/local-identity.ts';
import { chooseForwarder, namedHere } from './choose-forwarder.ts';

test('every device chooses the same forwarder, whatever the order of the offers', () => {
  // Two entries below share an address, so the smaller key decides between them. Sorting makes
  // that order known in advance.
  const keys = Array.from({ length: 4 }, () => generateDeviceKeys().pubkey).sort();
  const [first, later, second, plain] = keys as [string, string, string, string];
  // The last four must never win: no key, a key that is not on the curve, another scheme, and no
  // scheme at all.
  const named = [
    { url: 'ws://a.example', pubkey: plain },
    { url: 'wss://b.example', pubkey: second },
    { url: 'wss://a.example', pubkey: later },
    { url: 'wss://a.example', pubkey: first },
    { url: 'wss://0.example' },
    { url: 'wss://0.example', pubkey: 'f'.repeat(64) },
    { url: 'https://0.example', pubkey: first },
    { url: 'a.example', pubkey: first },
  ];
  const failed = new Set<string>();
  // Each round marks the last choice as failed, so the next in order must follow, down to the ws:
  // one and then null.
  for (const expected of [...keys, null]) {
    const mayTry = (pubkey: string) => !failed.has(pubkey);
    expect([named, named.toReversed()].map((each) => chooseForwarder(each, mayTry))).toEqual([expected, expected]);
    failed.add(expected ?? '');
  }
});

test('only members who are present can name a forwarder, and no blocked ones', () => {
  const offers = ['mallory', 'ann', 'ben'].map((participant) => ({
    participant,
    forwarders: [{ url: `wss://${participant}.example` }],
  }));
  const urls = (...here: readonly string[]) =>
    namedHere(
      offers,
      here.map((participant) => ({ participant })),
    ).map(({ forwarders: [named] }) => named?.url);
  // The result keeps the order of the offers, not that of the people.
  expect(urls('ben', 'ann')).toEqual(['wss://ann.example', 'wss://ben.example']);
  expect(urls()).toEqual([]);
});
