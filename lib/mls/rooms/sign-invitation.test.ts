/*
 * Tests the signing of invitations with a whole device from the fixture world. Requests for admin
 * groups are not written by hand: the driver issues an invitation, and a spy picks up what it
 * passed to the signer. The tests then repeat, alter or delay such a request. For groups in which
 * every member may invite, the last test builds the room, the body and the digest itself.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { fromBinary, fromHex, toBase64, toHex } from '../../crypto/bytes.ts';
import { CanonicalReader } from '../formats/canonical-reader.ts';
import { encodeCanonical, fields } from '../formats/canonical-writer.ts';
import { invitationAuthorizationDigest } from '../formats/invitation-context.ts';
import { addMlsRoom, readMlsRoom, writeMlsRoom } from './room-list.ts';
import { createWorld } from './rooms-fixture.ts';
import type { InvitationPrompt, InvitationSignRequest } from './sign-invitation.ts';

const DAY = 86_400;
/**
 * Takes one hex digit, so 64 repeats make a well-formed key.
 */
const id = (byte: string) => byte.repeat(64);
const refused = (refusal: string) => ({ ok: false, refusal });

beforeEach(() => {
  vi.stubEnv('MLS_INVITATION_PROFILE', 'admin2');
  vi.stubEnv('ACCOUNT_NETWORK_DEFAULT', 'private-invitations');
});

/** Ann’s device, which keeps a group, and what the engine wants signed for its invitations. */
async function setUp() {
  const { newPerson, now, clock, box } = createWorld();
  const ann = await newPerson();
  await ann.create();
  // The spy only listens; the real signer still runs and answers the driver.
  const signing = vi.spyOn(ann.invitationSigning, 'signAdminInvitationV2');
  const asked: InvitationPrompt[] = [];
  // An object, so a test can change the answer after `setUp`; `ask` reads it anew for each prompt.
  const answer = { next: 'approve' as 'approve' | 'deny' };
  const ask = async (prompt: InvitationPrompt) => {
    asked.push(prompt);
    return answer.next;
  };
  // Signs through the driver, which already asks the person once, and returns the request it made.
  // A later `sign` of that request is therefore a repeat.
  async function issue(): Promise<InvitationSignRequest> {
    const target = { persona: id('1'), device: id('2'), rendezvous: id('3'), leafHome: box.homeBox };
    const whole = { ...target, expiresAt: now() + DAY };
    await ann.driver.issueAdminInvitation(ann.custody(), ann.session, whole, ask);
    const [, request] = signing.mock.lastCall ?? [];
    if (!request) throw new Error('Nothing was to be signed.');
    return request;
  }
  // Takes `unknown` so that malformed requests can be passed in too.
  const sign = (request: unknown) =>
    ann.invitationSigning.signAdminInvitationV2(ann.custody().vault, request as InvitationSignRequest, ask);
  return { ann, clock, box, asked, answer, issue, sign };
}

test('the person is asked for each invitation, and once', async () => {
  const { ann, box, asked, answer, issue, sign } = await setUp();
  const [one, two] = [await issue(), await issue()];
  const context = { joinerPersona: id('1'), inviterPersona: ann.persona };
  expect(asked).toMatchObject([one, two].map(() => ({ device: ann.device, homeBox: box.homeBox, context })));

  // The operation is already in the journal, so the stored answer is given without a prompt.
  const again = await sign(one);
  expect(again).toMatchObject({ ok: true, value: { operation: one.operation, device: ann.device } });
  if (!again.ok) return;
  expect(ann.invitationSigning.acceptAdminInvitationReply(one, again.value)).toEqual(again);
  // The reply belongs to the first request, so it does not count for the second.
  expect(ann.invitationSigning.acceptAdminInvitationReply(two, again.value)).toEqual(refused('replay'));
  // Same fields, but another object: a reply counts only as the very object that was handed out.
  expect(ann.invitationSigning.acceptAdminInvitationReply(one, { ...again.value })).toEqual(refused('unauthorised'));
  // An operation that was used for one body cannot be used for another.
  expect(await sign({ ...two, operation: one.operation })).toEqual(refused('replay'));

  answer.next = 'deny';
  // The denial was recorded while `issue` ran, so this repeat is refused without asking.
  expect(await sign(await issue())).toEqual(refused('denied'));
  // Two prompts for the first two invitations and one for the denied one; the repeats and the
  // reused operation added none.
  expect(asked).toHaveLength(3);
});

