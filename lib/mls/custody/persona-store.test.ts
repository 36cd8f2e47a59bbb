/*
 * Exercises the persona store from the outside, and at two points from beneath: fixed keys and
 * nonces pin the bytes that sealing yields, and a second connection damages rows that the store
 * has written. Each test that needs a database opens one under a random name, so none sees
 * another's rows. A handle lives for one `withPersona` call, and later calls find what earlier
 * ones left on the disk.
 */
import { openDB } from 'idb';
import { expect, test } from 'vitest';
import { fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { ANN, createLock, enrolledPersona } from './custody-fixture.ts';
import type { PersonaHandle } from './persona-handle.ts';
import { writerOf } from './persona-record.ts';
import { createPersonaStore } from './persona-store.ts';
import { objectPlace, openAt, rowNameOf, sealAt } from './sealing.ts';

const BEN = 'b'.repeat(64);
const ID = toHex(utf8('a list'));
const failsWith = (code: string) => expect.objectContaining({ code });

function openStore() {
  const name = `personas-${crypto.randomUUID()}`;
  const store = createPersonaStore(createLock(), name);
  const within = <T>(work: (handle: PersonaHandle) => Promise<T>) => store.withPersona(ANN, work);
  return { name, store, within };
}

test('rows and objects lie on the disk as they always did', async () => {
  // Counts up from a start, so the parts stay visible in the expected hex: the nonce is 0x40 to
  // 0x4b, right behind the first byte 01.
  const seq = (from: number, length: number) => Uint8Array.from({ length }, (_, at) => from + at);
  const [secret, nonce] = [seq(0, 32), seq(64, 12)];
  const persona = publicKeyOf(new Uint8Array(32).fill(1));
  const key = await crypto.subtle.importKey('raw', secret, 'AES-GCM', false, ['encrypt', 'decrypt']);
  const names = await crypto.subtle.importKey('raw', secret, { name: 'HMAC', hash: 'SHA-256' }, false, ['sign']);
  // Rows are looked up by this HMAC. If it came out otherwise, a persona already stored would no
  // longer be found.
  expect(await rowNameOf(persona, names)).toBe('147f5de869f3f9861f199d08b1bf7bae3f25689483287d5bf67c6f6e4f1564d5');

  const installation = '1f'.repeat(32);
  const vault = objectPlace(persona, installation, { id: toHex(utf8('quendle.typed-vault.v1')) });
  const session = objectPlace(persona, installation, { id: '29'.repeat(32), generation: '12' });
  const sealed = [await sealAt(vault, utf8('{}'), key, nonce), await sealAt(session, utf8('state'), key, nonce)];
  // Sealing adds 29 bytes, 1 + 12 + 16: the two bytes of '{}' become 31, the five of 'state' 34.
  expect(sealed.map(toHex)).toEqual([
    '01404142434445464748494a4b99c4a4b530d7eb5c1037a7da892301f26745',
    '01404142434445464748494a4b91cdcf5743130697d2fbb2c26daa487a63c346afa2',
  ]);
  expect(fromUtf8(await openAt(session, sealed[1] as Uint8Array, key))).toBe('state');
  await expect(openAt(vault, sealed[1] as Uint8Array, key)).rejects.toThrow();
});

test('a persona is made once, changed by a caller who saw the latest state, and begins afresh only after it was fenced', async () => {
  const { store, within } = openStore();
  expect(await within((handle) => handle.read())).toBeNull();
  // The read above has already made the `names` key, so one row lies in `keys`. That is why only a
  // count above 1 tells of a persona.
  expect(await store.hasRetainedState()).toBe(false);
  const made = await within((handle) => handle.create());
  expect(await store.hasRetainedState()).toBe(true);

  await within(async (handle) => {
    await expect(handle.create()).rejects.toEqual(failsWith('conflict'));
    const written = await handle.write(made.revision, made.record, made.marker);
    await expect(handle.write(made.revision, made.record, made.marker)).rejects.toEqual(failsWith('conflict'));
    // The revision is the latest, yet erasing waits for the fence: the same call passes further
    // down, once `fence` has run.
    await expect(handle.erase(written.revision)).rejects.toEqual(failsWith('conflict'));
    expect((await handle.fence('first')).reason).toBe('first');
    expect((await handle.fence('second')).reason).toBe('first');
    await expect(handle.write(written.revision, made.record, made.marker)).rejects.toEqual(failsWith('conflict'));

    await handle.erase(written.revision);
    // The marker outlives the erased record, so its absence is an error here and not the null of a
    // persona that never was.
    await expect(handle.read()).rejects.toEqual(failsWith('missing-record'));
    await expect(handle.create()).rejects.toEqual(failsWith('conflict'));
    await expect(handle.supersede(null, BEN)).rejects.toEqual(failsWith('conflict'));
    await handle.supersede(null, null);
    expect(await handle.read()).toBeNull();
  });
  // Takes more than a missing record: at most one key may be left, the one for `names`, and the
  // remaining marker must be superseded.
  expect(await store.hasRetainedState()).toBe(false);
  const { marker } = await within((handle) => handle.create());
  expect(marker.retired).toEqual([{ subject: null, installation: made.record.installation }]);
  expect(marker.installation).not.toBe(made.record.installation);
});

test('the subject that the witness knows never changes', async () => {
  expect(writerOf('08'.repeat(32))).toBe('1398f62c6d1a457c51ba6a4b5f3dbd2f69fca93216218dc8997e416bd17d93ca');
  const name = `personas-${crypto.randomUUID()}`;
  const { store } = (await enrolledPersona(name)).start();
  await store.withPersona(ANN, async (handle) => {
    const stored = await handle.read();
    if (!stored?.record.witnessRoute || !stored.record.enrolment) throw new Error('Ann is not enrolled.');
    const { revision, record, marker } = stored;
    const { witnessRoute, enrolment } = stored.record;
    // Each change alters one field and keeps the current revision and marker, so a stale revision
    // can't be what causes the conflict.
    for (const change of [
      { writerSeed: BEN },
      { witnessRoute: { ...witnessRoute, routeId: 'another' } },
      { enrolment: null },
      { enrolment: { ...enrolment, witness: BEN } },
    ]) {
      await expect(handle.write(revision, { ...record, ...change }, marker)).rejects.toEqual(failsWith('conflict'));
    }
  });
});

test('objects open under their own name only, and never again once they were cleared', async () => {
  const { within } = openStore();
  const { revision, record, marker } = await within((handle) => handle.create());
  const { installation } = record;
  await within(async (handle) => {
    const sealed = await handle.sealObject(installation, { id: BEN, generation: '3' }, utf8('a group'));
    const open = (name: { id: string; generation?: string }, whose = installation) =>
      handle.openObject(whose, name, sealed);
    expect(fromUtf8(await open({ id: BEN, generation: '3' }))).toBe('a group');
    // One wrong part each: the generation, the id, and no generation at all, which makes it the
    // place of a vault object.
    for (const name of [{ id: BEN, generation: '4' }, { id: ANN, generation: '3' }, { id: BEN }]) {
      await expect(open(name)).rejects.toEqual(failsWith('seal-lost'));
    }
    await expect(open({ id: BEN, generation: '3' }, BEN)).rejects.toEqual(failsWith('conflict'));
    await expect(open({ id: BEN, generation: '0' })).rejects.toEqual(failsWith('invalid'));
    // With the 29 bytes of sealing the first comes to 8,388,608, the largest that passes; one byte
    // more is refused.
    const [most, tooMuch] = [8_388_579, 8_388_580].map((length) => new Uint8Array(length));
    await handle.sealObject(installation, { id: ID }, most as Uint8Array);
    await expect(handle.sealObject(installation, { id: ID }, tooMuch as Uint8Array)).rejects.toEqual(
      failsWith('invalid'),
    );

    await handle.write(revision, { ...record, coordinator: '00', cleared: true }, marker);
    expect([await handle.hasInnerKey(), (await handle.read())?.record.cleared]).toEqual([false, true]);
    // The sealed bytes are still in hand and the name is right, but the inner key is gone, while
    // the outer one still opened the record.
    await expect(open({ id: BEN, generation: '3' })).rejects.toEqual(failsWith('seal-lost'));
  });
});

test('records of a damaged or emptied database are never taken for absent', async () => {
  const { name, store, within } = openStore();
  await within((handle) => handle.create());
  // A new store starts with an empty `latest`, so it must read from the disk and can't answer from
  // what was remembered.
  const again = () => createPersonaStore(createLock(), name).withPersona(ANN, (handle) => handle.read());
  const database = await openDB(name);
  const [row] = await database.getAllKeys('personas');
  if (row === undefined) throw new Error('There is no row.');
  const { sealed, revision } = await database.get('personas', row);
  // Byte 40 lies behind the nonce, which ends before byte 13, so a single flipped bit there fails
  // the AES-GCM check.
  await database.put('personas', { sealed: sealed.with(40, sealed[40] ^ 1), revision }, row);
  await expect(again()).rejects.toEqual(failsWith('seal-lost'));
  await database.delete('personas', row);
  await expect(again()).rejects.toEqual(failsWith('missing-record'));
  // A fresh `names` key would give the persona another row, and it would look as if it had never
  // been. Any row still left forbids making one.
  await database.delete('keys', 'names');
  await expect(again()).rejects.toEqual(failsWith('seal-lost'));
  await expect(store.withPersona('Ann', async () => {})).rejects.toEqual(failsWith('invalid'));
  database.close();
});

test('nothing goes on when the turn is over', async () => {
  const { within } = openStore();
  let creating: Promise<unknown> = Promise.resolve();
  const kept = await within(async (handle) => {
    creating = handle.create(); // no caller waits for it
    return handle;
  });
  // What was begun within the turn must still succeed; only what is asked for afterwards is
  // refused.
  await creating;
  await expect(kept.read()).rejects.toEqual(failsWith('closed'));
});
