/*
 * Checks the links of both schemes as text: built, read back, turned from our invitation into the
 * signer's link, and moved to other relays. The expected strings are exact, so the order of the
 * query parameters and the way they are escaped count as well.
 */
import { expect, test } from 'vitest';
import { PUBKEY_1, PUBKEY_2 } from '../login-fixture.ts';
import {
  buildBunkerUriFromNostrConnectUri,
  buildNostrConnectUri,
  parseBunkerLink,
  parseNostrConnectLink,
  withRelays,
} from './signer-links.ts';

const SECRET = '0123456789abcdef0123456789abcdef';
const INVITATION = `nostrconnect://${PUBKEY_1}?relay=wss%3A%2F%2Fr.example%2F&secret=${SECRET}&perms=sign_event%2Cnip44_encrypt%2Cnip44_decrypt&name=Quendle&url=https%3A%2F%2Fapp.example`;

test('our own link says what signers read, and becomes the link of the signer that answered', () => {
  // Blanks around a relay are trimmed and the empty entry is dropped, which leaves one relay in
  // the link.
  const invitation = { clientPubkey: PUBKEY_1, secret: SECRET, relays: [' wss://r.example/ ', ''] };
  const perms = ['sign_event', 'nip44_encrypt', 'nip44_decrypt'];
  const link = buildNostrConnectUri({ ...invitation, perms, appName: 'Quendle', appUrl: 'https://app.example' });
  expect(link).toBe(INVITATION);
  // Without permissions, name and address the query simply ends after the secret.
  expect(buildNostrConnectUri(invitation)).toBe(INVITATION.split('&perms')[0]);
  expect(parseNostrConnectLink(link.replace(PUBKEY_1, PUBKEY_1.toUpperCase()), PUBKEY_1).secret).toBe(SECRET);

  const stored = `bunker://${PUBKEY_2}?relay=wss%3A%2F%2Fr.example%2F&secret=${SECRET}`;
  // The key comes out in small letters, and only relay and secret are carried over.
  expect(buildBunkerUriFromNostrConnectUri(link, PUBKEY_2.toUpperCase())).toBe(stored);
  expect(() => parseNostrConnectLink(link, PUBKEY_2)).toThrow('nostrconnect-client-pubkey-mismatch');
  // Relays are checked before the secret is read.
  expect(() => parseNostrConnectLink(`nostrconnect://${PUBKEY_1}?secret=a`, PUBKEY_1)).toThrow('relay-url-required');
});

test('a signer’s link is read however it is written, and again after its relays were changed', () => {
  const pointer = { pubkey: PUBKEY_2, relays: ['wss://r.example/'], secret: 'a b' };
  const query = 'relay=wss%3A%2F%2Fr.example%2F&secret=a%20b&name=My%20Signer';
  // The variants differ in case, outer white space, a slash before the query, escaping, and a
  // space written as %20 or +.
  for (const link of [
    `bunker://${PUBKEY_2}?${query}`,
    ` BUNKER://${PUBKEY_2.toUpperCase()}?${query.replaceAll('%20', '+')}\n`,
    `bunker://${PUBKEY_2}/?relay=wss://r.example/&secret=a+b`,
  ]) {
    expect(parseBunkerLink(link), link).toEqual(pointer);
  }
  const moved = withRelays(`bunker://${PUBKEY_2}?${query}`, ['wss://a.example', 'wss://b.example']);
  // The new relays come first and the other parameters follow in their old order. The space is now
  // written as +, which reads back the same.
  expect(moved).toBe(
    `bunker://${PUBKEY_2}?relay=wss%3A%2F%2Fa.example&relay=wss%3A%2F%2Fb.example&secret=a+b&name=My+Signer`,
  );
  expect(parseBunkerLink(moved)?.secret).toBe('a b');

  // In turn: nothing, a key without scheme, a link without a relay, and a relay that is not a
  // WebSocket address.
  for (const text of ['', PUBKEY_2, `bunker://${PUBKEY_2}`, `bunker://${PUBKEY_2}?relay=https://r.example`]) {
    expect(parseBunkerLink(text), text).toBeNull();
  }
});
