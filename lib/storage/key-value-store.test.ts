/*
 * Two stores over one storage play two windows that share a seal. The first may reuse a decrypted
 * text as long as the sealed text in storage is the same, so each change by the other must show at
 * its next reading.
 */
import { expect, test, vi } from 'vitest';
import { createKeyValueStore } from './key-value-store.ts';
import { createLateStorage } from './late-storage-fixture.ts';
import { createSeal, SealedRecordError } from './seal.ts';

test('a record is decrypted once, until another window changes, damages or removes it', () => {
  const { storage } = createLateStorage();
  const seal = createSeal(new Uint8Array(32).fill(7));
  const open = vi.fn(seal.open);
  const [one, other] = [{ ...seal, open }, seal].map((each) => createKeyValueStore(storage, each)) as [
    ReturnType<typeof createKeyValueStore>,
    ReturnType<typeof createKeyValueStore>,
  ];
  other.set('quendle.name', 'Ann');
  for (let read = 0; read < 3; read++) expect(one.get('quendle.name')).toBe('Ann');
  expect(open).toHaveBeenCalledOnce();

  other.set('quendle.name', 'Anna');
  expect(one.get('quendle.name')).toBe('Anna');
  // The mark matters: without it, the text would pass for a plain record and be returned.
  storage().setItem('quendle.name', 'sealed.v1.AAAA');
  expect(() => one.get('quendle.name')).toThrow(SealedRecordError);
  other.remove('quendle.name');
  expect(one.get('quendle.name')).toBeNull();
});
