/*
 * Checks how access events are read, and what a device's ledger concludes from them. Events are
 * signed with fixed keys and then varied, either by signing anew or by changing the plain object
 * and keeping the old signature. The ledger tests offer such events and ask which grants hold,
 * what the server has still to be told and whether the device is locked out. Times are passed in,
 * so the real clock plays no part.
 */
import { describe, expect, test } from 'vitest';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { signEvent } from '../nostr/event.ts';
import { type NodeGrant, parseNodeAccessEvent } from './access-event.ts';
import { createGrantLedger } from './grant-ledger.ts';
import { createNodeGrant, createNodeReset, createNodeRevocation, type GrantTerms } from './sign-access.ts';

const NOW = 1_767_225_600;
const DAY = 86_400;
const authoritySk = new Uint8Array(32).fill(1);
const authority = publicKeyOf(authoritySk);
const identity = { authority, roomId: 'ab'.repeat(32), device: publicKeyOf(new Uint8Array(32).fill(2)) };
const server = 'node.example';

const terms: GrantTerms = {
  roomId: identity.roomId,
  device: identity.device,
  server,
  bytes: 1000n,
  grantId: 'cd'.repeat(16),
  scopes: ['get', 'upload'],
  createdAt: NOW,
  expiration: NOW + 30 * DAY,
};
const grant = (changes: Partial<GrantTerms> = {}) => createNodeGrant({ ...terms, ...changes }, authoritySk);
/**
 * Gives no keepers, servers or time, so only form, lifetime and signature decide.
 */
const parsed = (event: unknown) => {
  const result = parseNodeAccessEvent(event);
  return result.ok ? (result.parsed as NodeGrant) : null;
};

describe('reading an access event', () => {
  const event = grant();
  // The cases share `event`, so `change` gets a copy of its tag list. Signing anew lets a changed
  // event still be valid, as the one with the most bytes is below.
  const withTags = (change: (tags: (readonly string[])[]) => unknown) =>
    signEvent({ ...event, tags: change([...event.tags]) as string[][] }, authoritySk);
  const withBytes = (bytes: string) =>
    withTags((tags) => tags.map((tag) => (tag[0] === 'bytes' ? ['bytes', bytes] : tag)));

  test('an access event says which device may do what, where and until when', () => {
    // The terms list `get` before `upload`, but they come back the other way round. Reading keeps
    // the order of the tags, so it is `createNodeGrant` that orders them.
    expect(parsed(event)).toMatchObject({ ...terms, type: 'grant', signer: authority, scopes: ['upload', 'get'] });
    expect(parsed(withBytes(String(2n ** 63n - 1n)))?.bytes).toBe(2n ** 63n - 1n);
    const longest = grant({ expiration: NOW + 90 * DAY });
    expect(parsed(longest)?.expiration).toBe(NOW + 90 * DAY);
  });

  // Each row passes the checks that come before the one it names. The oversized event also has
  // content, which would make it malformed if size were not checked first. The lifetime row relies
  // on `expiration` being the last tag; otherwise there would be two. An expiration equal to `NOW`
  // is already over.
  test.each<[string, number, () => unknown]>([
    ['malformed', 400, () => withBytes('01')],
    ['malformed', 400, () => withBytes(String(2n ** 63n))],
    ['malformed', 400, () => withTags((tags) => tags.filter(([name]) => name !== 'bytes'))],
    ['malformed', 400, () => withTags((tags) => [...tags, ['scope', 'get']])],
    ['malformed', 400, () => withTags((tags) => [...tags, ['d', terms.roomId]])],
    ['malformed', 400, () => withTags((tags) => [...tags, ['note', 'x']])],
    ['malformed', 400, () => ({ ...event, more: 1 })],
    ['malformed', 400, () => null],
    ['too-large', 413, () => ({ ...event, content: 'x'.repeat(16_384) })],
    ['lifetime', 400, () => withTags((tags) => [...tags.slice(0, -1), ['expiration', `${NOW + 90 * DAY + 1}`]])],
    ['signature', 401, () => ({ ...event, sig: grant({ bytes: 2n }).sig })],
    ['keeper', 403, () => createNodeGrant(terms, new Uint8Array(32).fill(3))],
    ['server', 403, () => grant({ server: 'other.example' })],
    ['future', 403, () => grant({ createdAt: NOW + 31 })],
    ['expired', 403, () => grant({ createdAt: NOW - 10, expiration: NOW })],
  ])('is refused as %s (%i)', (reason, status, make) => {
    const check = { keepers: [authority], servers: [server], now: NOW };
    expect(parseNodeAccessEvent(make(), check)).toEqual({ ok: false, status, reason });
  });
});

