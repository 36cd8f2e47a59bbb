/*
 * Checks leaf bindings in two ways. A fixed sample pins the parser and the digest to bytes not
 * written by this encoder, and a table builds, signs and encodes a credential for each row, then
 * sends it through `parseLeafBinding` and `checkLeafBinding`. The first rule to fail gives the
 * code, so the rows also depend on the order of the checks.
 */
import { expect, test } from 'vitest';
import { fromBinary, toHex } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { device, encodeBinding, person, personKey, repeated } from './formats-fixture.ts';
import { checkLeafBinding, leafBindingDigest, parseLeafBinding } from './leaf-binding.ts';

const T = 1_767_225_600;
/**
 * The longest lifetime that the rows below accept for a credential, in seconds.
 */
const DAYS_30 = 30 * 24 * 60 * 60;

/** Made elsewhere. */
const GIVEN =
  'pwEBAlglcW1sczEFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQNYIAYGBgYGBgYGBgYGBgYGBgYGBgYGBgYGBgYGBgYGBgYGBKUBWCAbhMVWexJk' +
  'QJldPtWqugVl1x4YNGBIGf+cF/Xp1d0HjwIaaVW5AAOEgmFkeEAxYjg0YzU1NjdiMTI2NDQwOTk1ZDNlZDVhYWJhMDU2NWQ3MWUxODM0NjA0ODE5ZmY5' +
  'YzE3ZjVlOWQ1ZGQwNzhmgmZkZXZpY2V4QDRkNGI2Y2QxMzYxMDMyY2E5YmQyYWViOWQ5MDBhYTRkNDVkOWVhZDgwYWM5NDIzMzc0YzQ1MWE3MjU0ZDA3' +
  'NjaCamV4cGlyYXRpb25qMTc2OTgxNzYwMIJlc2NvcGVmcGVyc29uBGAFWEBq5eMYCk1A1vYt96AbdwWS040fF89QZbRiEuJJFC8Gp5YhhjiGzYLzdfT+' +
  'ZL0bh7kQB3fxRS/BPz1TNIcrThTFBVggTUts0TYQMsqb0q652QCqTUXZ6tgKyUIzdMRRpyVNB2YGGmle84AHWCAJCQkJCQkJCQkJCQkJCQkJCQkJCQkJ' +
  'CQkJCQkJCQkJCQ==';

/**
 * Returns the result, or the text of the error, so that both can be compared in the same way. A
 * string therefore means a refusal.
 */
const message = (run: () => unknown): unknown => {
  try {
    return run();
  } catch (error) {
    return (error as Error).message;
  }
};

test('a binding is read, checked and named as in every other program', () => {
  const bytes = fromBinary(atob(GIVEN));
  expect(toHex(leafBindingDigest(bytes))).toBe('6630d495500ad28ffbfd8d22dfa7bc4d2d869800b83c89873410894d63578104');
  const binding = parseLeafBinding(bytes);
  expect(binding).toMatchObject({ device, expiresAt: T + 604_800, homeBox: '09'.repeat(32), leafId: '05'.repeat(32) });
  const check = (now: number) => message(() => checkLeafBinding(binding, { now, revoked: [] }));
  expect(check(T)).toEqual({
    id: '217d56cb70c2911c5fe9047e97ad223ff82be3de68f388253556057e35a4c5fd',
    identity: person,
    device,
    expiresAt: T + DAYS_30,
  });
  // A second before `T`, the credential's end lies 30 days and one second ahead, one second too
  // far.
  expect(check(T - 1)).toBe('CredentialLifetimeTooLong');
  // The credential still has weeks to run, so the binding's own end is what fails. It is
  // exclusive: at T + 604800 exactly, the binding is over.
  expect(check(T + 604_800)).toBe('BindingExpired');
  // One byte over the limit of 8125. The size is checked before any parsing, so the content of
  // zeros does not matter.
  expect(message(() => parseLeafBinding(new Uint8Array(8126)))).toBe('TooLarge');
  // Byte 0 is the head of the map, byte 1 the key 1, and byte 2 the version.
  expect(message(() => parseLeafBinding(bytes.with(2, 2)))).toBe('UnsupportedVersion');
  // Byte 3 is the key 2, and bytes 4 and 5 are the head of a 37-byte string, so byte 6 is the
  // first of the identity's prefix.
  expect(message(() => parseLeafBinding(bytes.with(6, 0)))).toBe('BadLeafIdentity');
});

