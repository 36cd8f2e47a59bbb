/*
 * Checks how a link's policy is parsed and how a person is admitted or refused from policy, proof,
 * time and room. The cases share fixed keys and one fixed time. Proofs come from the issuing
 * function or from a local helper that spells out the signed text by hand, so a change to the
 * signed format makes tests here fail.
 */
import { describe, expect, it } from 'vitest';
import { sha256 } from '../../crypto/hash.ts';
import { publicKeyOf, signDigest } from '../../crypto/nostr-keys.ts';
import { evaluateAccess, issueRozudovProof, parseRoomPolicy, type RozudovProof } from './room-policy.ts';

const now = 1_767_225_600;
/**
 * Each byte has a letter in it, so changing the case really changes the text. Room ids have the
 * same shape as keys, which lets `ben` also serve as another room.
 */
const [ann, ben, room] = ['a1', 'b2', 'c3'].map((byte) => byte.repeat(32)) as [string, string, string];
const issuerSk = new Uint8Array(32).fill(4);
const issuer = publicKeyOf(issuerSk);

describe('reading the policy of a link', () => {
  it('accepts a policy only as a whole', () => {
    expect(parseRoomPolicy(undefined)).toBeNull();
    expect(parseRoomPolicy({ tier: 'open', more: 1 })).toEqual({ tier: 'open' });
    // `ben` appears twice in different case. Keys are put in lower case before repeats are
    // dropped, so the first places remain: ben, then ann. The `admitted` list keeps its repeats,
    // and its 256 entries are exactly the limit.
    const members = [ben, ann.toUpperCase(), ben.toUpperCase()];
    const admitted = Array.from({ length: 256 }, () => issuer.toUpperCase());
    expect(parseRoomPolicy({ tier: 'kith', admitted, agents: 'owned-by-members', members, quiet: true })).toEqual({
      tier: 'kith',
      admitted: admitted.map((key) => key.toLowerCase()),
      agents: 'owned-by-members',
      members: [ben, ann],
      quiet: true,
    });
  });

  // An empty members list is refused instead of closing the room to everyone. `quiet: false` is
  // refused even with members, because the field must be true or absent.
  it.each([
    ['open', 'join URL carries a malformed access policy'],
    [{ tier: 'friend' }, 'join URL carries an access policy at an unknown tier'],
    [{ tier: 'ken', admitted: ['nobody'] }, 'join URL carries a malformed access policy'],
    [{ tier: 'ken', admitted: Array(257).fill(issuer) }, 'join URL carries a malformed access policy'],
    [{ tier: 'open', members: [] }, 'join URL carries a malformed members list'],
    [{ tier: 'open', agents: 'all' }, 'join URL carries an access policy with an unknown agent rule'],
    [{ tier: 'open', quiet: true }, 'join URL asks for a quiet room without a members list'],
    [{ tier: 'open', members: [ann], quiet: false }, 'join URL asks for a quiet room without a members list'],
  ])('is refused when malformed', (value, message) => expect(() => parseRoomPolicy(value)).toThrow(message));
});

describe('deciding who may enter', () => {
  const kith = { tier: 'kith', admitted: [issuer] } as const;

  // The changes go in before signing, so the signature fits them and a refusal must come from
  // another check. Rows that spread over a finished proof keep the old signature instead.
  function proof(changes: Partial<RozudovProof> = {}): RozudovProof {
    const terms = { tier: 'kith', participant: ann, room, nonce: '11'.repeat(32), expiresAt: now + 60, ...changes };
    const text = `quendle/v1/rozudov:${terms.tier}:${terms.participant}:${terms.room}:${terms.nonce}:${terms.expiresAt}`;
    return { issuer, sig: signDigest(sha256(text), issuerSk), ...terms };
  }

  it('trusted issuers can vouch for people', () => {
    const issued = issueRozudovProof({ tier: 'kith', participant: ann, roomId: room, expiresAt: now + 60 }, issuerSk);
    expect(evaluateAccess(kith, ann, issued, now, room).admitted).toBe(true);
    expect(evaluateAccess(kith, ben, issued, now, room).admitted).toBe(false);
  });

  // The reason names the first check that fails, so the order of checks matters: membership comes
  // before any proof, and the signature comes last. A proof that expires at `now` is already too
  // late. One prolonged to `now + 61` passes the time check, but its digest no longer fits the
  // signature.
  it.each([
    ['a member of an open room', { tier: 'open', members: [ann.toUpperCase()] }, undefined, 'open room'],
    ['nobody else', { tier: 'open', members: [ben] }, undefined, 'not a member'],
    ['nobody else, whatever the proof', { ...kith, members: [ben] }, proof(), 'not a member'],
    ['nobody without a proof', kith, 'proof', 'no rozudov proof'],
    ['a vouched person', kith, proof(), 'rozudov proof accepted'],
    ['a better vouched person', kith, proof({ tier: 'kin' }), 'rozudov proof accepted'],
    ['nobody vouched for less', kith, proof({ tier: 'ken' }), 'tier too low'],
    ['no tier of another program', kith, proof({ tier: 'friend' }), 'unrecognised tier'],
    ['nobody with the proof of another', kith, proof({ participant: ben }), 'proof names another participant'],
    ['nobody with the proof for another room', kith, proof({ room: ben }), 'proof names another room'],
    ['nobody with a proof for no room', kith, { ...proof(), room: undefined }, 'proof names another room'],
    ['nobody late', kith, proof({ expiresAt: now }), 'expired'],
    ['nobody by a stranger', { tier: 'kith' }, proof(), 'untrusted issuer'],
    ['nobody with a raised tier', kith, { ...proof({ tier: 'ken' }), tier: 'kin' }, 'bad signature'],
    ['nobody with a prolonged proof', kith, { ...proof(), expiresAt: now + 61 }, 'bad signature'],
  ] as const)('%s', (_name, policy, given, reason) => {
    const admitted = reason === 'open room' || reason === 'rozudov proof accepted';
    expect(evaluateAccess(policy, ann, given, now, room)).toEqual({ admitted, reason });
  });
});