describe('keeping a ledger', () => {
  test('knows which grants are valid, and which events the server still needs', () => {
    const ledger = createGrantLedger(identity);
    const event = grant();
    // The second offer has the same creation time as the entry held, and only a later one replaces
    // it.
    expect([ledger.offer(event), ledger.offer(event)]).toEqual([true, false]);
    expect(ledger.grantsFor(server, NOW)).toHaveLength(1);
    expect(ledger.grantsFor('other.example', NOW)).toEqual([]);
    expect(ledger.ownToPost(server, NOW)).toEqual(event);
    ledger.acknowledge(server, event.id);
    expect(ledger.ownToPost(server, NOW)).toBeNull();

    // It has the same grant id and is one second later, so it replaces the device's own grant and
    // is also kept among the revocations.
    const revocation = createNodeRevocation(parsed(event) as NodeGrant, authoritySk, NOW + 1);
    expect(ledger.offer(revocation)).toBe(true);
    expect(ledger.grantsFor(server, NOW + 1)).toEqual([]);
    // The revoked entry stays in the ledger. That is how a device which lost its access differs
    // from one that never had any.
    expect(ledger.lockedOut(server, NOW + 1)).toBe(true);
    expect(ledger.carry(server, NOW + 1)).toEqual([revocation]);

    // The round trip through JSON works because a snapshot holds the signed events, whose numbers
    // of bytes are text, and not the parsed grants with their bigints.
    const kept = createGrantLedger(identity, JSON.parse(JSON.stringify(ledger.snapshot())));
    expect(kept.lockedOut(server, NOW + 1)).toBe(true);
    kept.acknowledge(server, revocation.id);
    // A mark is restored only if its event is held as well. Here both are, so the revocation need
    // not be carried again.
    const again = createGrantLedger(identity, kept.snapshot());
    expect(again.carry(server, NOW + 1)).toEqual([]);
  });

  // Offering a reset deletes no grants. The times are compared when the ledger is asked, with
  // equal seconds counting as ended, so the order of arrival does not matter.
  test('counts a grant from the same second as a reset as cancelled, whichever came first', () => {
    const reset = createNodeReset({ roomId: identity.roomId, server, createdAt: NOW }, authoritySk);
    for (const events of [
      [grant(), reset],
      [reset, grant()],
    ]) {
      const ledger = createGrantLedger(identity);
      for (const event of events) ledger.offer(event);
      expect(ledger.lockedOut(server, NOW)).toBe(true);
      // One second after the reset is late enough. A single valid grant ends the lockout, although
      // the cancelled one is still held.
      ledger.offer(grant({ grantId: 'ef'.repeat(16), createdAt: NOW + 1 }));
      expect(ledger.lockedOut(server, NOW + 1)).toBe(false);
    }
  });

  test('does not call a device locked out whose grant has only expired', () => {
    // Neither mark is usable: the first has no host name, the second no event id. Both are dropped
    // without an error, and the event is still taken.
    const ledger = createGrantLedger(identity, { events: [grant()], acknowledged: ['nonsense', `${server}/`] });
    // The grant ran out after 30 days. Expiry makes it invalid but does not count as ended, which
    // takes a revocation or a reset.
    expect(ledger.grantsFor(server, NOW + 31 * DAY)).toEqual([]);
    expect(ledger.lockedOut(server, NOW + 31 * DAY)).toBe(false);
  });

  test('ignores other rooms, and keys without the right to grant', () => {
    const ledger = createGrantLedger(identity);
    // Correctly signed by the authority, but for another room. The next one names the right room
    // and fails on its signer.
    expect(ledger.offer(grant({ roomId: 'ef'.repeat(32) }))).toBe(false);
    expect(ledger.offer(createNodeGrant(terms, new Uint8Array(32).fill(3)))).toBe(false);
    // A refused event leaves nothing behind to be stored.
    expect(ledger.snapshot()).toEqual({ events: [], acknowledged: [] });
  });
});
