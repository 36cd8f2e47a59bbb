/*
 * Seals events and one index page with real Web Crypto keys and reads them back. In the first test
 * keys, event and nonces are all fixed, so ids, derived names and ciphertext hashes can be
 * compared with written values. The second test alters a sealed record or its place and expects
 * null, and the third probes the limits of what may be kept.
 */
import { expect, test } from 'vitest';
import { toHex } from '../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../lib/crypto/hash.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import { eventKey, streamKey } from './archive-keys.ts';
import { isArchivableEvent, openEvent, sealEvent, streamTag } from './sealed-event.ts';
import { openEntries, sealPage } from './sealed-page.ts';

const ROOM = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
const SECOND = 1_767_225_600;
/**
 * Counts upwards from `first`: `sequence(64, 12)` gives the bytes 64 to 75. The two keys (0 to 31
 * and 32 to 63) and the two nonces (64 to 75 and 80 to 91) share no range.
 */
const sequence = (first: number, length = 32) => Uint8Array.from({ length }, (_, index) => first + index);
const sign = (content: string, tags = [['d', ROOM]]) =>
  signEvent({ kind: 1460, created_at: SECOND, tags, content }, new Uint8Array(32).fill(1), new Uint8Array(32));
const hashed = (bytes: ArrayBuffer) => [bytes.byteLength, toHex(sha256(new Uint8Array(bytes)))];

const importedKeys = async () => ({
  name: await crypto.subtle.importKey('raw', sequence(0), { name: 'HMAC', hash: 'SHA-256' }, false, ['sign']),
  seal: await crypto.subtle.importKey('raw', sequence(32), 'AES-GCM', false, ['encrypt', 'decrypt']),
});

async function openPlace() {
  const keys = await importedKeys();
  const stream = { kind: 1460, d: ROOM };
  return { keys, stream, streamKey: await streamKey(keys, stream) };
}

test('what is stored stays as it is, so that every version of the program can open it', async () => {
  const place = await openPlace();
  const { keys } = place;
  // Records are looked up under names derived like this one. If the value moved, what already lies
  // on a disk would no longer be found.
  expect(place.streamKey).toBe('ef14e90dd56f56966295651691363df147f351232ab35b2e976dd68ad03562ec');
  const rekeys = 'c8ca5ac4ca233d625f7382fbbd94ed9e8274735f9ff0466c7f59d85b5f6d0273';
  expect(await streamKey(keys, { kind: 1462, d: ROOM })).toBe(rekeys);

  const event = sign('hello');
  expect(event.id).toBe('518ca22088f3e1fd149381314a8c1d9ee0e72183fe1d4a1f4abecbf10c99a234');
  const key = '50c2d28bacfadd067e81a5a86066ed987a2ad346964295c620e629b8192e35d0';
  expect(await eventKey(keys, event.id)).toBe(key);

  const plain = await sealEvent(place, { event }, sequence(64, 12));
  expect(plain).toMatchObject({ key, stream: place.streamKey, version: 1, nonce: sequence(64, 12).buffer });
  // The JSON has 432 bytes and AES-GCM adds a tag of 16, which makes 448. The quiet copy below is
  // longer by the 13 bytes of `,"quiet":true`.
  expect(hashed(plain.ciphertext)).toEqual([448, '75c5f18cd0f28168c04a6fb7d198f766468f746b781b12db976bfcd893709915']);
  const quiet = await sealEvent(place, { event, quiet: true }, sequence(64, 12));
  expect(hashed(quiet.ciphertext)).toEqual([461, '5526d012eee885ac80ab92ed37afdbad5501ba9cc3fc24d7361e3ca2fa13144b']);
  expect([await openEvent(place, plain), await openEvent(place, quiet)]).toEqual([{ event }, { event, quiet: true }]);

  const page = await sealPage(
    place,
    '00000000-0000-4000-8000-000000000001',
    [[SECOND, event.id, false]],
    sequence(80, 12),
  );
  expect(hashed(page.bytes)).toEqual([103, '03c443df245d0fd4736dfbd15ed434ba6b8e4270b3e3dcf7654d33ddf0863a28']);
  // A page is sealed for its own key, so under another one it does not decrypt. Unlike
  // `openEvent`, which answers null, this throws.
  await expect(openEntries(place, { ...page, key: 'another' })).rejects.toThrow(
    'The saved history index is unreadable.',
  );
});

test('a record that is damaged or stands in the place of another does not open', async () => {
  const place = await openPlace();
  const record = await sealEvent(place, { event: sign('hello') });
  const another = await sealEvent(place, { event: sign('goodbye') });
  // Keeps the stream key of `place`, so the record still decrypts and is refused only because its
  // kind is 1460 and not 1462.
  const elsewhere = { ...place, stream: { kind: 1462, d: ROOM } };
  // A wrong version or stream is refused before anything is decrypted. With the key of another
  // record decryption succeeds, and only the key derived again from the event id shows the swap.
  for (const change of [{ version: 2 }, { nonce: new ArrayBuffer(16) }, { stream: 'other' }, { key: another.key }]) {
    expect(await openEvent(place, { ...record, ...change })).toBeNull();
  }
  expect(await openEvent(elsewhere, record)).toBeNull();
});

test('only whole events of a stream can be kept', () => {
  const event = sign('hello');
  // The first `d` counts and is lowercased, and later ones are ignored.
  expect(
    streamTag({
      tags: [
        ['e', 'x'],
        ['d', 'ABC'],
        ['d', 'other'],
      ],
    }),
  ).toBe('abc');
  // Both limits are inclusive: 131,072 characters of content and 128 of `d` pass, and one more of
  // either is refused below.
  const kept = [event, sign('x'.repeat(131_072)), sign('', [['d', 'x'.repeat(128)]])];
  const refused = [
    null,
    sign('x'.repeat(131_073)),
    ...[[], [['d', '']], [['d']], [['d', 'x'.repeat(129)]]].map((tags) => sign('', tags)),
    { ...event, id: event.id.toUpperCase() },
    { ...event, content: 'changed' },
    { ...event, created_at: 0.5 },
  ];
  expect(kept.map(isArchivableEvent)).toEqual(kept.map(() => true));
  expect(refused.map(isArchivableEvent)).toEqual(refused.map(() => false));
});
