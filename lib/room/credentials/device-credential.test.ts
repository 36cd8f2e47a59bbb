/*
 * Follows a credential through issuing, checking and the choice between two of them. Issuing runs
 * against signers that change the event, to show which changes are noticed. Checking uses one
 * fixed event and a table of events that are signed on the spot with tags of any kind. The
 * functions take the time as an argument, so the tests use fixed times and no fake clock.
 */
import { describe, expect, it, vi } from 'vitest';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type EventSigner, type NostrEvent, signEvent, type UnsignedEvent } from '../../nostr/event.ts';
import {
  createDeviceCredential,
  newerCredential,
  PERSON_CREDENTIAL_MAX_SECONDS,
  RestampedCredentialExpiryError,
  verifyDeviceCredential,
} from './device-credential.ts';
import { localIdentity } from './local-identity.ts';

const now = 1_767_225_600;
const roomId = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
const personSk = new Uint8Array(32).fill(2);
const person = publicKeyOf(personSk);
const devicePubkey = publicKeyOf(new Uint8Array(32).fill(3));
const identity = localIdentity(personSk);
const forRoom = { identity, devicePubkey, roomId, now, expiresAt: now + 43_200 };
/**
 * The expiry lies exactly on the limit of 30 days, which is 2,592,000 s. It still passes, and one
 * second more is refused.
 */
const forPerson = {
  identity,
  devicePubkey,
  scope: 'person',
  now,
  expiresAt: now + PERSON_CREDENTIAL_MAX_SECONDS,
} as const;

/** A signer that changes the event that it is asked to sign. */
const changing = (change: (event: UnsignedEvent) => Partial<UnsignedEvent>): EventSigner => ({
  pubkey: person,
  // The event is signed after the change, so its signature is valid. Only a comparison with what
  // was asked can find the difference.
  signEvent: async (event) => signEvent({ ...event, ...change(event) }, personSk),
});

describe('issuing', () => {
  it('writes the same tags as every other program', async () => {
    const credential = await createDeviceCredential(forRoom);
    // A Nostr event id is a hash of the author, time, kind, tags and content. One tag that is
    // reordered or written differently gives another id, so this fixed value guards the wire
    // format. It can be fixed because the key and the time are fixed as well.
    expect(credential.id).toBe('d36ee8fa7a1e5a7f11f02e203ca8ac76353856d2b822221de1fd11b18fb9273b');
    const whole = await createDeviceCredential({ ...forPerson, label: 'Laptop', seal: devicePubkey.toUpperCase() });
    expect(whole.tags.map(([name]) => name)).toEqual(['d', 'device', 'expiration', 'scope', 'label', 'seal']);
    // The seal key was passed in upper case and must be written in lower case.
    expect(whole.tags[5]).toEqual(['seal', devicePubkey]);
  });

  // The terms are checked while the tags are built, which happens before the signer is called. The
  // last expectation proves that none of these refusals reached the signer.
  it('asks no signer to sign impossible terms', async () => {
    const signer = { pubkey: person, signEvent: vi.fn(identity.signEvent) };
    const asked = (terms: object) => createDeviceCredential({ ...forPerson, identity: signer, ...terms });
    await expect(asked({ roomId })).rejects.toThrow('a person credential names no room');
    // The explicit undefined overrides the scope from forPerson, so these terms name neither a
    // room nor the person scope.
    await expect(asked({ scope: undefined })).rejects.toThrow('a room credential needs a room');
    await expect(asked({ expiresAt: forPerson.expiresAt + 1 })).rejects.toThrow('may not run more than 30 days');
    // This has the length of a key, but the number is larger than the curve's field allows, so it
    // is no x coordinate of a point.
    await expect(asked({ seal: 'ff'.repeat(32) })).rejects.toThrow('a seal key must be');
    expect(signer.signEvent).not.toHaveBeenCalled();
  });

  // Each message is a part of the error that faultOf words. Reversed tags hold the same terms, but
  // their order counts, so they are refused. The last signer changes the time after signing: key,
  // kind, content and tags still agree, and what remains as the fault is that the event does not
  // verify.
  it.each<[string, EventSigner]>([
    ['signed by a different key', { pubkey: person, signEvent: localIdentity(new Uint8Array(32).fill(9)).signEvent }],
    ['for something else', changing(() => ({ kind: 1 }))],
    ['on different terms', changing(({ tags }) => ({ tags: tags.toReversed() }))],
    [
      'that does not verify',
      { pubkey: person, signEvent: async (event) => ({ ...(await identity.signEvent(event)), created_at: now + 1 }) },
    ],
  ])('takes no credential %s', (message, signer) =>
    expect(createDeviceCredential({ ...forRoom, identity: signer })).rejects.toThrow(message),
  );

  // The expiry was asked for as now + 2,592,000 s. With a date 100 s earlier the credential would
  // run 2,592,100 s, which is 100 s too long. The same signer may date a room credential earlier,
  // because the limit applies only to the person scope.
  it('reports that the signer dated a 30-day credential earlier', async () => {
    const slow = changing(({ created_at }) => ({ created_at: created_at - 100 }));
    const error = await createDeviceCredential({ ...forPerson, identity: slow }).catch((failure) => failure);
    expect(error).toBeInstanceOf(RestampedCredentialExpiryError);
    expect(error.overBySeconds).toBe(100);
    expect((await createDeviceCredential({ ...forRoom, identity: slow })).created_at).toBe(now - 100);
  });
});

