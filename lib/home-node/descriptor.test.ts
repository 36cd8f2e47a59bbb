/*
 * Tests room descriptors, the links that carry them and the addresses a node may have. Fixed ids
 * and a stored link pin the exact serialised form, so a change of format shows up as a failure.
 * Most cases build a descriptor from the shared fixture, with `T` as the present time, then alter
 * one thing and read it back.
 */
import { expect, test } from 'vitest';
import { signEvent } from '../nostr/event.ts';
import { type DescriptorTerms, verifyNodeRoomDescriptor } from './descriptor.ts';
import { AUTHORITY, DAY, descriptorOf, key, pubkey, ROOM, T, terms } from './home-node-fixture.ts';
import { nodeLinkState, nodeRoomFromLink, nodeRoomLink, shortNodeRoomLink } from './link.ts';
import { checkNodeHostOrigin } from './origin.ts';

const BASE = 'https://app.example/j/';
/**
 * The extra 1 skips the `#` between the base address and the fragment.
 */
const fragmentOf = (link: string) => link.slice(BASE.length + 1);

/** Made by an earlier version. */
const SHORT =
  'BwAbhMVWexJkQJldPtWqugVl1x4YNGBIGf-cF_Xp1d0Hj-ihOK9poZq9nwLK3-ui-VWDBQkCI6V0IJVUUxqeOBD6mY7-XjZ2cisz-ZQ7gDg-ia4R3LPYpxTv90N0fv-NvqdpVbkAsEAbIw-06bZB-Pm4aCUIaFQWQlGTZZYCVlAh-pjLM7tWsyizDIv1g54kBYdHh5QIvbNiQdycLnxhn6oSspIJZwxub2RlLmV4YW1wbGU';

test('a descriptor is the same in every version, and its link has a long and a short form', () => {
  const { event } = descriptorOf();
  // A Nostr event id is a hash over the event's fields, so even another order of the JSON keys in
  // the content would change it.
  expect(event.id).toBe('e1437dbb99f42bea950808ae9fac467a16f0f58d4721b7bddfb9dba8d62e11ed');
  const [long, short] = [nodeRoomLink(BASE, event, T), shortNodeRoomLink(BASE, event, T)];
  expect([long, short].map((link) => fragmentOf(link).length)).toEqual([954, 239]);
  // The stored link is read beside the two new ones, so links that people already hold must go on
  // opening the same room.
  for (const link of [long, short, `${BASE}#${SHORT}`]) {
    expect(nodeRoomFromLink(link, T)).toMatchObject({
      room: ROOM,
      authority: pubkey(AUTHORITY),
      event: { id: event.id },
    });
  }
  // One character at a time is replaced by another, and each damaged link must be refused as a
  // whole, not read as a different room.
  for (let at = 0; at < SHORT.length; at++) {
    const changed = SHORT.slice(0, at) + (SHORT[at] === 'A' ? 'B' : 'A') + SHORT.slice(at + 1);
    expect(nodeRoomFromLink(`${BASE}#${changed}`, T), `character ${at}`).toBeNull();
  }
});

test.each<[string, Partial<DescriptorTerms>]>([
  ['comes from relays', { existing: { destruct: true, policy: { tier: 'open', members: [pubkey(4), pubkey(3)] } } }],
  ['ends', { endsAt: T + 30 * DAY }],
  ['has other ports', { turnPorts: { udpTcp: 5000, tls: 5001 } }],
])('a short link has the whole descriptor of a room that %s', (_what, changes) => {
  const node = descriptorOf(changes);
  const link = shortNodeRoomLink(BASE, node.event, T);
  // The leading `B` marks the short form. Without this check, a silent return to the long link
  // could still pass the comparison below.
  expect(fragmentOf(link)).toMatch(/^B/);
  expect(nodeRoomFromLink(link, T)).toEqual(node);
});

test('a room that was on relays keeps the order of its members', () => {
  // The id is pinned with member 4 before member 3, so a change that swapped them would fail here.
  const policy = { tier: 'open', members: [pubkey(4), pubkey(3)] };
  expect(descriptorOf({ existing: { destruct: false, policy } }).event.id).toBe(
    '5a8239ac7631251d666b2bf597b4c03b4f464c9965953e7f3e661270ad30fd99',
  );
});

