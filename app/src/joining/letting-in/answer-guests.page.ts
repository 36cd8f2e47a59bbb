import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { EventSigner } from '../../../../lib/nostr/event.ts';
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
import { showKnocks } from './show-knocks.ts';

type Before = {
  readonly wrote: readonly { readonly participant: string; readonly name: string }[];
  readonly removed: readonly string[];
  readonly met: Readonly<Record<string, string>>;
};

const [ANN, BOB, CEM, DOT, EVE, JONAS] = ['a1', 'b2', 'c3', 'd4', 'e5', 'f6'].map((byte) => byte.repeat(32)) as [
  string,
  string,
  string,
  string,
  string,
  string,
];

/** For the cards of the room in sight, and for those of others. */
function twoPlaces(): readonly [HTMLElement, HTMLElement] {
  const place = () => document.body.appendChild(document.createElement('div'));
  return [place(), place()];
}

const showChats = vi.fn();

/**
 * A room whose newer keys are asked for by people whom no member has let in. Bob is there, the others wrote there, and the person knows them
 * from elsewhere.
 */
function openRoomWithUnknown({ wrote = [], removed = [], met = {} }: Partial<Before> = {}) {
  const clock = createFakeClock();
  const [element, elsewhere] = twoPlaces();
  const room = createRoomContext('link', 'Choir');
  const letIn = vi.fn();
  const say = vi.fn();
  const messages = wrote.map((each, index) => ({ id: `${index}`, sentAt: index, text: 'Hello', ...each }));
  const people = createListeners<[readonly { participant: string }[]]>();
  const session = {
    letIn,
    participants: () => [{ participant: BOB, name: 'Bob' }],
    onChange: people.add,
    seenPeople: () => [],
    isRemoved: (participant: string) => removed.includes(participant),
    chat: { messages: () => messages },
  };
  const stage = createRoomStage();
  stage.show(room);
  const joined = {
    session,
    person: { records: personInMemory() },
    page: { clock, stage, window },
    say,
  };
  const answered = vi.fn();
  const knocked = vi.fn(() => answered);
  const open = Object.assign(room, joined) as unknown as OpenRoom;
  answerGuests(open, {
    knocks: showKnocks(open, { element, elsewhere, showChats }),
    approved: { epochToGrant: vi.fn() },
    metInRoom: (pubkey) => (met[pubkey] ? { name: met[pubkey], room: 'Summer at the lake' } : null),
    retired() {},
    knocked,
    blocked: { has: (participant) => participant === DOT },
  });
  const { tell: asks } = room.unknownGuests;
  return { clock, element, elsewhere, room, stage, say, letIn, knocked, answered, asks, arrives: people.tell };
}

