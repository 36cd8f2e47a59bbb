import { expect, test } from 'vitest';
import { type Proposal, readProposals, writeBatch } from './proposals.ts';

const [ANN, BEN, RAIL] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
const pairing = {
  grantId: 'a1'.repeat(16),
  railPubkey: RAIL,
  relay: 'wss://relay.example/',
  scopes: [],
  maxStalenessSeconds: 3600,
  pairedAt: 0,
};
const write = (proposals: readonly Proposal[]) =>
  writeBatch(proposals, { account: ANN, pairing, createdAt: 1000, encrypt: async (_peer, text) => text });
/**
 * `writeBatch` compares JSON text, so the order of the fields matters: these three first, then the
 * action, its value and `createdAt`.
 */
const head = { v: 1, grantId: pairing.grantId, operationId: 'b2'.repeat(16) } as const;
const addBen = (displayName = 'Ben'): Proposal => ({
  ...head,
  action: 'add-ken',
  value: { pubkey: BEN, displayName },
  createdAt: 1000,
});

test('proposals reach the application just as they were written, and otherwise do not leave', async () => {
  // Exactly the longest label: 100 letters, though 200 code units.
  const label = { contactId: 'c1'.repeat(16), label: '😀'.repeat(100), updatedAt: 5 };
  const proposals: readonly Proposal[] = [
    addBen(),
    { ...head, action: 'rename-app-label', value: label, createdAt: 1000 },
  ];
  const { kind, tags, content } = await write(proposals);
  // Pins the tag derived from this grant and account; another derivation would give the batch
  // another address.
  expect([kind, tags]).toEqual([30_078, [['d', '1b447b99a76c140e3f10a8b25ad3c7ad']]]);
  expect(readProposals(content)).toEqual(proposals);

  await expect(write([addBen('Be\u200bn')])).rejects.toThrow('would be rewritten');
  await expect(write(Array.from({ length: 51 }, () => addBen()))).rejects.toThrow('at most 50');
  await expect(write([])).rejects.toThrow('must not be empty');
});
