import { expect, test, vi } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import type { Rumor } from '../../../lib/gift-wrap/layers.ts';
import { createNodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { shortNodeRoomLink } from '../../../lib/home-node/link.ts';
import { type NostrEvent, signEvent } from '../../../lib/nostr/event.ts';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { seeds } from '../../../testing/seeds.ts';
import type { KeptMap } from '../records/kept-map.ts';
import type { SavedRoom } from '../records/saved-room.ts';
import { buildInvitationRumor, parseInvitationRumor, privateChatPolicy } from './chat-invitation.ts';
import type { ChatRecord } from './chat-record.ts';
import { createPrivateChats, type PrivateChatsNeeds } from './private-chats.ts';

const keys = [1, 2, 3].map((byte) => new Uint8Array(32).fill(byte)) as [Uint8Array, Uint8Array, Uint8Array];
const [ANN, BEN, CAT] = keys.map(publicKeyOf) as [string, string, string];
const T = 1_767_225_600;
const roomId = (index: number) => index.toString(16).padStart(64, '0');

function chatLink(one: string, other: string, more = {}): string {
  const { invitation } = createRoomInvitation(true);
  const policy = privateChatPolicy(one, other);
  return encodeRoomLink('https://quendle.example/j/', { relays: [], iceUrls: [], invitation, policy, ...more });
}

test('an invitation is one for these two, and to a room for these two', () => {
  const invitation = { sender: ANN, recipient: BEN, roomId: roomId(1), link: chatLink(ANN, BEN), sentAt: T };
  const rumor = buildInvitationRumor(invitation);
  expect(parseInvitationRumor(rumor, BEN)).toEqual({ id: rumor.id, ...invitation });
  expect(parseInvitationRumor(rumor, CAT)).toBeNull();
  const [to, name] = rumor.tags as [string[], string[]];
  const group = createRoomInvitation(false).invitation;
  const wrong: Partial<Rumor>[] = [
    { tags: [...rumor.tags, ['e', 'more']] },
    { tags: [['p', ANN], name] },
    { tags: [to, [name[0] ?? '', '3', roomId(1)]] },
    { content: chatLink(ANN, CAT) },
    { content: chatLink(ANN, BEN, { policy: { ...privateChatPolicy(ANN, BEN), quiet: true } }) },
    { content: chatLink(ANN, BEN, { invitation: group }) },
    { content: `${'a'.repeat(12_001)}#` },
  ];
  for (const changed of wrong) expect(parseInvitationRumor({ ...rumor, ...changed }, BEN)).toBeNull();
});

test('an invitation to a room on a home node names the same room and the same two', () => {
  const [authoritySk] = keys;
  const chatOnNode = (members: readonly string[]) => {
    const existing = { destruct: false, policy: { tier: 'open', members } };
    const terms = { room: roomId(1), origin: 'https://node.example', serviceKey: CAT, existing };
    return shortNodeRoomLink(
      'https://quendle.example/j/',
      createNodeRoomDescriptor({ ...terms, now: T, authoritySk }),
      T,
    );
  };
  const invitation = { sender: ANN, recipient: BEN, roomId: roomId(1), link: chatOnNode([BEN, ANN]), sentAt: T };
  const rumor = buildInvitationRumor(invitation);
  expect(rumor.tags[1]).toEqual(['quendle-invitation', '2', roomId(1)]);
  expect(parseInvitationRumor(rumor, BEN)).toEqual({ id: rumor.id, ...invitation });
  for (const wrong of [{ roomId: roomId(2) }, { link: chatOnNode([ANN, CAT]) }]) {
    expect(() => buildInvitationRumor({ ...invitation, ...wrong })).toThrow('Invalid private conversation invitation');
  }
});

/** Two people with a device each, and relays between them. */
function setUp(random = () => 0.5) {
  const clock = createFakeClock(T * 1000);
  const relays = { areGone: false };
  /** What waits at each one's inbox relays. */
  const inboxes = new Map<string, Rumor[]>([ANN, BEN, CAT].map((pubkey) => [pubkey, []]));
  let rooms = 0;
  /** Who has written in which room, and when. */
  const words = new Map<string, { readonly from: string; readonly at: number }[]>();

  function person(account: string, secretKey: Uint8Array) {
    const saved = new Map<string, SavedRoom>();
    const forgotten = new Set<string>();
    const records = new Map<string, ChatRecord>();
    const listeners = new Set<() => void>();
    const sealed = new Map<string, Rumor>();
    const kept: KeptMap<ChatRecord> = {
      opened: Promise.resolve(),
      all: records,
      async set(name, value) {
        if (value) records.set(name, value);
        else records.delete(name);
        for (const listener of listeners) listener();
      },
      onChange: (listener) => {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    };
    const save = (room: string, link: string, startsAt: number) => {
      forgotten.delete(room);
      saved.set(room, { roomId: room, link, openedAt: startsAt, startsAt, readAt: 0, readIds: [] });
    };
    const publish = vi.fn(async (event: NostrEvent, reader: string) => {
      if (relays.areGone || reader === CAT) throw new Error('No inbox relay accepted the message');
      inboxes.get(reader)?.push(sealed.get(event.id) as Rumor);
    });
    const seal = vi.fn(async (rumor: Rumor) => {
      const [theirs, mine] = ['theirs', 'mine'].map((copy) =>
        signEvent({ kind: 1059, created_at: T, tags: [], content: copy + rumor.id }, secretKey),
      ) as [NostrEvent, NostrEvent];
      for (const copy of [theirs, mine]) sealed.set(copy.id, rumor);
      return { theirs, mine };
    });
    const needs: PrivateChatsNeeds = {
      account,
      clock,
      records: kept,
      seal,
      publish,
      lock: (_name, work) => work(),
      people: { ready: Promise.resolve(), isBlocked: () => false, isKnown: (pubkey) => pubkey === CAT },
      rooms: {
        saved: () => [...saved.values()],
        listed: () => [...saved.values()],
        isForgotten: (room) => forgotten.has(room),
        async create(peer) {
          const room = roomId(++rooms + Math.floor(random() * 2 ** 30) * 2 ** 10);
          const link = chatLink(account, peer);
          save(room, link, nowSeconds(clock));
          return { roomId: room, link };
        },
        discard: (room) => void saved.delete(room),
      },
    };
    const chats = createPrivateChats(createLife(), needs);
    return {
      account,
      chats,
      saved,
      publish,
      seal,
      startsAgain: (people = needs.people) => createPrivateChats(createLife(), { ...needs, people }),
      async open(peer: string) {
        const { roomId: room, link, sentAt } = await chats.start(peer);
        if (!saved.has(room)) save(room, link, sentAt);
        return room;
      },
      forget(room: string) {
        saved.delete(room);
        forgotten.add(room);
      },
      write(room: string) {
        words.set(room, [...(words.get(room) ?? []), { from: account, at: nowSeconds(clock) }]);
        chats.noteUse(room, account, nowSeconds(clock));
      },
      /** Opens the program: what has come meanwhile arrives. */
      async look() {
        for (const rumor of inboxes.get(account)?.splice(0) ?? []) await chats.keep(rumor);
        for (const [room, said] of words) {
          const [first] = said.filter(({ from }) => from !== account);
          if (saved.has(room) && first) chats.noteUse(room, first.from, first.at);
        }
      },
    };
  }
  const [ann, ben] = [person(ANN, keys[0]), person(BEN, keys[1])];
  return { clock, relays, ann, ben };
}

test('an invitation arrives though other people cannot be reached, and leads to one room', async () => {
  const { clock, relays, ann, ben } = setUp();
  await ann.open(CAT);
  relays.areGone = true;
  const room = await ann.open(BEN);
  await clock.pass(1000);
  expect([ann.chats.isLate, ann.chats.sentTo(room)?.state, ann.chats.with(BEN)?.roomId]).toEqual([
    false,
    'sending',
    room,
  ]);
  await clock.pass(10_000);
  expect([ann.chats.isLate, ann.chats.sentTo(room)?.state]).toEqual([true, 'late']);
  relays.areGone = false;
  await clock.pass(60_000);
  expect(ann.chats.sentTo(room)?.state).toBe('sent');
  await ben.look();
  expect(ben.chats.invitations.map(({ sender, roomId }) => [sender, roomId])).toEqual([[ANN, room]]);
  expect(await ben.open(ANN)).toBe(room);
  expect([ben.chats.invitations, ann.chats.invitations]).toEqual([[], []]);
});

test('a person who has declined and then wants to write comes into the chat where the other one is', async () => {
  const { clock, ann, ben } = setUp();
  const room = await ann.open(BEN);
  await clock.pass(1000);
  await ben.look();
  await ben.chats.decline(room);
  expect([ben.chats.invitations, ben.chats.with(ANN)]).toEqual([[], null]);
  expect(await ben.open(ANN)).toBe(room);
});

test('an invitation that names a room of the person does not take that room’s place', async () => {
  const { ben } = setUp();
  const policy = { tier: 'open', members: [ANN, BEN, CAT] };
  const links = [chatLink(BEN, CAT), chatLink(BEN, CAT, { policy }), chatLink(BEN, CAT, { policy: null })];
  for (const [index, link] of links.entries()) {
    const room = roomId(100 + index);
    ben.saved.set(room, { roomId: room, link, openedAt: T, readAt: 0, readIds: [] });
    const claim = { sender: ANN, recipient: BEN, roomId: room, link: chatLink(ANN, BEN), sentAt: 1 };
    await ben.chats.keep(buildInvitationRumor(claim));
  }
  expect(ben.chats.people().map(([peer, chat]) => [peer, chat.roomId])).toEqual([[CAT, roomId(100)]]);
  expect([ben.chats.invitations, ben.chats.with(ANN)]).toEqual([[], null]);
  expect(ben.chats.with(CAT)?.roomId).toBe(roomId(100));
});

test('a room whose invitation cannot be sealed is gone again, and the next try makes another', async () => {
  const { ann } = setUp();
  ann.seal.mockRejectedValueOnce(new Error('Your signer refused.'));
  await expect(ann.open(BEN)).rejects.toThrow('Your signer refused.');
  expect([ann.saved.size, ann.chats.with(BEN)]).toEqual([0, null]);
  await ann.open(BEN);
  expect(ann.saved.size).toBe(1);
});

test('nothing is left of a chat when the program ends while the signer is asked, and the next try makes another', async () => {
  const { clock, ann } = setUp();
  ann.seal.mockReturnValueOnce(new Promise(() => {}));
  void ann.open(BEN);
  await clock.pass(0);
  expect([ann.saved.size, ann.chats.people()]).toEqual([1, []]);
  const chats = ann.startsAgain();
  await clock.pass(0);
  expect([ann.saved.size, chats.people()]).toEqual([0, []]);
  const { roomId: room } = await chats.start(BEN);
  expect(chats.with(BEN)?.roomId).toBe(room);
  await clock.pass(0);
  expect(ann.publish).toHaveBeenCalledTimes(2);
});

test('strangers who send hundreds of invitations stand below that of a friend, and never push it out', async () => {
  const { ben } = setUp();
  for (let index = 0; index < 300; index++) {
    const isFriend = index === 20;
    const sender = isFriend
      ? CAT
      : publicKeyOf(Uint8Array.from({ length: 32 }, (_, at) => (at < 2 ? index >> (8 * at) : 7)));
    const invitation = {
      sender,
      recipient: BEN,
      roomId: roomId(index),
      link: chatLink(sender, BEN),
      sentAt: T + index,
    };
    await ben.chats.keep(buildInvitationRumor(invitation));
  }
  expect(ben.chats.invitations).toHaveLength(256);
  expect(ben.chats.invitations.slice(0, 2).map(({ sentAt }) => sentAt - T)).toEqual([20, 299]);
});

test('an invitation that waits does not reach a person who was blocked since', async () => {
  const { clock, relays, ann } = setUp();
  relays.areGone = true;
  await ann.open(BEN);
  await clock.pass(0);
  ann.publish.mockClear();
  let isRead = false;
  const ready = clock.pass(1000).then(() => {
    isRead = true;
  });
  const chats = ann.startsAgain({ ready, isBlocked: () => isRead, isKnown: () => true });
  chats.wake();
  await ready;
  await clock.pass(0);
  expect(ann.publish.mock.calls.map(([, reader]) => reader)).toEqual([ANN]);
});

test('an invitation to the persona that acted here before is left to that persona', async () => {
  const { ann } = setUp();
  const invitation = { sender: CAT, recipient: BEN, roomId: roomId(1), link: chatLink(CAT, BEN), sentAt: T };
  expect(await ann.chats.keep(buildInvitationRumor(invitation))).toBe('later');
});

/** The same numbers in each run. */
function createChance(seed: number) {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

test('whatever two people do at whatever time, they meet in one room', async () => {
  for (const seed of seeds('1')) {
    const random = createChance(seed);
    const { clock, relays, ann, ben } = setUp(random);
    const history: string[] = [];
    for (let step = 0; step < 12; step++) {
      const [person, peer] = random() < 0.5 ? ([ann, BEN] as const) : ([ben, ANN] as const);
      const name = person === ann ? 'Ann' : 'Ben';
      const at = Math.floor(random() * 6);
      relays.areGone = random() < 0.2;
      const chat = person.chats.with(peer);
      if (at === 0) await person.look();
      if (at === 1 || at === 2) history.push(`${name} opens ${(await person.open(peer)).slice(-4)}`);
      if (at === 3 && chat?.isSaved) person.write(chat.roomId);
      if (at === 4 && chat?.isSaved) person.forget(chat.roomId);
      if (at === 5 && chat && !chat.isSaved) await person.chats.decline(chat.roomId);
      history.push(
        `${name} ${['looks', 'opened', 'opened', 'writes', 'forgets', 'declines'][at]} ${chat?.roomId.slice(-4) ?? ''}`,
      );
      await clock.pass(120_000);
    }
    relays.areGone = false;
    await clock.pass(3_700_000);
    for (let round = 0; round < 2; round++) {
      for (const [person, peer] of [
        [ann, BEN],
        [ben, ANN],
      ] as const) {
        await person.look();
        person.write(await person.open(peer));
        await clock.pass(120_000);
      }
    }
    for (const person of [ann, ben]) await person.look();
    const rooms = [await ann.open(BEN), await ben.open(ANN)];
    expect(rooms[0], `seed ${seed}: ${history.join('; ')}`).toBe(rooms[1]);
  }
});