test('a link says whether its room is still to come, or over', () => {
  const link = shortNodeRoomLink(BASE, descriptorOf({ endsAt: T + DAY }).event, T);
  // A clock may be 30 seconds behind the room's creation and the link still counts as open; at 31
  // seconds it is early. The end is exclusive, so at `T + DAY` exactly the room is over.
  expect(nodeLinkState(link, T - 30)?.state).toBe('open');
  expect(nodeLinkState(link, T - 31)).toEqual({ state: 'early', createdAt: T });
  expect(nodeLinkState(link, T + DAY)).toEqual({ state: 'ended', endsAt: T + DAY });
  expect(nodeLinkState(`${BASE}#${SHORT.slice(1)}`, T)).toBeNull();
});

test('a descriptor that another program wrote in another form has only a long link', () => {
  const { event } = descriptorOf();
  const { v, ...rest } = JSON.parse(event.content);
  // The data stay the same and only `v` moves to the end of the JSON text. The short form cannot
  // reproduce that text, so the function must return the long link.
  const other = signEvent({ ...event, content: JSON.stringify({ ...rest, v }) }, key(AUTHORITY));
  expect(shortNodeRoomLink(BASE, other, T)).toBe(nodeRoomLink(BASE, other, T));
});

test.each<[string, (content: string) => string]>([
  ['a space', (content) => content.replace(':', ': ')],
  ['another room', (content) => content.replace(ROOM, 'ab'.repeat(32))],
  ['an unknown field', (content) => content.replace('{', '{"more":1,')],
  ['files', (content) => content.replace('"off"', '"client"')],
  ['an end that no tag says', (content) => content.replace('}', `,"ends":${T + DAY}}`)],
  ['a node in the next room', (content) => content.replace('node.example', 'node.local')],
])('refuses a descriptor with %s', (_what, change) => {
  const { event } = descriptorOf();
  // The altered content is signed again with the right key. The refusal must therefore come from
  // the rules for the content and not from a broken signature.
  const other = signEvent({ ...event, content: change(event.content) }, key(AUTHORITY));
  // The unaltered event is accepted first, so the null below cannot be due to a faulty fixture.
  expect(verifyNodeRoomDescriptor(event, T)).not.toBeNull();
  expect(verifyNodeRoomDescriptor(other, T)).toBeNull();
});

test('refuses to make a descriptor with invalid terms', () => {
  const members = Array.from({ length: 49 }, (_, index) => pubkey(index + 1));
  // Some values sit right at a limit: an end at `T` leaves the room no time at all, and one second
  // over 30 days is too long, while exactly 30 days is accepted in the table further up.
  const wrong: Partial<DescriptorTerms>[] = [
    { serviceKey: pubkey(AUTHORITY) },
    { endsAt: T },
    { endsAt: T + 30 * DAY + 1 },
    { turnPorts: { udpTcp: 1023, tls: 5349 } },
    { existing: { destruct: false, policy: { tier: 'open', members } } },
  ];
  // Each change is applied alone to valid terms, so one wrong value cannot hide that another is
  // let through.
  for (const changes of wrong)
    expect(() => descriptorOf({ ...terms, ...changes })).toThrow('invalid node room evidence');
});

// Only a plain https origin with a public host name passes. A trailing slash, a port, an IP
// address, a `.local` name with or without the final dot, an underscore and a name with a single
// label are each refused.
test.each<[string, boolean]>([
  ['https://node.example', true],
  ['https://my-node.at-home.example', true],
  ['https://node.example/', false],
  ['https://node.example:8443', false],
  ['http://node.example', false],
  ['https://192.0.2.1', false],
  ['https://printer.local.', false],
  ['https://printer.local', false],
  ['https://my_node.example', false],
  ['https://node', false],
])('%s is the address of a node: %s', (origin, isOne) => {
  expect(checkNodeHostOrigin(origin)).toBe(isOne);
});
