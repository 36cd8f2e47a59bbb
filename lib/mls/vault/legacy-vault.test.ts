/*
 * Checks the move of a device out of an older database, which `setUp` builds by hand: a sealing
 * key, a key for row names, and one sealed row per record. `migrate` then has to find and open
 * these rows through `createLegacyVault` and store the device in the vault with a witness. The
 * first test follows a move that is interrupted and repeated, the second the cases in which
 * nothing may come over.
 */
import { openDB } from 'idb';
import { expect, test } from 'vitest';
import { toHex, utf8 } from '../../crypto/bytes.ts';
import { makeSealingKey, sealWith } from '../../storage/device-key.ts';
import { createLock } from '../custody/custody-fixture.ts';
import { device, deviceKey, person, repeated } from '../formats/formats-fixture.ts';
import { createLegacyVault } from './legacy-vault.ts';
import { createVaults, identity, ORIGIN } from './vault-fixture.ts';

const scope = {
  principal: ORIGIN,
  persona: person,
  device,
  homeBox: toHex(repeated(9)),
  method: 'signLeafBindingV1/1',
};

/** A browser in which a preview of private groups has kept these records. */
async function setUp(records: Readonly<Record<string, object>>) {
  const name = `legacy-${crypto.randomUUID()}`;
  const vaults = await createVaults({ isEnrolled: false });
  const legacy = createLegacyVault(createLock(), name);
  const database = await openDB(name, 1, {
    upgrade(fresh) {
      fresh.createObjectStore('keys');
      fresh.createObjectStore('records', { keyPath: 'name' });
    },
  });
  // The length is given because WebCrypto would otherwise make a key of 512 bits, the block size
  // of SHA-256.
  const hmac = { name: 'HMAC', hash: 'SHA-256', length: 256 };
  const [seal, names] = [await makeSealingKey(), await crypto.subtle.generateKey(hmac, false, ['sign'])];
  await database.put('keys', { seal, name: names }, 'vault');

  // Both texts must match what the reading side derives, character for character: the first finds
  // the row, and the second is sealed in with the value and ties it to its kind, persona,
  // installation and version.
  async function put(kind: string, persona: string, installation: string, value: unknown) {
    const rowName = await crypto.subtle.sign('HMAC', names, utf8(`quendle.mls-vault.v1|name|${kind}|${persona}`));
    const place = utf8(`quendle.mls-vault.v1|${kind}|${persona}|${installation}|1`);
    const { nonce, ciphertext } = await sealWith(seal, utf8(JSON.stringify(value)), place);
    const row = { name: toHex(new Uint8Array(rowName)), version: 1, nonce, ciphertext: ciphertext.buffer };
    await database.put('records', row);
  }
  const installation = toHex(repeated(3));
  // This row is kept without persona or installation, since a reader learns the installation's
  // name only from here.
  await put('installation', '', '', installation);
  for (const [kind, value] of Object.entries(records)) await put(kind, person, installation, value);
  return {
    ...vaults,
    ...vaults.openWindow(),
    legacy,
    put: (kind: string, value: object) => put(kind, person, installation, value),
  };
}

async function keptDevice() {
  const { credential } = await createVaults({ isEnrolled: false });
  // The expiry is the second item of the third tag, kept there as text.
  const credentialExpiresAt = Number(credential.tags[2]?.[1]);
  return {
    persona: person,
    scalar: toHex(deviceKey),
    device,
    credential,
    credentialId: credential.id,
    credentialExpiresAt,
  };
}

test('a device comes over with its permissions, also when the witness was away at first', async () => {
  const { vault, context, legacy, world, record, put } = await setUp({
    device: await keptDevice(),
    policy: { approved: [scope], revoked: [] },
  });
  const migrate = () => vault.migrate(context(), legacy);
  const whenAway = {
    ...legacy,
    // The witness goes away only when the older vault is asked. The first step of `migrate` has
    // then succeeded, and the one that should store the device fails.
    migrateTo: (...given: Parameters<typeof legacy.migrateTo>) => {
      world.isWitnessThere = false;
      return legacy.migrateTo(...given);
    },
  };
  expect(await vault.migrate(context(), whenAway as typeof legacy)).toEqual({ ok: false, refusal: 'witness-pending' });
  world.isWitnessThere = true;
  // The failed attempt has already marked the older vault for this installation. The second may
  // pass because the mark names the same one.
  expect(await migrate()).toMatchObject({ ok: true, value: { device } });
  expect(await record()).toMatchObject({ migrated: true, policy: { approved: [scope] } });

  // nothing is asked there any more
  await put('migration', { installation: device });
  // The mark now names a different installation, so asking the older vault would throw. The device
  // must come from the new record.
  expect(await migrate()).toMatchObject({ ok: true, value: { device } });
});

test('nothing comes over in place of another device, from elsewhere or damaged', async () => {
  const whole = await keptDevice();
  const enrolled = await setUp({ device: whole });
  expect((await enrolled.vault.enrol(enrolled.context(), identity)).ok).toBe(true);
  const refused = { ok: false, refusal: 'unauthorised' };
  // A device enrolled here was not migrated, so it is neither replaced nor taken for the older
  // one.
  expect(await enrolled.vault.migrate(enrolled.context(), enrolled.legacy)).toEqual(refused);

  // In the last row the scalar does not belong to the device's public key, so the record cannot be
  // read as valid.
  const outcomes = [
    [{}, 'The legacy MLS device is missing.'],
    [{ device: whole, migration: { installation: device } }, 'The legacy MLS vault is bound to another migration.'],
    [{ device: { ...whole, scalar: toHex(repeated(7)) } }, 'restore-fenced'],
  ] as const;
  for (const [records, expected] of outcomes) {
    const { vault, context, legacy } = await setUp(records);
    const outcome = await vault.migrate(context(), legacy).catch((error: Error) => error.message);
    // Errors arrive as their message and refusals by name. An unexpected success stays a whole
    // object and fails the comparison.
    expect(typeof outcome === 'string' || outcome.ok ? outcome : outcome.refusal).toBe(expected);
    // None of these attempts has left a record behind.
    expect(await vault.overview(context())).toEqual({ ok: true, value: null });
  }
});
