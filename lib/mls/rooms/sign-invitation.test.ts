import { beforeEach, expect, test, vi } from 'vitest';
import { createWorld } from './rooms-fixture.ts';
import type { InvitationPrompt, InvitationSignRequest } from './sign-invitation.ts';

const DAY = 86_400;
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
  const signing = vi.spyOn(ann.invitationSigning, 'signAdminInvitationV2');
  const asked: InvitationPrompt[] = [];
  const answer = { next: 'approve' as 'approve' | 'deny' };
  const ask = async (prompt: InvitationPrompt) => {
    asked.push(prompt);
    return answer.next;
  };
  async function issue(): Promise<InvitationSignRequest> {
    const target = { persona: id('1'), device: id('2'), rendezvous: id('3'), leafHome: box.homeBox };
    const whole = { ...target, expiresAt: now() + DAY };
    await ann.driver.issueAdminInvitation(ann.custody(), ann.session, whole, ask);
    const [, request] = signing.mock.lastCall ?? [];
    if (!request) throw new Error('Nothing was to be signed.');
    return request;
  }
  const sign = (request: unknown) =>
    ann.invitationSigning.signAdminInvitationV2(ann.custody().vault, request as InvitationSignRequest, ask);
  return { ann, clock, box, asked, answer, issue, sign };
}

test('the person is asked for each invitation, and once', async () => {
  const { ann, box, asked, answer, issue, sign } = await setUp();
  const [one, two] = [await issue(), await issue()];
  const context = { joinerPersona: id('1'), inviterPersona: ann.persona };
  expect(asked).toMatchObject([one, two].map(() => ({ device: ann.device, homeBox: box.homeBox, context })));

  const again = await sign(one);
  expect(again).toMatchObject({ ok: true, value: { operation: one.operation, device: ann.device } });
  if (!again.ok) return;
  expect(ann.invitationSigning.acceptAdminInvitationReply(one, again.value)).toEqual(again);
  expect(ann.invitationSigning.acceptAdminInvitationReply(two, again.value)).toEqual(refused('replay'));
  expect(ann.invitationSigning.acceptAdminInvitationReply(one, { ...again.value })).toEqual(refused('unauthorised'));
  expect(await sign({ ...two, operation: one.operation })).toEqual(refused('replay'));

  answer.next = 'deny';
  expect(await sign(await issue())).toEqual(refused('denied'));
  expect(asked).toHaveLength(3);
});

test('only invitations to a group of this device are signed, and only in time', async () => {
  const { clock, asked, issue, sign } = await setUp();
  const good = await issue();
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
  await clock.pass(601_000);
  expect(await sign(good)).toEqual(refused('expired'));
  expect(asked).toHaveLength(1);
});
