import { expect, test, vi } from 'vitest';
import { wipe } from '../../crypto/bytes.ts';
import { listOf, savedBoard } from './board-list-fixture.ts';
import { addDevice, createWorld, SERVER } from './recovery-fixture.ts';
import { createStoredList } from './sealed-item.ts';
import { createVault, openIndex, type SavedItem, sealIndex } from './vault.ts';

const list = listOf(savedBoard(1));

/** Saves a list on a file server, and gives the manifest's entry for it. */
async function saveList() {
  const world = createWorld();
  const { database, person, run } = await addDevice(world);
  const storedAt = (servers: readonly string[]) =>
    createStoredList({ vault: createVault(person), servers, database, clock: world.clock, fetch: world.fetch });
  const said = await run((attempt) => storedAt([SERVER]).write(attempt, list, null));
  return { ...said, blobs: world.blobs, person, run, storedAt };
}

test('a list is never taken for lost because no relay says where it lies', async () => {
  const { wrappedVaultKey, entries, blobs, person, run, storedAt } = await saveList();
  const vaultKey = await createVault(person).open(wrappedVaultKey);
  const { servers: _named, ...item } = openIndex(entries, vaultKey);
  const older = { v: 2, wrappedVaultKey, entries: sealIndex(item, vaultKey) } as const;
  const readAt = (...servers: readonly string[]) => run((attempt) => storedAt(servers).read(attempt, older));
  expect(await readAt(SERVER)).toMatchObject({ list, servers: [SERVER] });
  await expect(readAt()).rejects.toThrow('Choose the file server used');
  blobs.clear();
  await expect(readAt(SERVER)).rejects.toThrow('Choose the file server used');
});

test('the signer is asked once for the same key, and each caller wipes their own copy', async () => {
  const { wrappedVaultKey, entries, person } = await saveList();
  const decrypt = vi.spyOn(person.signer.nip44, 'decrypt');
  const vault = createVault(person);
  wipe((await vault.open(wrappedVaultKey)).key);
  expect(openIndex(entries, await vault.open(wrappedVaultKey)).servers).toEqual([SERVER]);
  expect(decrypt).toHaveBeenCalledOnce();
});

const item: SavedItem = { kind: 'board-list', name: 'Boards', blobHash: 'ab'.repeat(32), size: 1, updated: 1 };
test.each<[string, object]>([
  ['Invalid recovery descriptor', { ...item, blobHash: '../upload' }],
  ['Invalid recovery descriptor', { ...item, more: 1 }],
  ['Invalid recovery descriptor', { ...item, size: 2_097_241 }],
  ['Invalid recovery servers', { ...item, servers: ['http://localhost/'] }],
  ['Recovery index exceeds its bound', { ...item, name: 'a'.repeat(16_384) }],
])('%s', (message, value) => {
  const vaultKey = { key: new Uint8Array(32), wrapped: '' };
  expect(() => openIndex(sealIndex(value as SavedItem, vaultKey), vaultKey)).toThrow(message);
});
