/*
 * Plays a bunker signer in memory and checks when `provisionRendezvousChild` stores a key, refuses
 * one or drops the answer. Each person gets keys of their own and a `world` of switches that the
 * fake signer and the callbacks read at call time, so a test can change the conditions between two
 * requests. The vault is shared by all persons here, and the first test relies on that and on the
 * order of its steps.
 */
import { expect, test } from 'vitest';
import { toBase64url } from '../../../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import type { Signer } from '../../../obrin-login/src/signer.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { handOutRendezvousKey } from '../../../testing/rendezvous.ts';
import { lock } from './account-fixture.ts';
import { createGroupKeysAtSignOut } from './group-keys.ts';
import { openRendezvousVault, provisionRendezvousChild } from './rendezvous-child.ts';

const storage = createMemoryStore();
const vault = openRendezvousVault(storage, lock);

/** A person whose key is in a hardware signer. */
function newPerson() {
  const [personKey, clientSecretKey] = [newSecretKey(), newSecretKey()];
  const world = { isNeeded: false, isCurrent: true, isHonest: true };
  const signer = {
    pubkey: publicKeyOf(personKey),
    method: 'bunker',
    connection: { bunkerUri: '', clientSecretKey },
    nip46: {
      async provisionRendezvous(index: number, nonce: Uint8Array, expiry: number) {
        // A dishonest signer seals to a fresh key instead of this browser's, which the vault
        // refuses with the reason "device".
        const device = publicKeyOf(world.isHonest ? clientSecretKey : newSecretKey());
        return handOutRendezvousKey({ personKey, device, index, nonce: toBase64url(nonce), expiry });
      },
    },
  } as Partial<Signer> as Signer;
  const provision = (index: string, asked = signer) =>
    provisionRendezvousChild(index, {
      signer: asked,
      vault,
      clock: createFakeClock(),
      isNeeded: async () => world.isNeeded,
      current: () => world.isCurrent,
      waiting() {},
    });
  return { world, signer, provision, pubkey: signer.pubkey };
}

test('a hardware signer hands out a key for private groups, which stays while a group needs it and ends with the sign-in', async () => {
  const { world, signer, provision, pubkey } = newPerson();
  const atSignOut = createGroupKeysAtSignOut(storage, lock);
  expect(await provision('0', { ...signer, method: 'nip07' })).toContain('Sign in with a live Brindlecot bunker');
  // The first four fail the pattern for whole numbers without leading zeros. 4294967296 has ten
  // digits and passes it, so the range check has to refuse it: the highest index is 4294967295.
  for (const index of ['', '01', '-1', '1.5', '4294967296']) {
    expect(await provision(index)).toContain('Enter one whole rendezvous index');
  }
  world.isHonest = false;
  expect(await provision('0')).toBe('Brindlecot’s response was refused (device); no rendezvous child was stored.');
  expect(await atSignOut.question(pubkey)).toBeNull();
  world.isHonest = true;
  expect(await provision('0')).toContain('This browser now holds rendezvous child 0.');
  expect(await provision('0')).toContain('Choose an index newer than 0');
  // Index 1 is newer than 0, so the need of a group is all that stands in its way.
  world.isNeeded = true;
  expect(await provision('1')).toContain('need rendezvous child 0. It was not replaced.');
  world.isNeeded = false;
  expect(await provision('7')).toContain('child 7.');

  const other = newPerson();
  // The vault still holds the first person's child 7, so another account is refused until `clear`
  // has removed it.
  expect(await other.provision('0')).toContain('refused (account)');
  expect((await atSignOut.question(pubkey))?.message).toContain('ask your signer for index 7');
  await atSignOut.clear(pubkey);
  expect(await other.provision('0')).toContain('child 0.');
});

test('an answer that comes when another persona acts here is dropped', async () => {
  const { world, signer, provision, pubkey } = newPerson();
  const ask = signer.nip46?.provisionRendezvous;
  const slow = {
    ...signer,
    nip46: {
      ...signer.nip46,
      async provisionRendezvous(...request: Parameters<NonNullable<typeof ask>>) {
        // Switched before the reply is made, so the check right after the signer's answer returns
        // null and `vault.accept` is not reached.
        world.isCurrent = false;
        return ask?.(...request);
      },
    },
  } as Signer;
  expect(await provision('0', slow)).toBeNull();
  expect(await vault.receipt(pubkey)).toBeNull();
});
