import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../lib/chat/message.ts';
import { conversationKey, encryptNip44 } from '../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { createSecondHand } from '../../../lib/flow/second-hand.ts';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import type { NamedPerson } from '../../../lib/session/people-view.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { shortNpub } from '../account/short-npub.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { nameInRoom } from '../records/name-in-room.ts';
import { participantKey } from '../records/participant-key.ts';
import { personInMemory } from '../records/records-fixture.ts';
import type { SavedRoom } from '../records/saved-room.ts';
import type { PersonStore } from '../records/stores.ts';
import { privateChatPolicy } from './chat-invitation.ts';
import { takeInvitationsInRoom } from './invitations-in-room.ts';
import type { PrivateChats } from './private-chats.ts';

const hex = (index: number) => index.toString(16).padStart(64, '0');
const personWith = (index: number) => {
  const secretKey = Uint8Array.from({ length: 32 }, (_, at) => (at === 0 ? index : 1));
  return { secretKey, participant: publicKeyOf(secretKey) };
};

/** Ada, who is there by name alone, in a room with others who invite her. With an account, she was that guest before. */
function setUp(friends: readonly string[] = [], seen: readonly NamedPerson[] = [], account: string | null = null) {
  const clock = createFakeClock();
  const records = personInMemory();
  const me = publicKeyOf(participantKey(records, null, nowSeconds(clock)));
  const changes = createListeners();
  const notes: string[] = [];
  let messages: readonly ChatMessage[] = [];
  let rooms: readonly SavedRoom[] = [];

  const room = Object.assign(createLife(), {
    person: { records, pubkey: account },
    guest: account && me,
    page: { clock, seconds: createSecondHand(clock) },
    session: {
      participant: account ?? me,
      roomId: hex(0),
      participants: () => [],
      seenPeople: () => seen,
      chat: { messages: () => messages, onChange: changes.add },
    },
  }) as unknown as OpenRoom;

  const open = () =>
    takeInvitationsInRoom(room, {
      chats: account === null ? null : ({ opened: Promise.resolve(), knows: () => false } as unknown as PrivateChats),
      isContact: (pubkey) => friends.includes(pubkey),
      note: (text) => notes.push(text),
      list: {
        get rooms() {
          return rooms;
        },
        add: (added) => {
          rooms = [...rooms, { readAt: 0, readIds: [], invited: true, ...added } as SavedRoom];
        },
      },
    });
  open();

  async function invites(
    from: ReturnType<typeof personWith>,
    name: string,
    to: number,
    isChat = false,
    letsIn = true,
  ): Promise<void> {
    const { invitation } = createRoomInvitation(letsIn);
    const policy = isChat ? privateChatPolicy(me, from.participant) : null;
    const link = encodeRoomLink('https://quendle.example/j/', { relays: [], iceUrls: [], invitation, policy });
    const invite = { to: me, room: hex(to), link: encryptNip44(link, conversationKey(from.secretKey, me)) };
    const message = { participant: from.participant, id: `${to}`, name, sentAt: nowSeconds(clock), text: '', invite };
    messages = [...messages, message as unknown as ChatMessage];
    changes.tell();
    await clock.pass(0);
  }
  return {
    clock,
    invites,
    notes,
    records,
    /** The person comes back into the room. */
    open,
    names: () => rooms.map(({ name }) => name),
    listed: () => rooms.map(({ roomId }) => Number.parseInt(roomId, 16)),
    forget: (index: number) => {
      rooms = rooms.filter(({ roomId }) => roomId !== hex(index));
    },
  };
}

test('strangers fill no more than a part of the list, friends find a place, and the next one comes when there is room', async () => {
  const ben = personWith(200);
  const { clock, invites, listed, forget } = setUp([ben.participant]);
  for (let index = 0; index < 60; index++) await invites(personWith(1 + Math.floor(index / 8)), 'Ann', 1 + index);
  expect(listed()).toEqual(Array.from({ length: 32 }, (_, index) => 1 + index));
  await invites(ben, 'Ben', 100);
  expect(listed().at(-1)).toBe(100);
  forget(100);
  forget(1);
  await clock.pass(2000);
  expect([listed().length, listed().at(-1)]).toEqual([32, 60]);
});

test('a newcomer with the same name as a member is shown with their key, also in the list', async () => {
  const mallory = personWith(9);
  const { invites, notes, names } = setUp([], [{ participant: personWith(1).participant, name: 'Ann' }]);
  await invites(mallory, 'Ann', 1, true);
  const called = `Ann (${shortNpub(mallory.participant)})`;
  expect(notes).toEqual([`${called} started a private conversation with you. It is in your rooms.`]);
  expect(names()).toEqual([called]);
});

test('Ada gets private chats with the guest who she was, under that guest’s name, and no room where she would be known', async () => {
  const ben = personWith(3);
  const me = (records: PersonStore) => publicKeyOf(participantKey(records, null, 0));
  const seen: NamedPerson[] = [];
  const { clock, invites, listed, forget, open, records } = setUp([], seen, 'ad'.repeat(32));
  seen.push({ participant: me(records), name: 'Ada as a guest' });
  await invites(ben, 'Ben', 1, true);
  await invites(ben, 'Ben', 2);
  // there she would have to ask, which her account would sign
  await invites(ben, 'Ben', 3, true, false);
  expect(listed()).toEqual([1]);
  const nameIn = (index: number, participant = me(records)) =>
    nameInRoom(records, null, { roomId: hex(index), participant });
  expect([nameIn(1), nameIn(2), nameIn(1, 'ad'.repeat(32))]).toEqual(['Ada as a guest', null, null]);
  forget(1);
  open();
  await clock.pass(0);
  expect(listed()).toEqual([]);
});
