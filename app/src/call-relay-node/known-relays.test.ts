/*
 * Checks the rules by which a device picks, drops, names and vouches at call relays. Values are
 * built by passing knownAtFirst through functions such as withOffer and withGrant. These return
 * new values and leave the old ones alone, so the tests can share one member without a node and
 * one owner. Where a step must change nothing, the test compares by identity.
 */
import { expect, test } from 'vitest';
import type { CallAccess } from '../../../lib/call-relay-node/call-access.ts';
import type { CallDescriptor } from '../../../lib/room/wire/call-descriptor.ts';
import {
  hostOf,
  type KnownRelays,
  knownAtFirst,
  livingRelays,
  relayToPublish,
  relayToVouchAt,
  withGrant,
  withLogin,
  withOffer,
  withoutSharing,
} from './known-relays.ts';

/**
 * Stands on the same scale as the `expiresAt` values. The steady clock used for vouching is
 * separate and counts milliseconds.
 */
const NOW = 1000;
const OWN = 'https://own.example';
const pairing = { v: 1, endpoint: OWN, id: 'pairing', secretKey: '' } as const;
const access = (endpoint: string, token: string, expiresAt = 5000): CallAccess => ({
  v: 1,
  endpoint,
  token,
  expiresAt,
});
const grant = access(OWN, 'grant');
const bens = access('https://ben.example', 'ben');
const privateNode = access(`wirrel://${'a'.repeat(64)}?relay=wss%3A%2F%2Frelay.example%2F`, 'private');

const withoutNode = knownAtFirst({ pairing: null, sharing: true, kept: null });
const owner = withGrant(knownAtFirst({ pairing, sharing: true, kept: null }), grant);
const login = (expiresAt: number, accessExpiresAt: number) => ({
  urls: [],
  username: '',
  credential: '',
  expiresAt,
  accessExpiresAt,
});

test('a member uses the relay that the room offers, and the owner of a node stays with their own', () => {
  expect(withOffer(withoutNode, bens)).toMatchObject({ offer: bens, inUse: bens });
  // The owner holds both a pairing and a grant, so the offer is recorded without replacing the
  // relay in use.
  expect(withOffer(owner, bens)).toMatchObject({ offer: bens, inUse: grant });
  // A private node that isn't the person's own is ignored altogether, so the very same object
  // comes back.
  expect(withOffer(withoutNode, privateNode)).toBe(withoutNode);

  // members pass the offer on as they heard it, so an older end of it may come last
  const renewed = withLogin(withOffer(withoutNode, bens), { access: bens, login: login(1300, 9000), fetchedAt: 0 });
  // The key is unchanged, so the later of the two ends counts: 9000 from the login, not 6000 from
  // the offer.
  expect(withOffer(renewed, { ...bens, expiresAt: 6000 }).inUse?.expiresAt).toBe(9000);
});

test('once the owner has ended sharing, no descriptor brings the grant back', () => {
  const ended = withoutSharing(withOffer(owner, bens), NOW);
  // The offer has also become the relay in use. Both have one key, so it is listed once.
  expect(livingRelays(ended, NOW)).toEqual([bens]);
  expect(withOffer(ended, { ...grant, relayed: true })).toBe(ended);
  // the grant of the last visit ends as well, before the node was asked for a new one
  const reopened = knownAtFirst({ pairing, sharing: true, kept: grant });
  // No grant is set yet, but the kept access has the endpoint of the person's own node. It is
  // therefore taken as the lent grant and revoked.
  expect(livingRelays(withoutSharing(reopened, NOW), NOW)).toEqual([]);
});

// The last row has access that ends exactly at NOW. An end must lie after the present moment, so
// this one is over.
test.each<[string, KnownRelays, boolean, CallAccess | null]>([
  ['the owner names their own relay while they share it', owner, true, grant],
  ['an owner who does not share keeps quiet about it', { ...owner, sharing: false }, true, null],
  ['another device of the owner has named it', { ...owner, sharing: false, offer: grant }, true, grant],
  ['a member passes on the relay of another one', withOffer(withoutNode, bens), true, { ...bens, relayed: true }],
  ['a member names no relay that they may not use', withOffer(withoutNode, bens), false, null],
  ['no member names a relay whose access has ended', withOffer(withoutNode, access(OWN, 'old', NOW)), true, null],
])('%s', (_, known, isUsable, named) => {
  expect(relayToPublish(known, NOW, () => isUsable)).toEqual(named);
});

test('a device vouches only at the node of another member, within ten minutes after that node let it in', () => {
  const kept = { access: bens, login: login(1300, 5000), fetchedAt: 50 };
  const known = withLogin(withOffer(withoutNode, bens), kept);
  const atOwn = withLogin(owner, { ...kept, access: grant });
  const at = (each: KnownRelays, steadyMs: number) => relayToVouchAt(each, NOW, steadyMs)?.token;
  // The login was fetched at 50, so 600,050 is exactly ten minutes later and still counts, while
  // one millisecond more does not. The third is fresh but at the person's own node.
  expect([at(known, 600_050), at(known, 600_051), at(atOwn, 50)]).toEqual(['ben', undefined, undefined]);
});

test('a relay belongs to the one member who names it as theirs, and to none when two do', () => {
  const says = (participant: string, wirrel: CallAccess) => ({ participant, wirrel }) as CallDescriptor;
  const ben = says('ben', bens);
  const relayedByAnn = says('ann', { ...bens, relayed: true });
  // Ben's descriptor appears twice and still counts as one host, since names are gathered in a
  // set. Ann's is marked as relayed and claims nothing.
  expect(hostOf([relayedByAnn, ben, ben], bens)).toBe('ben');
  expect(hostOf([relayedByAnn], bens)).toBeNull();
  expect(hostOf([ben, says('eve', bens)], bens)).toBeNull();
});
