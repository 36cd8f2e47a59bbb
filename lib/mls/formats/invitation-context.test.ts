/*
 * Tests opening, parsing and hashing invitations of both profiles against bytes built here field
 * by field. `context` writes the inner map, `authorization` wraps it with a signed leaf binding,
 * and a `Change` replaces single terms so that a refusal can be traced to that term. The
 * credential, the binding and `expected` are all reckoned from the time `T`.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { localIdentity } from '../../room/credentials/local-identity.ts';
import { issuePersonCredential } from '../../room/credentials/person-credential.ts';
import { encodeCanonical as encode, fields } from './canonical-writer.ts';
import { device, deviceKey, encodeBinding, person, personKey, repeated, signBinding } from './formats-fixture.ts';
import {
  adminInvitationAuthorizationDigest,
  adminInvitationContextDigest,
  invitationAuthorizationDigest,
  invitationContextDigest,
  openAdminInvitationAuthorization,
  openInvitationAuthorization,
  parseInvitationContext,
} from './invitation-context.ts';

const T = 1_767_225_600;
const credential = await issuePersonCredential({ identity: localIdentity(personKey), devicePubkey: device, now: T });
/**
 * The default context has to match this binding: it names the same home box, 9, and expires in the
 * same second, T + 100, which is the latest end the binding allows.
 */
const binding = encodeBinding({ credential, device, expiresAt: T + 100, homeBox: repeated(9) });

const PROFILES = {
  plain: { version: 1, name: 'Quimsel/invitation/1', more: [], open: openInvitationAuthorization },
  admins: {
    version: 2,
    name: 'Quimsel/invitation-admins/2',
    more: [repeated(17)],
    open: openAdminInvitationAuthorization,
  },
} as const;

type Change = {
  readonly expiresAt?: number;
  readonly route?: ReturnType<typeof fields>;
  readonly home?: Uint8Array;
  readonly inviter?: Uint8Array;
  readonly signer?: Uint8Array;
};

/**
 * Places the fields by hand, because `encodeAdminInvitation` writes just the private route and
 * these cases need a mailbox. The eleven keys take fields 4 to 14, the route 15 and the expiry 16;
 * `more` adds field 17 for the admins.
 */
function context(profile: keyof typeof PROFILES, change: Change = {}): Uint8Array {
  const { version, name, more } = PROFILES[profile];
  const inviter = [change.inviter ?? fromHex(person), fromHex(device), repeated(7)];
  const joiner = [repeated(8), repeated(10), repeated(11)];
  const group = [repeated(12), change.home ?? repeated(9), repeated(14)];
  const route = change.route ?? fields(2, repeated(16));
  const keys = [repeated(4), ...inviter, ...joiner, ...group, repeated(15)];
  return encode(fields(version, name, 1, ...keys, route, change.expiresAt ?? T + 100, ...more));
}

/**
 * Another signer changes the signature alone. The binding still names `device`, so the check
 * against that key fails.
 */
const authorization = (profile: keyof typeof PROFILES, change: Change = {}): Uint8Array =>
  encode(fields(1, context(profile, change), signBinding(binding, change.signer ?? deviceKey)));

const expected = { inviter: person, now: T, revoked: [] };

test('an invitation that its inviter has signed opens under its own profile', () => {
  for (const profile of ['plain', 'admins'] as const) {
    const opened = PROFILES[profile].open(authorization(profile), expected);
    expect(opened).toMatchObject({
      context: {
        inviterPersona: person,
        inviterDevice: device,
        joinerHome: toHex(repeated(15)),
        returnRoute: { type: 'TovrelMailbox', node: toHex(repeated(16)) },
        expiresAt: T + 100,
      },
      credential: { id: credential.id },
    });
    expect(opened.contextBytes).toEqual(context(profile));
    expect(opened.context.adminSetCommitment).toBe(profile === 'admins' ? toHex(repeated(17)) : undefined);
  }
  // The field count is checked before version and name, so 17 fields where 16 are due give
  // `NonCanonical` and not `Malformed`.
  expect(() => openInvitationAuthorization(authorization('admins'), expected)).toThrow('NonCanonical');
  const { context: opened } = openInvitationAuthorization(authorization('plain'), expected);
  expect(parseInvitationContext(context('plain'))).toEqual(opened);
  expect(() => parseInvitationContext(context('admins'))).toThrow('NonCanonical');
});

test('a signature names its profile, and whether it covers the whole invitation', () => {
  const [plain, admins] = [context('plain'), context('admins')];
  const cases = [
    ['Quimsel invitation/1 authorization', invitationAuthorizationDigest, plain],
    ['Quimsel invitation/1 context', invitationContextDigest, plain],
    ['Quimsel invitation-admins/2 authorization', adminInvitationAuthorizationDigest, admins],
    ['Quimsel invitation-admins/2 context', adminInvitationContextDigest, admins],
  ] as const;
  for (const [label, digest, bytes] of cases) {
    // Recomputed with Node's own hash, so the label and its closing zero byte are pinned
    // independently of the module's `digest`.
    expect(toHex(digest(bytes)), label).toBe(createHash('sha256').update(`${label}\0`).update(bytes).digest('hex'));
  }
  // A context digest parses before it hashes, so the 16 fields of a plain context are refused
  // where 17 are due.
  expect(() => adminInvitationContextDigest(plain)).toThrow('NonCanonical');
});

// Each row spoils one term of an invitation that would otherwise open. Both ends of the time range
// are covered: T + 101 outlives the binding by a second, and an expiry equal to `now` already
// counts as over. The last row gives the private route type a node, a pair that `readRoute` does
// not accept.
test.each<[string, Change]>([
  ['one second beyond its binding', { expiresAt: T + 101 }],
  ['that is over', { expiresAt: T }],
  ['by another home box', { home: repeated(13) }],
  ['in another name', { inviter: repeated(13) }],
  ['signed by another key', { signer: repeated(3) }],
  ['whose way back is of no known kind', { route: fields(1, repeated(16)) }],
])('no invitation %s', (_, change) => {
  expect(() => openAdminInvitationAuthorization(authorization('admins', change), expected)).toThrow('Malformed');
});
