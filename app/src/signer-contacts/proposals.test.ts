import { expect, test } from 'vitest';
import { conversationKey, decryptNip44, encryptNip44 } from '../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import { type ProposedChange, readProposals, writeProposals } from './proposals.ts';
import type { Scope } from './scopes.ts';

const [annSk, railSk] = [1, 2].map((byte) => new Uint8Array(32).fill(byte)) as [Uint8Array, Uint8Array];
const [ANN, RAIL] = [publicKeyOf(annSk), publicKeyOf(railSk)];
const signer = {
  pubkey: ANN,
  signEvent: async (event: Parameters<typeof signEvent>[0]) => signEvent(event, annSk),
  nip44: {
    encrypt: async (peer: string, text: string) => encryptNip44(text, conversationKey(annSk, peer)),
    decrypt: async () => '',
  },
};
const write = (changes: readonly ProposedChange[], scopes: readonly Scope[] = ['obrin.contacts.propose:add-ken']) =>
  writeProposals(changes, {
    signer,
    now: 1000,
    pairing: {
      grantId: 'a1'.repeat(16),
      railPubkey: RAIL,
      relay: 'wss://relay.example/',
      scopes,
      maxStalenessSeconds: 3600,
      pairedAt: 0,
    },
  });
const addBen = (displayName = 'Ben') => ({ action: 'add-ken', value: { pubkey: RAIL, displayName } }) as const;

test('a change reaches the application that granted it, just as it was written, and otherwise does not leave', async () => {
  const event = await write([addBen()]);
  expect([event.kind, event.tags]).toEqual([30_078, [['d', '6b3eb864290e7540ded404d39fff2825']]]);
  const [proposal] = readProposals(decryptNip44(event.content, conversationKey(railSk, ANN)));
  expect(proposal).toMatchObject({ ...addBen(), v: 1, grantId: 'a1'.repeat(16), createdAt: 1000 });

  await expect(write([addBen()], ['obrin.contacts.read:directory'])).rejects.toThrow('not granted');
  await expect(write([addBen('Be\u200bn')])).rejects.toThrow('would be rewritten');
  await expect(write(Array.from({ length: 51 }, () => addBen()))).rejects.toThrow('at most 50');
  await expect(write([])).rejects.toThrow('must not be empty');
  const label = { contactId: 'c1'.repeat(16), label: '😀'.repeat(100), updatedAt: 5 };
  await write([{ action: 'rename-app-label', value: label }], ['obrin.contacts.propose:rename-app-label']);
});