type Change = {
  readonly event?: Partial<NostrEvent>;
  /**
   * Replaces the value of a tag; null leaves the tag with its name alone.
   */
  readonly tags?: Readonly<Record<string, string | null>>;
  readonly more?: readonly string[];
  /**
   * Put in after signing, so it spoils the signature without changing what was signed.
   */
  readonly sig?: string;
  readonly device?: string;
  readonly expiresAt?: number;
  readonly identity?: string;
  readonly isRevoked?: boolean;
};

// Limits come in pairs around the last accepted second: a credential may be dated 600 seconds
// ahead but not 601, and may last 30 days but not a second more, counted from its creation too.
// The expiration 9007199254740992 is 2 ** 53, past the integers that a number holds exactly. The
// device of `ff` bytes is no point on the curve, and it is refused before the credential is looked
// at.
test.each<[string, Change]>([
  ['ok', {}],
  ['CredentialSignatureInvalid', { sig: '00'.repeat(64) }],
  ['CredentialMalformed', { more: ['device', device] }],
  ['CredentialNotPersonScoped', { tags: { scope: 'room' } }],
  ['CredentialNotPersonScoped', { tags: { d: device } }],
  ['CredentialWrongIdentity', { identity: device }],
  ['CredentialMalformed', { tags: { device: device.toUpperCase() } }],
  ['CredentialMalformed', { tags: { expiration: `0${T + 60}` } }],
  ['CredentialMalformed', { tags: { expiration: null } }],
  ['CredentialMalformed', { tags: { expiration: '9007199254740992' } }],
  ['CredentialExpired', { tags: { expiration: String(T) } }],
  ['ok', { event: { created_at: T + 600 } }],
  ['CredentialNotYetValid', { event: { created_at: T + 601 } }],
  ['ok', { tags: { expiration: String(T + DAYS_30) } }],
  ['CredentialLifetimeTooLong', { tags: { expiration: String(T + DAYS_30 + 1) } }],
  ['CredentialLifetimeTooLong', { event: { created_at: T - 1 }, tags: { expiration: String(T + DAYS_30) } }],
  ['CredentialRevoked', { isRevoked: true }],
  ['BadDeviceKey', { device: 'ff'.repeat(32) }],
  ['CredentialWrongDevice', { device: publicKeyOf(repeated(3)) }],
  ['BindingOutlivesCredential', { expiresAt: T + 101 }],
])('%s: %j', (expected, change) => {
  const terms = { d: person, device, expiration: String(T + 100), scope: 'person', ...change.tags };
  const tags = Object.entries(terms).map(([name, value]) => (value === null ? [name] : [name, value]));
  // Appended and not merged, because a second `device` tag is the case to refuse, even with the
  // same value.
  if (change.more) tags.push([...change.more]);
  const unsigned = { kind: 20460, created_at: T, tags, content: '', ...change.event };
  // Signed after the changes, so a row with odd tags or times still has a valid signature and
  // fails by the rule it names.
  const credential = signEvent(unsigned, personKey);
  const bytes = encodeBinding({
    credential: { ...credential, sig: change.sig ?? credential.sig },
    device: change.device ?? device,
    expiresAt: change.expiresAt ?? T + 100,
    homeBox: repeated(9),
  });
  // The id comes from the signed event, as the encoded binding carries none. Without an `identity`
  // in the row, no particular person is demanded.
  const rules = { now: T, identity: change.identity, revoked: change.isRevoked ? [credential.id] : [] };
  const checked = message(() => checkLeafBinding(parseLeafBinding(bytes), rules));
  expect(typeof checked === 'string' ? checked : 'ok').toBe(expected);
});