describe('checking', () => {
  /** Made with other libraries. */
  const received: NostrEvent = {
    id: '3ad810575b8e3d639a916c649ac6968bb5ecd2f7267570cc8a80d834cf4c4737',
    pubkey: 'f9308a019258c31049344f85f89d5229b531c845836f99b08601f113bce036f9',
    created_at: 1_800_000_000,
    kind: 20460,
    tags: [
      ['d', roomId],
      ['device', 'c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5'],
      ['expiration', '1800043200'],
      ['seal', 'fff97bd5755eeea420453a14355235d382f6472f8568a18b2f057a1460297556'],
    ],
    content: '',
    sig: 'b095b0188f65e4b6267d2ee582a7cc26890422c59ae8c3dd5d503f5731092fdb9b08f33f844a2fdca4892f30301642f69b510b57d90b7a1a0c6c6c2a9763908c',
  };

  it('accepts a valid credential until it expires', () => {
    const check = (event: NostrEvent, at: number) => verifyDeviceCredential(event, { roomId, now: at });
    expect(check(received, 1_800_043_199)).toEqual({
      ok: true,
      participant: received.pubkey,
      device: received.tags[1]?.[1],
    });
    // The expiry itself no longer counts as valid: the second before it passes, and this one is
    // refused.
    expect(check(received, 1_800_043_200)).toEqual({ ok: false, reason: 'expired' });
    // Scope and lifetime are still right here, so the check gets as far as the signature, which
    // comes last.
    expect(check({ ...received, content: 'x' }, 1_800_000_010)).toEqual({ ok: false, reason: 'bad signature' });
  });

  const asRoom = { roomId, now };
  const asAny = { roomId, now, acceptPerson: true };
  // Upper case shows that keys are compared without regard to case.
  const asPerson = { identity: person.toUpperCase(), now };
  const room = ['d', roomId];
  const own = ['d', person];
  const device = ['device', devicePubkey];
  const later = ['expiration', String(now + 60)];
  const scope = ['scope', 'person'];
  const tooLong = ['expiration', String(now + PERSON_CREDENTIAL_MAX_SECONDS + 1)];

  // With two d tags the first one counts, so a room followed by the person passes as a room.
  // Without a scope tag the subject is compared with the room, which is why the person's own key
  // gives 'wrong room'. The expiry that is one second too long passes for a room credential and is
  // refused for a person credential.
  it.each([
    [[room, device, later], asRoom, 'ok'],
    [[room, own, device, later], asRoom, 'ok'],
    [[device, later], asRoom, 'no scope'],
    [[own, device, later], asRoom, 'wrong room'],
    [[room, device, later, ['scope', 'sub']], asRoom, 'unknown scope'],
    [[room, device], asRoom, 'no expiration'],
    [[room, device, ['expiration', '']], asRoom, 'expired'],
    [[room, later], asRoom, 'no device'],
    [[room, device, tooLong], asRoom, 'ok'],
    [[own, device, later, scope], asRoom, 'person credential where a room credential was expected'],
    [[own, device, later, scope], asAny, 'ok'],
    [[room, device, later, scope], asAny, 'wrong person'],
    [[own, device, later, scope], asPerson, 'ok'],
    [[own, device, later, scope], { identity: devicePubkey, now }, 'wrong person'],
    [[room, device, later], asPerson, 'not a person credential'],
    [[own, device, tooLong, scope], asPerson, 'longer than 30 days'],
  ])('%j as %j: %s', (tags, expected, result) => {
    // These events are signed directly, because createDeviceCredential builds the tags itself and
    // could not leave one out or repeat one. Their signatures are valid, so a refusal comes from
    // the tags.
    const check = verifyDeviceCredential(
      signEvent({ kind: 20460, created_at: now, tags, content: '' }, personSk),
      expected,
    );
    expect(check.ok ? 'ok' : check.reason).toBe(result);
  });
});

it('keeps the credential that is valid longer, or of two equal ones the later', () => {
  const made = (created_at: number, expiration: string) =>
    signEvent({ kind: 20460, created_at, tags: [['expiration', expiration]], content: '' }, personSk);
  // This one ends at 100 and is dated 10. The one that ends at 101 wins although it is dated 5.
  // With the same end, the date 11 wins over 10, and a full tie keeps the current one. The expiry
  // 'soon' counts as negative infinity, so its late date 99 is not even compared.
  const current = made(10, '100');
  const [longer, later, same, unreadable] = [made(5, '101'), made(11, '100'), made(10, '100'), made(99, 'soon')];
  expect([longer, later, same, unreadable].map((each) => newerCredential(current, each))).toEqual([
    longer,
    later,
    current,
    current,
  ]);
  // The other way round the difference is positive infinity, so a readable credential replaces an
  // unreadable one.
  expect(newerCredential(unreadable, current)).toBe(current);
});
