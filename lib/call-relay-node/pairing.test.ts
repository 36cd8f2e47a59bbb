/*
 * Tests the path of a pairing with a node, from link to removal, at a fixed time. Links are built
 * here and read back by the parsers. The claim and the removal then run against node answers made
 * in this process, so no network takes part. The order in the last test matters, since the first
 * claim uses up the code that the second one tries again.
 */
import { expect, test } from 'vitest';
import { createNodeAnswers } from '../../testing/call-relay-node.ts';
import { toBase64url, utf8 } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import type { AskNode } from './node-request.ts';
import { claimWirrelPairing, parseWirrelPairingLink, readWirrelPairingUrl, removeWirrelPairing } from './pairing.ts';
import { WirrelRequestError } from './request-error.ts';

const NOW = 1_767_225_600;
const code = 'c'.repeat(43);
const endpoint = 'https://node.example';
/**
 * Fields in `change` replace the valid ones, so a case differs from a good link in one point. The
 * slash after the endpoint is there to be normalised away.
 */
const fragmentOf = (change: object = {}) =>
  `#wirrel=${toBase64url(utf8(JSON.stringify({ v: 1, code, expiresAt: NOW + 360, endpoint: `${endpoint}/`, ...change })))}`;

test('a link counts for six minutes, and names a node that all members can reach', () => {
  expect(parseWirrelPairingLink(fragmentOf(), NOW)).toEqual({ endpoint, code });
  // An expiry of NOW + 361 is one second beyond the longest life, and NOW itself no longer counts
  // as open. The padding in `more` pushes the fragment over 4096 characters, so it is refused
  // before any decoding.
  const wrong: [object, string][] = [
    [{ expiresAt: NOW + 361 }, 'has expired'],
    [{ expiresAt: NOW }, 'has expired'],
    [{ v: 2 }, 'has expired'],
    [{ code: 'short' }, 'has expired'],
    [{ endpoint: 'https://10.0.0.1' }, 'public HTTPS address'],
    [{ endpoint: 5 }, 'could not be read'],
    [{ more: 'x'.repeat(4096) }, 'could not be read'],
  ];
  for (const [change, reason] of wrong) {
    expect(() => parseWirrelPairingLink(fragmentOf(change), NOW), JSON.stringify(change)).toThrow(reason);
  }
});

test('the person can paste a link with any address that leads to this program', () => {
  const fragment = fragmentOf();
  for (const start of ['quendle://join', 'quendle://join/', ' https://quendle.example/j/', 'https://other.example/j']) {
    expect(readWirrelPairingUrl(start + fragment, NOW)).toBe(fragment);
  }
  const wrong = [
    '',
    'quendle://leave',
    'https://quendle.example/j?a=b',
    'https://quendle.example/x',
    'https://a@b.example/j',
  ];
  for (const start of wrong)
    expect(() => readWirrelPairingUrl(start + fragment, NOW), start).toThrow('could not be read');
});

test('a code pairs one person, and a pairing that the node has removed counts as unpaired', async () => {
  const secretKey = new Uint8Array(32).fill(3);
  const answer = createNodeAnswers({
    secretKey,
    endpoint,
    codes: new Set([code]),
    turn: { urls: [], secret: '' },
    now: () => NOW,
  });
  // Turns a status other than 200 into the error from which the pairing code reads a refusal.
  const ask: AskNode = async (_, path, body, key) => {
    const { status, body: given } = answer(path, body as Record<string, unknown>, publicKeyOf(key));
    if (status !== 200) throw new WirrelRequestError(status);
    return given as Record<string, unknown>;
  };
  const pairing = await claimWirrelPairing(ask, { endpoint, code });
  await expect(claimWirrelPairing(ask, { endpoint, code })).rejects.toMatchObject({ status: 403 });
  // The answer is changed in its endpoint, which must equal the one in the link.
  await expect(
    claimWirrelPairing(async () => ({ ...pairing, version: 1, endpoint: 'https://b.example' }), { endpoint, code }),
  ).rejects.toThrow('Invalid Wirrel pairing answer.');
  await removeWirrelPairing(ask, pairing);
  // Removing twice succeeds, because a 403 or 404 means that the pairing is gone already. Status 0
  // proves nothing about the node, so that error must reach the caller.
  await removeWirrelPairing(ask, pairing);
  const away: AskNode = () => Promise.reject(new WirrelRequestError(0));
  await expect(removeWirrelPairing(away, pairing)).rejects.toThrow();
});