test('a guest who has the room’s secret without being let in gets newer keys once a member agrees', async () => {
  const { element, stage, letIn, knocked, answered, asks } = openRoomWithUnknown();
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

test('a guest whom no member knows could be a removed person, whatever name they give', async () => {
  const { element, stage, asks } = openRoomWithUnknown({ wrote: [{ participant: EVE, name: 'Eve' }] });
  const cards = () =>
    [...element.querySelectorAll('.knock')].map((card) => [card.ariaLabel, card.querySelector('.error') !== null]);
  const guest = { participant: CEM, device: 'ab'.repeat(32) };
  asks({ ...guest, participant: EVE });
  asks(guest);
  await expect.poll(cards).toEqual([
    ['Eve’s join request', false],
    ['Somebody’s join request', true],
  ]);
  asks({ ...guest, name: 'Carla' });
  await expect.poll(() => cards()[1]).toEqual(['Carla’s join request', true]);
  stage.show(null);
});

test('a member reads what they know of a guest who gives no name, and who was removed from the room before', async () => {
  const { element, stage, asks } = openRoomWithUnknown({
    wrote: [
      { participant: ANN, name: 'Ann' },
      { participant: CEM, name: 'Jonas' },
    ],
    removed: [ANN, CEM],
    met: { [JONAS]: 'Jonas', [EVE]: 'Eve' },
  });
  const cards = () =>
    [...element.querySelectorAll('.knock')].map((card) => [
      card.ariaLabel,
      card.querySelector('.error')?.textContent,
      card.querySelectorAll('.primary').length,
    ]);
  for (const participant of [ANN, JONAS, EVE]) asks({ participant, device: 'ab'.repeat(32) });
  await expect.poll(cards).toEqual([
    [
      'Ann’s join request',
      'This account was removed from this room for good. They can only come back under another one.',
      0,
    ],
    ['Jonas’s join request', 'Somebody called Jonas was removed from this room.', 0],
    ['Eve’s join request', undefined, 1],
  ]);
  expect(element.textContent).toContain('Eve in Summer at the lake');
  stage.show(null);
});

test('a card stays as long as the guest asks, and only a no brings ten minutes of quiet', async () => {
  const { clock, element, stage, knocked, asks } = openRoomWithUnknown();
  const asksFor = async (minutes: number) => {
    for (let minute = 0; minute < minutes; minute++) {
      asks({ participant: ANN, device: 'ab'.repeat(32) });
      await clock.pass(60_000);
    }
    return element.querySelectorAll('.knock').length;
  };
  expect([await asksFor(5), knocked.mock.calls.length]).toEqual([1, 1]);
  await clock.pass(60_000);
  expect(element.textContent).toBe('');
  expect(await asksFor(1)).toBe(1);
  await page.getByRole('button', { name: 'Decline' }).click();
  expect([await asksFor(9), await asksFor(2)]).toEqual([0, 1]);
  stage.show(null);
});

test('a card goes once another member has let its guest in', async () => {
  const { element, stage, letIn, asks, arrives } = openRoomWithUnknown();
  for (const participant of [ANN, CEM]) asks({ participant, device: 'ab'.repeat(32) });
  arrives([{ participant: ANN }]);
  await expect.poll(() => element.querySelectorAll('.knock').length).toBe(1);
  expect(letIn).not.toHaveBeenCalled();
  stage.show(null);
});

test('a guest at the door of a room that waits in the dock has a card that names the room', async () => {
  const { element, elsewhere, room, stage, letIn, asks } = openRoomWithUnknown();
  stage.hold(room);
  stage.show(null);
  asks({ participant: BOB, device: 'ab'.repeat(32) });
  const said = () => [element, elsewhere].map(({ textContent }) => textContent?.match(/Bob wants to join[^.]*\./)?.[0]);
  expect(said()).toEqual([undefined, 'Bob wants to join Choir.']);
  await page.getByRole('button', { name: 'Open room' }).click();
  expect([said(), stage.shown, showChats.mock.calls.length]).toEqual([['Bob wants to join.', undefined], room, 1]);

  // settings stand in front of it
  const turnTo = (destination: 'settings' | 'chats') =>
    document.dispatchEvent(new CustomEvent('shell:destination', { detail: { destination } }));
  turnTo('settings');
  expect(said()).toEqual([undefined, 'Bob wants to join Choir.']);
  await page.getByRole('button', { name: 'Let in' }).click();
  await expect.poll(() => letIn.mock.calls).toEqual([[BOB]]);
  expect(said()).toEqual([undefined, undefined]);
  stage.show(null);
});

test('the status line names the card above the conversation only while the member has that in sight', () => {
  const { stage, say, asks } = openRoomWithUnknown();
  const shell = document.body.appendChild(document.createElement('div'));
  shell.id = 'shell';
  const saidIn = (destination: string, participant: string) => {
    shell.dataset.destination = destination;
    asks({ participant, device: 'ab'.repeat(32) });
    return say.mock.calls.splice(0).length;
  };
  expect([saidIn('settings', ANN), saidIn('chats', BOB)]).toEqual([0, 1]);
  shell.remove();
  stage.show(null);
});

/** A room that asks about its guests, with somebody in it who may let them in. */
function openRoomThatAsks() {
  const [element, elsewhere] = twoPlaces();
  const relay = createMemoryRelay();
  const { invitation, inviterSk } = createRoomInvitation();
  const room = createRoomContext('link', 'Choir');
  room.load({
    authority: invitation.inviter,
    invitation,
    inviterSk,
    secret: generateRoomSecret(),
    policy: null,
  } as unknown as RoomAccess);
  const stage = createRoomStage();
  stage.show(room);
  const people = createListeners<[readonly { participant: string }[]]>();
  const removed = new Set<string>();
  const seen: { participant: string; name: string }[] = [];
  const session = {
    roomId: 'a'.repeat(64),
    epoch: 0,
    letIn: vi.fn<(participant: string) => void>(),
    removed,
    participants: () => [],
    chat: { messages: () => [] },
    onChange: people.add,
    seenPeople: () => seen,
    isRemoved: (participant: string) => removed.has(participant),
  };
  const records = personInMemory();
  const tools = { person: { records }, page: { clock: systemClock, stage, window }, say() {} };
  const joined = { session, transport: relay.connect(), ...tools };
  const open = Object.assign(room, joined) as unknown as OpenRoom;
  answerGuests(open, {
    knocks: showKnocks(open, { element, elsewhere, showChats }),
    approved: { epochToGrant: vi.fn() },
    metInRoom: () => null,
    retired() {},
    knocked: () => () => {},
    blocked: { has: () => false },
  });

  const asks = (identity: EventSigner, by = invitation) =>
    requestDelegatedAdmission({
      transport: relay.connect(),
      clock: systemClock,
      invitation: by,
      name: 'Ann',
      identity,
    });
  return { element, room, stage, people, seen, removed, session, records, invitation, asks };
}

test('members are not asked again about a guest who was let in and did not come, or was invited by name', async () => {
  const { stage, people, removed, session, records, asks: asksAs } = openRoomThatAsks();
  const ann = localIdentity(newSecretKey());
  const asks = (identity = ann) => asksAs(identity);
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

test('where members are not asked at the door, a guest has the newer keys at once only until the first removal', async () => {
  const { stage, removed, session, records, asks } = openRoomThatAsks();
  setAsks(records, session.roomId, false);
  const [ben, cem] = [localIdentity(newSecretKey()), localIdentity(newSecretKey())];
  await asks(ben);
  await expect.poll(() => session.letIn.mock.calls).toEqual([[ben.pubkey]]);
  removed.add(ben.pubkey);
  await asks(cem);
  const dora = localIdentity(newSecretKey());
  noteInvited(records, session.roomId, dora.pubkey);
  await asks(dora);
  await expect.poll(() => session.letIn.mock.calls).toEqual([[ben.pubkey], [dora.pubkey]]);
  stage.show(null);
});

test('a member reads that a guest bears the name of a removed member who only read', async () => {
  const { element, stage, seen, removed, asks } = openRoomThatAsks();
  seen.push({ participant: CEM, name: 'Ann' });
  removed.add(CEM);
  asks(localIdentity(newSecretKey())).catch(() => {});
  await expect.poll(() => element.querySelector('.error')?.textContent).toMatch(/^Somebody called Ann was removed/);
  stage.show(null);
});

test('one “Let in” is for the person: on all their cards, and at the link that takes this one’s place', async () => {
  const { element, room, stage, invitation, asks } = openRoomThatAsks();
  const [ann, ben] = [localIdentity(newSecretKey()), localIdentity(newSecretKey())];
  const cards = () => element.querySelectorAll('.knock').length;
  // the window was loaded anew meanwhile
  const asked = [asks(ann), asks(ann)];
  await expect.poll(cards).toBe(2);
  asks(ben).catch(() => {});
  await expect.poll(cards).toBe(3);
  await page.getByRole('button', { name: 'Let in' }).first().click();
  await Promise.all(asked);
  await expect.poll(cards).toBe(1);

  const next = createRoomInvitation();
  room.changeLink('next', next);
  expect(next.invitation).not.toEqual(invitation);
  await asks(ann, next.invitation);
  stage.show(null);
});