test('only invitations to a group of this device are signed, and only in time', async () => {
  const { clock, asked, issue, sign } = await setUp();
  const good = await issue();
  // One second more on the deadline goes beyond the longest time allowed for signing, which counts
  // as malformed, while 601 seconds less puts it in the past. The changed session names a group
  // that is not stored here.
  const cases: [string, unknown][] = [
    ['malformed', { ...good, v: 2 }],
    ['malformed', { ...good, more: 1 }],
    ['malformed', { ...good, method: 'signInvitationV1/1' }],
    ['malformed', { ...good, digest: id('1') }],
    ['malformed', { ...good, session: id('1') }],
    ['malformed', { ...good, expires_at: good.expires_at + 1 }],
    ['expired', { ...good, expires_at: good.expires_at - 601 }],
  ];
  for (const [refusal, request] of cases) {
    expect(await sign(request), JSON.stringify(request).slice(0, 99)).toEqual(refused(refusal));
  }
  // The clock counts milliseconds, the request whole seconds: 601 seconds go by.
  await clock.pass(601_000);
  expect(await sign(good)).toEqual(refused('expired'));
  // Only `issue` led to a prompt; every refusal came before the person was asked.
  expect(asked).toHaveLength(1);
});

test('a group in which every member may invite has invitations of its own, which count while the group is as they say', async () => {
  const { ann, asked, issue, sign } = await setUp();
  const { coordinator, persona, custody, rendezvousKey, device, invitationSigning } = ann;
  const admins = await issue();
  const session = id('7');
  // Runs work as a transaction of the persona and unwraps its value, failing the test when the
  // persona is not active.
  async function inTurn<T>(work: Parameters<typeof coordinator.transact<T>>[1]): Promise<T> {
    const done = await coordinator.transact(persona, work, () => true);
    if (done.state === 'active') return done.value;
    throw new Error(done.state);
  }
  // A second room made from the first: the same group id and binding, but another session and
  // profile and no admin commitment.
  const room = await inTurn(async (turn) => {
    const { invitation, profile: _, ...rest } = await readMlsRoom(turn, ann.session);
    if (!invitation) throw new Error('The group has no invitations.');
    const { adminSetCommitment: __, ...plain } = invitation;
    const made = { ...rest, session, profile: 'Invitation1', invitation: plain } as const;
    await addMlsRoom(turn, made);
    return made;
  });
  const { binding, invitation } = room;

  // Fields are read in order, so the first two have to be passed to reach the signed binding. It
  // is taken over unchanged, since it already speaks for this device.
  const authorization = new CanonicalReader(fromBinary(atob(admins.body)));
  authorization.map(3);
  authorization.field(1).uint();
  authorization.field(2).bytesUpTo(1024);
  const signedBinding = authorization.field(3).bytesUpTo(8192);
  const inviter = [id('4'), persona, device, rendezvousKey];
  const group = [invitation.groupId, binding.homeBox, binding.installation ?? '', binding.homeBox];
  const keys = [...inviter, id('1'), id('2'), id('3'), ...group].map(fromHex);
  const expiresAt = admins.expires_at + 60;
  // Expires 60 seconds after the request's deadline, so the deadline is the earlier of the two.
  const context = encodeCanonical(fields(1, 'Quimsel/invitation/1', 1, ...keys, fields(1), expiresAt));
  const body = encodeCanonical(fields(1, context, signedBinding));
  // Version and deadline come from the admin request. The digest has to be computed over the new
  // body, or the request would be malformed.
  const request: InvitationSignRequest = {
    ...admins,
    method: 'signInvitationV1/1',
    session,
    operation: id('5'),
    body: toBase64(body),
    digest: toHex(invitationAuthorizationDigest(body)),
  };

  const { signInvitationV1, acceptInvitationReply, checkInvitationReply } = invitationSigning;
  const ask = async (prompt: InvitationPrompt) => {
    asked.push(prompt);
    return 'approve' as const;
  };
  const signed = await signInvitationV1(custody().vault, request, ask);
  if (!signed.ok) throw new Error(signed.refusal);
  expect(asked.at(-1)).toMatchObject({ method: 'signInvitationV1/1', context: { joinerPersona: id('1') } });
  expect(acceptInvitationReply(request, signed.value)).toEqual(signed);
  const check = () => inTurn((turn) => checkInvitationReply(turn, custody().vault, request, signed.value));
  expect(await check()).toEqual(signed);

  // neither version signs for the other's groups
  expect(await sign(request)).toEqual(refused('malformed'));
  // Both rooms have the same group id, so it is the profile that makes this one refuse.
  const elsewhere = { ...request, session: ann.session, operation: id('6') };
  expect(await signInvitationV1(custody().vault, elsewhere, ask)).toEqual(refused('unauthorised'));

  // The group changes after the signature was given. The reply itself is still good, but `check`
  // reads the stored room again and finds another group id.
  await inTurn((turn) => writeMlsRoom(turn, { ...room, invitation: { ...invitation, groupId: id('9') } }));
  expect(await check()).toEqual(refused('stale'));
});
