import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import type { Account } from '../../account/account-context.ts';
import { nobodyBlocked, openWindow } from '../../joining/ways-in-fixture.ts';
import { forgetPasses } from '../../records/device-records.ts';
import { participantKey } from '../../records/participant-key.ts';
import { leaveName, savePersonName, takeGuestName } from '../../records/person-name.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { markRoomRead } from '../../records/saved-rooms.ts';
import { type FollowAccountNeeds, followAccount } from '../of-account/follow-account.ts';
import { followLiveRooms } from './live-rooms.ts';

function accountOf(byte: number): Account {
  const signer = localIdentity(new Uint8Array(32).fill(byte));
  return { pubkey: signer.pubkey, method: 'nsec', signer } as unknown as Account;
}

/** Gus has no account. */
const PEOPLE = { Ann: accountOf(5), Eve: accountOf(6), Gus: null };
type Name = keyof typeof PEOPLE;

/** A computer that several people use one after the other, and Ben, who is in their room from his own. */
async function start({ isPrivate = false } = {}) {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const [computer, ben] = [openWindow({ clock, relay }), openWindow({ clock, relay })];
  const { records, person, page, stage } = computer;
  const { account } = person;
  savePersonName(ben.records, null, 'Ben');
  const members = [publicKeyOf(participantKey(ben.records, null, 0)), PEOPLE.Ann.pubkey].sort();
  const chat = { policy: { tier: 'open', members }, relays: page.defaultRelays } as const;
  const room = { name: 'Choir', asks: false, lifetime: null, ...(isPrivate && { chat }) };
  await ben.ways.start(room, new AbortController().signal);
  await clock.pass(3000);
  const { roomId } = ben.room().session;
  const link = loadSavedRoom(ben.records, roomId)?.link ?? '';

  async function says({ room }: typeof ben, text: string): Promise<void> {
    await room().session.chat.send(text);
    await clock.pass(1000);
  }

  return {
    /** The person before signs out, and this one signs in. */
    async sitsDown(name: Name): Promise<void> {
      stage.show(null);
      await clock.pass(3000);
      const { remembered } = account;
      if (remembered) {
        forgetPasses(records, remembered.pubkey);
        await account.signOut();
        leaveName(records, remembered.pubkey);
      }
      const next = PEOPLE[name];
      if (!next) return;
      takeGuestName(records, next.pubkey);
      await account.replace(next);
    },
    /** The person goes into the room, and reads all that was said there. */
    async enters(name: Name): Promise<void> {
      savePersonName(records, PEOPLE[name]?.pubkey ?? null, name);
      computer.ways.open(link);
      await clock.pass(3000);
      if (stage.shown?.phase.at === 'door') await computer.ways.join(stage.shown, { byNameAlone: false });
      await clock.pass(3000);
      markRoomRead(records, roomId, nowSeconds(clock));
      await clock.pass(1000);
    },
    says: (text: string) => says(computer, text),
    benSays: (text: string) => says(ben, text),
    /** What the list tells the person who sits there: who has the last word, and how many messages are new. */
    async list() {
      const needs = { ...page, network: { listen: () => () => {} }, changed() {} };
      const rooms = followAccount(person, needs as unknown as FollowAccountNeeds).list();
      const live = followLiveRooms(person, page, {
        blocked: nobodyBlocked,
        changed() {},
        resaved() {},
        followReading: () => () => {},
        knocked: () => () => {},
      });
      live.watch(rooms);
      await clock.pass(3000);
      const summary = rooms[0] && live.summaryOf(rooms[0]);
      live.clear();
      return { by: summary?.latest?.by ?? '', unread: summary?.unread };
    },
  };
}

test.each<[Name, readonly Name[], Partial<Record<Name, string>>]>([
  ['Ann', ['Eve'], { Eve: 'Ann', Gus: 'Ann', Ann: 'You' }],
  ['Gus', ['Ann', 'Eve'], { Eve: 'Gus', Ann: 'Gus', Gus: 'You' }],
  ['Gus', ['Gus', 'Ann'], { Ann: 'Gus', Gus: 'You' }],
])('the last word of %s is "You" only to them at a computer where %j were before', async (writer, before, expected) => {
  const { sitsDown, enters, says, list } = await start();
  for (const name of before) {
    await sitsDown(name);
    await enters(name);
  }
  await sitsDown(writer);
  await enters(writer);
  await says('Hello');
  const seen: typeof expected = {};
  for (const name of Object.keys(expected) as Name[]) {
    await sitsDown(name);
    seen[name] = (await list()).by;
  }
  expect(seen).toEqual(expected);
});

test('the list shows the words of a private chat to the one who is in it, and to no other person at the computer', async () => {
  const { sitsDown, enters, benSays, list } = await start({ isPrivate: true });
  await sitsDown('Ann');
  await enters('Ann');
  await benSays('Only for you');
  const seen = [];
  for (const name of ['Eve', 'Gus', 'Ann'] as const) {
    await sitsDown(name);
    seen.push((await list()).by);
  }
  expect(seen).toEqual(['', '', 'Ben']);
});

test.each<[readonly Name[]]>([[['Ann', 'Eve', 'Gus']], [['Gus', 'Ann', 'Eve']]])(
  'each of %j at a shared computer finds new what they themselves have not read',
  async (people) => {
    const { sitsDown, enters, benSays, list } = await start();
    const unread: unknown[] = [];
    for (const name of [...people, ...people]) {
      await sitsDown(name);
      unread.push((await list()).unread);
      await enters(name);
      await benSays(`Good night, ${name}`);
    }
    expect(unread.slice(3)).toEqual([3, 3, 3]);
  },
);
