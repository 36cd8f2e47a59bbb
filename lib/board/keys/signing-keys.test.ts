import { expect, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { deriveEpoch, issuePersonCredential, localIdentity } from '../../session/kit.ts';
import { boardScope } from '../encoding/scope.ts';
import { verifyPersonCredential } from './person-credential.ts';
import { boardSignerKey, boardUploaderKey, issueSubKeyCertificate, verifyBoardSender } from './signing-keys.ts';

const now = 1_767_225_600;
const boardId = '0b6e1f0a-3c5d-4e7f-8a9b-0c1d2e3f4a5b';
const epoch = deriveEpoch({ epoch: 0, secret: Uint8Array.from({ length: 32 }, (_, index) => index) });
const [personKey, deviceSecretKey] = [1, 2].map((byte) => new Uint8Array(32).fill(byte)) as [Uint8Array, Uint8Array];
const person = localIdentity(personKey);
const devicePubkey = publicKeyOf(deviceSecretKey);
const device = { boardId, epoch, deviceSecretKey };
const credential = await issuePersonCredential({ identity: person, devicePubkey, now });
const { cert, signingSubKey, signingSubKeyPubkey } = await issueSubKeyCertificate(device, credential, now);

test('every device derives the same keys for a board, its streams and a device on it', () => {
  const update = boardScope(epoch, boardId, 'update');
  expect(update.id).toBe('292755f8c5e209c1d1eb430cae24048d9e2356908f1663c4f41bd04823e412e1');
  expect(toHex(update.key)).toBe('79ec799dca71740f8cd26db6667421af3c37957c5196bd27fd25e177a471db33');
  const signer = boardSignerKey(device);
  expect(publicKeyOf(signer)).toBe('ef6b0695596e90c6b3da4ef4005df94b2fd8643ca134d30baf154acd6ae89a13');
  expect(signer).toEqual(signingSubKey);
  expect(boardUploaderKey(device)).not.toEqual(signer);
  for (const id of [boardId.toUpperCase(), 'room', boardId.replace('-4', '-1')]) {
    expect(() => boardScope(epoch, id, 'update')).toThrow(`invalid boardId: "${id}"`);
  }
});

test('an event is traced to the person by the key that signed it', () => {
  const expected = { epoch, boardId, eventPubkey: signingSubKeyPubkey, at: now, skewSeconds: 300 };
  const sender = { ok: true, participant: person.pubkey, device: devicePubkey, subKeyPubkey: signingSubKeyPubkey };
  expect(verifyBoardSender(credential, cert, expected)).toEqual(sender);
  expect(verifyBoardSender(credential, cert, { ...expected, at: now - 300 })).toEqual(sender);

  const refused: [object, string][] = [
    [{ at: now - 301 }, 'certificate minted after the message it rode in on'],
    [{ at: now + 2_588_400 }, 'expired'],
    [{ eventPubkey: devicePubkey }, 'device tag does not match the message signer'],
    [{ epoch: deriveEpoch({ epoch: 1, secret: epoch.key }) }, 'wrong signer'],
    [{ boardId: boardId.replace('0b', '1b') }, 'wrong signer'],
  ];
  for (const [change, reason] of refused) {
    expect(verifyBoardSender(credential, cert, { ...expected, ...change })).toEqual({ ok: false, reason });
  }
  expect(() => verifyBoardSender(credential, cert, { ...expected, at: Number.NaN })).toThrow('finite number');
});

test('a device vouches for no key without a credential of its own', async () => {
  const cases: [string[][], string][] = [
    [[], 'credential is missing its device tag'],
    [[['device', person.pubkey]], "identity.pubkey does not match the credential's device tag"],
    [[['device', devicePubkey]], 'credential is missing its expiration tag'],
    [
      [
        ['device', devicePubkey],
        ['expiration', 'soon'],
      ],
      'credential expiration tag is not a safe integer',
    ],
  ];
  for (const [tags, reason] of cases) {
    const issued = issueSubKeyCertificate(device, { ...credential, tags }, now);
    await expect(issued).rejects.toThrow(`issueSubKeyCertificate: ${reason}`);
  }
});

test('boards take person credentials in one form only', () => {
  const withTags = (tags: NostrEvent['tags']) => signEvent({ ...credential, tags }, personKey);
  const [subject, ofDevice, expiration, scope] = credential.tags as [string[], string[], string[], string[]];
  const expected = { identity: person.pubkey, now };
  expect(verifyPersonCredential(credential, expected).ok).toBe(true);
  for (const tags of [
    [subject, ofDevice, scope, expiration],
    [subject, ofDevice, expiration, scope, ['label', 'x']],
    [subject, ofDevice, expiration, [...scope, '']],
    [subject, ofDevice, expiration, ['scope', 'room']],
  ]) {
    const reason = 'tags not exactly d, device, expiration, scope in order';
    expect(verifyPersonCredential(withTags(tags), expected)).toEqual({ ok: false, reason });
  }
});
