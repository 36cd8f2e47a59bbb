import { expect, test } from 'vitest';
import { conversationKey, decryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { boardSignerKey } from '../keys/signing-keys.ts';
import type { BoardPerson } from '../ports.ts';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import { type OpenRekey, openBoardRekey } from './open-rekey.ts';
import { epochKeys, NEXT_SECRET, type RekeyChanges, rekeyAfter, SOURCE } from './rekey-fixture.ts';

const parent = epochKeys(5);
const heldEpochs = [epochKeys(3), parent];
const personKey = new Uint8Array(32).fill(1);
const deviceSecretKey = new Uint8Array(32).fill(2);
const pubkey = publicKeyOf(personKey);
const stranger = publicKeyOf(new Uint8Array(32).fill(9));
const onBoardIn = (epoch: number) =>
  publicKeyOf(boardSignerKey({ boardId: BOARD, epoch: epochKeys(epoch), deviceSecretKey }));

const signer = {
  pubkey,
  nip44: { decrypt: async (sender: string, text: string) => decryptNip44(text, conversationKey(personKey, sender)) },
} as unknown as BoardPerson['signer'];

const open = (changes: RekeyChanges, more: Partial<OpenRekey> = {}) =>
  openBoardRekey({
    event: rekeyAfter(parent, changes),
    boardId: BOARD,
    source: SOURCE,
    parent,
    heldEpochs,
    deviceSecretKey,
    person: { pubkey, signer },
    now: NOW,
    ...more,
  });

test.each<[string, RekeyChanges, object]>([
  ['the device’s own copy', { to: [pubkey, onBoardIn(5)] }, { via: 'device-subkey', secret: NEXT_SECRET }],
  ['one for a key that it had before', { to: [pubkey, onBoardIn(3)] }, { via: 'device-subkey', secret: NEXT_SECRET }],
  ['the person’s copy', { to: [stranger, pubkey] }, { via: 'person', secret: NEXT_SECRET }],
  ['that there is none', { to: [stranger] }, { status: 'missing-copy' }],
  ['that the person has to go', { to: [stranger], removed: [pubkey] }, { status: 'removed' }],
  ['that the board ends', { closed: true, removed: [pubkey] }, { status: 'closed' }],
  ['one of a clock that is somewhat ahead', { to: [pubkey], now: NOW + 300 }, { status: 'opened' }],
])('opening a rekey finds %s', async (_what, changes, found) => {
  expect(await open(changes)).toMatchObject(found);
});

test('the signer is left alone where it may not be asked', async () => {
  const mayAskSigner = () => false;
  await expect(open({ to: [pubkey] }, { mayAskSigner })).rejects.toThrow('may not be asked');
  expect(await open({ to: [pubkey, onBoardIn(5)] }, { mayAskSigner })).toMatchObject({ status: 'opened' });
});

test('a rekey is refused that is dated ahead, sealed under another key, or damaged', async () => {
  await expect(open({ to: [pubkey], now: NOW + 301 })).rejects.toThrow('ahead of the local clock');
  await expect(open({ to: [pubkey] }, { parent: epochKeys(5, 50) })).rejects.toThrow('Invalid rekey envelope');
  const empty = { pubkey, nip44: { decrypt: async () => '{}' } } as unknown as BoardPerson['signer'];
  await expect(open({ to: [pubkey] }, { person: { pubkey, signer: empty } })).rejects.toThrow('Malformed');
});
