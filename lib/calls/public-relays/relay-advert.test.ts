/*
 * Signs adverts with one fixed key and checks them at the fixed time NOW, so no result depends on
 * the real clock. A helper builds a valid advert and applies the changes that a test asks for, so
 * that a refusal can be traced to the change. The last two tests pass such adverts to the store of
 * watermarks, where the order matters: each verdict depends on what was accepted before.
 */
import { expect, test } from 'vitest';
import { type NostrEvent, signEvent, type UnsignedEvent } from '../../nostr/event.ts';
import { createAdvertWatermarks } from './advert-watermarks.ts';
import { checkPublicRelayAdvert } from './relay-advert.ts';

const NOW = 1_767_225_600;
const operator = new Uint8Array(32).fill(9);
/**
 * The second address has its host in capitals. It must count as the same host, and still come back
 * as it was written.
 */
const OFFER = {
  credentials: 'https://relay.example.org/v1/public/credentials',
  urls: ['turn:relay.example.org:3478?transport=udp', 'turns:RELAY.example.org:443'],
  note: 'Be kind',
};

type Changes = Partial<UnsignedEvent> & { readonly tag?: readonly (readonly string[])[]; readonly offer?: object };

function advert({ tag = [], offer, ...changes }: Changes = {}, secretKey = operator): NostrEvent {
  const tags = new Map<string, readonly (readonly string[])[]>(
    Object.entries({ d: 'wirrel-turn', v: '1', auth: 'public', expiration: `${NOW + 3600}`, status: 'open' }).map(
      ([name, value]) => [name, [[name, value]]],
    ),
  );
  // A given name replaces the default tag of that name, but keeps all entries given for it. This
  // is how two d tags can both reach the event.
  for (const [name = ''] of tag)
    tags.set(
      name,
      tag.filter((each) => each[0] === name),
    );
  const content = JSON.stringify({ ...OFFER, ...offer });
  // The changes come last, so a content given directly wins over the one built from the offer.
  return signEvent({ kind: 31_478, created_at: NOW, tags: [...tags.values()].flat(), content, ...changes }, secretKey);
}

test('an advert names a relay, the address for logins, and the operator’s statements', () => {
  const tag = [
    ['g', 'NL'],
    ['privacy', 'https://www.example.org/privacy'],
  ];
  expect(checkPublicRelayAdvert(advert({ tag }), NOW)).toMatchObject({
    region: 'NL',
    privacy: 'https://www.example.org/privacy',
    expiresAt: NOW + 3600,
    offer: { ...OFFER, host: 'relay.example.org' },
  });
});

const tagged = (...tag: readonly (readonly string[])[]) => advert({ tag });

// Several values lie just past a limit: an end 7201 seconds after the creation instead of 7200, a
// creation 601 seconds ahead instead of 600, and 71 letters that take 142 bytes where 140 are
// allowed. The doubled urls still parse to the valid list, so only counting the names in the text
// reveals them.
test.each<[string, NostrEvent]>([
  ['another signature', { ...advert(), sig: advert({ created_at: NOW - 1 }).sig }],
  ['another kind', advert({ kind: 31_479 })],
  ['two names', tagged(['d', 'wirrel-turn'], ['d', 'other'])],
  ['more than a value', tagged(['expiration', `${NOW + 3600}`, 'x'])],
  ['an end that has come', tagged(['expiration', `${NOW}`])],
  ['too late an end', tagged(['expiration', `${NOW + 7201}`])],
  ['a time to come', advert({ created_at: NOW + 601 })],
  ['a region in words', tagged(['g', 'nl'])],
  ['a privacy page in the network at home', tagged(['privacy', 'https://router.lan/x'])],
  ['a privacy page with a question', tagged(['privacy', 'https://www.example.org/x?who=me'])],
  ['a member twice', advert({ content: JSON.stringify(OFFER).replace('{', '{"urls":[],') })],
  ['a member more', advert({ offer: { more: 1 } })],
  ['another login page', advert({ offer: { credentials: `${OFFER.credentials}/` } })],
  [
    'a login page at a port',
    advert({ offer: { credentials: 'https://relay.example.org:8443/v1/public/credentials' } }),
  ],
  ['a login page on this computer', advert({ offer: { credentials: 'https://127.0.0.1/v1/public/credentials' } })],
  ['a relay elsewhere', advert({ offer: { urls: ['turn:other.example.org'] } })],
  ['a relay at another port', advert({ offer: { urls: ['turn:relay.example.org:3479'] } })],
  ['TLS over UDP', advert({ offer: { urls: ['turns:relay.example.org?transport=udp'] } })],
  ['five relays', advert({ offer: { urls: Array(5).fill('turn:relay.example.org') } })],
  ['no relay', advert({ offer: { urls: [] } })],
  ['too long a note', advert({ offer: { note: 'é'.repeat(71) } })],
  ['a note of two lines', advert({ offer: { note: 'a\nb' } })],
])('%s is refused', (_, event) => expect(checkPublicRelayAdvert(event, NOW)).toBeNull());

test('an older advert cannot be replayed, also after a restart', () => {
  const known = createAdvertWatermarks([]);
  const [first, second] = [advert(), advert({ created_at: NOW + 1 })];
  // The second advert is as old as the first but has another id, and a tie does not replace what
  // is known.
  expect([first, advert({ offer: { note: 'Other' } }), second, first].map((event) => known.accept(event, NOW))).toEqual(
    [true, false, true, false],
  );
  const again = createAdvertWatermarks(known.kept(NOW));
  expect(again.open(NOW)).toEqual([]);
  // After a restart only the time and id are known, so at NOW + 1 just the advert with the stored
  // id gets in.
  expect(
    [first, advert({ created_at: NOW + 1, offer: {}, tag: [['g', 'NL']] }), second].map((event) =>
      again.accept(event, NOW),
    ),
  ).toEqual([false, false, true]);
  expect(again.open(NOW)).toHaveLength(1);

  const withdrawn = advert({ created_at: NOW + 2, content: '{}', tag: [['status', 'withdrawn']] });
  expect([withdrawn, second].map((event) => again.accept(event, NOW))).toEqual([true, false]);
  // The withdrawal stays as a watermark without an offer, and lapses at NOW + 2 + 7200.
  expect([again.open(NOW), again.kept(NOW + 7202)]).toEqual([[], []]);
});

test('strangers cannot fill the memory, and known relays stay', () => {
  const full = Array.from({ length: 1024 }, (_, index) => ({
    key: index.toString(16).padStart(64, '0'),
    id: 'a'.repeat(64),
    createdAt: NOW,
  }));
  expect(createAdvertWatermarks(full).accept(advert(), NOW)).toBe(false);
  const { pubkey: key, id } = advert({ created_at: NOW - 1 });
  // The store is full here too, but the limit applies only to unknown keys.
  expect(createAdvertWatermarks([{ key, id, createdAt: NOW - 1 }, ...full.slice(1)]).accept(advert(), NOW)).toBe(true);
});
