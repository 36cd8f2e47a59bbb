import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { requestDelegatedAdmission } from '../../../../lib/room/invitations/admission-asker.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { shortNpub } from '../../account/short-npub.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createRoomContext, type RoomAccess } from '../../open/room-context.ts';
import { createRoomStage } from '../../open/room-stage.ts';
import { noteInvited } from '../../records/invited-people.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { answerGuests } from './answer-guests.ts';
import { setAsks } from './knock-setting.ts';

const [ANN, BOB, CEM, DOT] = ['a1', 'b2', 'c3', 'd4'].map((byte) => byte.repeat(32)) as [
  string,
  string,
  string,
  string,
];

test('somebody whom nobody has let in gets the room’s newer keys once a member says so', async () => {
  const element = document.body.appendChild(document.createElement('div'));
  const room = createRoomContext('link', 'Choir');
  const letIn = vi.fn();
  const session = { letIn, participants: () => [{ participant: BOB, name: 'Bob' }] };
  const stage = createRoomStage();
  stage.show(room);
  const joined = {
    session,
    person: { records: personInMemory() },
    page: { clock: createFakeClock(), stage },
    say() {},
  };
  const answered = vi.fn();
  const knocked = vi.fn(() => answered);
  answerGuests(Object.assign(room, joined) as unknown as OpenRoom, {
    element,
    approved: { epochToGrant: vi.fn() },
    retired() {},
    knocked,
    blocked: { has: (participant) => participant === DOT },
  });
  const { tell: asks } = room.unknownGuests;
  // devices ask again and again
  for (const participant of [DOT, ANN, BOB, ANN, BOB]) asks({ participant, device: 'ab'.repeat(32) });
  await page.getByRole('group', { name: 'Somebody’s join request' }).getByRole('button', { name: 'Decline' }).click();
  asks({ participant: ANN, device: 'ab'.repeat(32) });
  await page.getByRole('button', { name: 'Let in' }).click();
  await expect.poll(() => letIn.mock.calls).toEqual([[BOB]]);
  expect(element.textContent).toBe('');
  expect([knocked.mock.calls, answered.mock.calls.length]).toEqual([[['Somebody'], ['Bob']], 2]);

  asks({ participant: CEM, device: 'ab'.repeat(32) });
  expect(element.textContent).toContain('wants to join');
  stage.show(null);
  expect(element.textContent).toBe('');
  // somebody at the next room's door, while the person is still on their way into it
  asks({ participant: DOT, device: 'ab'.repeat(32) });
  expect(element.textContent).toBe('');
});

test('nobody asks a second time about whoever was let in and did not come, or was invited by name', async () => {
  const element = document.body.appendChild(document.createElement('div'));
  const relay = createMemoryRelay();
  const { invitation, inviterSk } = createRoomInvitation();
  const room = createRoomContext('link', 'Choir');
  room.load({ invitation, inviterSk, secret: generateRoomSecret(), policy: null } as unknown as RoomAccess);
  const stage = createRoomStage();
  stage.show(room);
  const people = createListeners<[readonly { participant: string }[]]>();
  const removed = new Set<string>();
  const session = {
    roomId: 'a'.repeat(64),
    epoch: 0,
    letIn() {},
    participants: () => [],
    onChange: people.add,
    isRemoved: (participant: string) => removed.has(participant),
  };
  const records = personInMemory();
  const tools = { person: { records }, page: { clock: systemClock, stage }, say() {} };
  const joined = { session, transport: relay.connect(), ...tools };
  answerGuests(Object.assign(room, joined) as unknown as OpenRoom, {
    element,
    approved: { epochToGrant: vi.fn() },
    retired() {},
    knocked: () => () => {},
    blocked: { has: () => false },
  });

  const ann = localIdentity(newSecretKey());
  const asks = (identity = ann) =>
    requestDelegatedAdmission({ transport: relay.connect(), clock: systemClock, invitation, name: 'Ann', identity });
  const isLetIn = async (asked: Promise<unknown>) => {
    await page.getByRole('button', { name: 'Let in' }).click();
    await asked;
  };
  const first = asks();
  await expect.element(page.getByText(shortNpub(ann.pubkey))).toBeVisible();
  await isLetIn(first);
  await asks();
  await isLetIn(asks(localIdentity(newSecretKey())));
  const invited = localIdentity(newSecretKey());
  for (const { pubkey } of [invited, ann]) noteInvited(records, session.roomId, pubkey);
  await asks(invited);

  people.tell([{ participant: ann.pubkey }]);
  await asks();
  setAsks(records, session.roomId, false);
  await asks(localIdentity(newSecretKey()));
  // nobody comes straight back from where they were removed
  removed.add(ann.pubkey);
  await isLetIn(asks());
  stage.show(null);
});
