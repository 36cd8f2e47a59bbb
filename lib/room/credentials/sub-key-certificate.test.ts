/*
 * Builds a chain of three keys: a person signs a credential for a device, and the device signs a
 * certificate for a second key. The certificate is then checked together with the credential. Both
 * are made once, when the module loads, and the tests work on changed copies of them.
 */
import { expect, test } from 'vitest';
import { type EventSigner, signEvent } from '../../nostr/event.ts';
import { createDeviceCredential } from './device-credential.ts';
import { generateDeviceKeys, localIdentity } from './local-identity.ts';
import { createSubKeyCertificate, type ExpectedSubKey, verifySubKeyCertificate } from './sub-key-certificate.ts';

const now = 1_767_225_600;
const signerId = 'ab'.repeat(32);
const [person, device, subKey] = [generateDeviceKeys(), generateDeviceKeys(), generateDeviceKeys()];
const identity = localIdentity(device.secretKey);
/**
 * Certificate and credential share this expiry, because a certificate that ends at another time
 * than its credential is refused.
 */
const expiresAt = now + 3600;
const terms = { identity, signerId, subKeyPubkey: subKey.pubkey, expiresAt, now };
const certificate = await createSubKeyCertificate(terms);
const credential = await createDeviceCredential({
  identity: localIdentity(person.secretKey),
  devicePubkey: device.pubkey,
  scope: 'person',
  expiresAt,
  now,
});
const expected: ExpectedSubKey = { signerId, subKeyPubkey: subKey.pubkey, credential, now };

test('a device lets a second key sign for it', () => {
  expect(verifySubKeyCertificate(certificate, { ...expected, signerId: signerId.toUpperCase() })).toEqual({
    ok: true,
    device: device.pubkey,
    subKeyPubkey: subKey.pubkey,
  });
});

test('the certificate is valid only for its purpose, with its credential and before its end', () => {
  // The method with() returns a new array, so the shared certificate stays as it is. Place 2 is
  // the expiration and place 3 the scope.
  const tag = (place: number, ...values: string[]) => ({ tags: certificate.tags.with(place, values) });
  // In the credential, too, the expiration is the third tag, after the subject and the device.
  const credentialEnding = (expiration: string) => ({
    credential: { ...credential, tags: credential.tags.with(2, ['expiration', expiration]) },
  });
  // Changes to the certificate spoil its signature as well, yet each case expects its own reason,
  // so the signature must be checked after the other points. The case with a leading zero changes
  // the credential in the same way: the two then agree, and only the form of the number is at
  // fault.
  const cases: [object, Partial<ExpectedSubKey>, string][] = [
    [{ kind: 1 }, {}, 'wrong kind'],
    [{ content: ' ' }, {}, 'non-empty content'],
    [{ tags: [...certificate.tags, ['label', 'x']] }, {}, 'wrong tag count'],
    [tag(3, 'scope', 'sub', ''), {}, 'wrong tag shape'],
    [{ tags: certificate.tags.toReversed() }, {}, 'wrong tag order'],
    [tag(3, 'scope', 'person'), {}, 'wrong scope'],
    [{}, { signerId: person.pubkey }, 'wrong signer'],
    [{}, { subKeyPubkey: device.pubkey }, 'device tag does not match the message signer'],
    [{}, { credential: { ...credential, tags: [] } }, 'credential missing device tag'],
    [{ pubkey: person.pubkey }, {}, 'wrong device'],
    [tag(2, 'expiration', `0${expiresAt}`), credentialEnding(`0${expiresAt}`), 'non-canonical expiration'],
    [{}, { credential: { ...credential, tags: credential.tags.slice(0, 2) } }, 'credential missing expiration tag'],
    [{}, credentialEnding(String(expiresAt + 1)), 'expiration does not match the credential'],
    [{}, { now: expiresAt }, 'expired'],
    [{}, { at: now - 5, skewSeconds: 4 }, 'certificate minted after the message it rode in on'],
    [{ created_at: now - 1 }, {}, 'bad signature'],
  ];
  for (const [change, asked, reason] of cases) {
    expect(verifySubKeyCertificate({ ...certificate, ...change }, { ...expected, ...asked })).toEqual({
      ok: false,
      reason,
    });
  }
  // The message is dated 5 s before the certificate. A tolerance of 4 s was too small in the table
  // above, and one of exactly 5 s is enough.
  expect(verifySubKeyCertificate(certificate, { ...expected, at: now - 5, skewSeconds: 5 }).ok).toBe(true);
});

test('no certificate is issued on terms that readers would refuse, or that the signer changed', async () => {
  const signer: EventSigner = {
    pubkey: device.pubkey,
    // The first tag is dropped before signing, so the signature is valid and only the comparison
    // with the requested tags can refuse the result.
    signEvent: async (event) => signEvent({ ...event, tags: event.tags.slice(1) }, device.secretKey),
  };
  // An expiry equal to now is refused at issue, just as a reader refuses a certificate in the
  // second in which it ends.
  const refused: [object, string][] = [
    [{ signerId: 'board' }, 'signerId must be 32-byte hex'],
    [{ subKeyPubkey: '' }, 'subKeyPubkey must be 32-byte hex'],
    [{ expiresAt: now }, 'expiresAt must be a safe integer unix timestamp in the future'],
    [{ identity: signer }, 'the signer returned a certificate on different terms than it was asked for'],
  ];
  for (const [change, message] of refused) {
    await expect(createSubKeyCertificate({ ...terms, ...change })).rejects.toThrow(message);
  }
});
