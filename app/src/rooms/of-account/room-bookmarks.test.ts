import { describe, expect, test, vi } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { copyEvents } from '../../../../lib/nostr/event-copies.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createLocalSignerFromNsec } from '../../../../obrin-login/src/local-signer.ts';
import type { PeerEncryption } from '../../../../obrin-login/src/signer.ts';
import { expectWarning } from '../../../../testing/expect-warning.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay, type MemoryRelay } from '../../../../testing/memory-relay.ts';
import { accountHeardAt } from '../../records/account-heard.ts';
import { invitationOwner, keepAdmission, keptAdmission, writeInvitationOwner } from '../../records/kept-admissions.ts';
import { keepRoomName } from '../../records/kept-appearance.ts';
import { readRoomOwnerRecord, roomOwnerKey } from '../../records/room-owner.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { markRoomJoined, markRoomRead, rememberRoom, setRoomKept } from '../../records/saved-rooms.ts';
import { createPersonStore } from '../../records/stores.ts';
import { createRoomForgetting } from '../forgetting/forget-room.ts';
import { createAccountRooms } from './account-rooms.ts';
import { bookmarkTags } from './bookmark-record.ts';
import { createRoomBookmarks } from './room-bookmarks.ts';

const KEY = '3'.padStart(64, '0');
const ACCOUNT = createLocalSignerFromNsec(KEY).pubkey;

function setUp() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  /** Whether relays tell that they have given all they hold, and how many events they give at once. */
  const answers = { areWhole: true, most: Number.POSITIVE_INFINITY };
  const seconds = () => Math.floor(clock.nowMs() / 1000);

  function connect(): Transport {
    const line = relay.connect();
    return {
      ...line,
      subscribe(filters, onEvent, onStoredEnd) {
        const asked = filters.map((filter) => ({
          ...filter,
          limit: Math.min(filter.limit ?? answers.most, answers.most),
        }));
        return line.subscribe(asked, onEvent, (since) => onStoredEnd?.(answers.areWhole ? since : undefined));
      },
    };
  }

  /** A start of the program, on a device that keeps `storage`. */
  function start(storage = createMemoryStore(), signer = createLocalSignerFromNsec(KEY), own: Clock = clock) {
    const said: string[] = [];
    const records = createPersonStore(storage, signer.pubkey);
    const forgetRoom = vi.fn(async () => {});
    const { forgetRoomData } = createRoomForgetting({
      storage,
      records,
      clock,
      archives: { forgetRoom },
      collections: { forget: async () => {} },
      relays: { forgetRoom() {}, meetingRelays: () => [] },
      account: () => signer.pubkey,
      close: async () => {},
    });
    const rooms = createAccountRooms({ storage, records, pubkey: signer.pubkey, clock: own, forgetRoomData });
    const bookmarks = createRoomBookmarks({
      records,
      signer,
      clock: own,
      rooms,
      transport: connect(),
      changed() {},
      say: ({ text }) => void (said.at(-1) !== text && said.push(text)),
    });
    bookmarks.start();
    return {
      bookmarks,
      records,
      storage,
      said,
      forgetRoom,
      titles: () => rooms.list().map(({ name }) => name),
      /** The person joins a room by its group link. */
      join(name: string) {
        const secret = generateRoomSecret();
        const { roomId } = deriveRoom(secret);
        const { invitation, inviterSk } = createRoomInvitation(true);
        const link = encodeRoomLink('https://example.org/j/', { invitation, relays: [], iceUrls: [], name });
        keepAdmission(records, invitation, { roomSecret: secret }, seconds());
        rememberRoom(records, { roomId, link, openedAt: seconds() });
        markRoomJoined(records, roomId, seconds(), signer.pubkey);
        const room = loadSavedRoom(records, roomId);
        if (!room) throw new Error('the room was not kept');
        bookmarks.save(room);
        return { roomId, invitation, inviterSk, secret, room };
      },
    };
  }
  return { clock, relay, answers, start };
}

test('a room follows its person to another device, with the way in, and is forgotten on all of them', async () => {
  const { clock, relay, start } = setUp();
  const phone = start();
  await clock.pass(0);
  const { roomId, invitation, secret, room } = phone.join('Choir');
  await clock.pass(0);
  expect(phone.said.at(-1)).toMatch('accepted by a relay');
  expect(relay.events.map(({ content }) => content).join()).not.toContain('Choir');

  const laptop = start();
  await clock.pass(0);
  expect(laptop.titles()).toEqual(['Choir']);
  expect(laptop.said.at(-1)).toBe('Up to date: 1 room on your account.');
  expect(toHex(keptAdmission(laptop.records, invitation, 0)?.roomSecret ?? new Uint8Array())).toBe(toHex(secret));

  // what was read here is nothing that another device may take back
  markRoomRead(laptop.records, roomId, 500);
  await clock.pass(5000);
  rememberRoom(phone.records, { roomId, link: room.link, openedAt: room.openedAt + 5 });
  phone.bookmarks.save(room);
  await clock.pass(0);
  expect(relay.events).toHaveLength(1);
  keepRoomName(phone.records, roomId, { id: 'name', at: 1, sentAt: 1, name: 'Big choir' });
  phone.bookmarks.save(room);
  await clock.pass(0);
  expect(loadSavedRoom(laptop.records, roomId)).toMatchObject({ name: 'Big choir', readAt: 500 });

  setRoomKept(laptop.records, roomId, false);
  keepRoomName(phone.records, roomId, { id: 'newer', at: 2, sentAt: 2, name: 'Choir again' });
  phone.bookmarks.save(room);
  await clock.pass(0);
  expect(loadSavedRoom(laptop.records, roomId)?.name).toBe('Choir again');
  expect(keptAdmission(laptop.records, invitation, 0), 'not kept here').toBeNull();

  // the room changes twice in a second: relays keep only one event of each second for sure
  laptop.bookmarks.remove(roomId);
  await clock.pass(0);
  expect([phone.titles(), laptop.titles()]).toEqual([[], []]);
  for (const device of [phone, laptop]) expect(device.forgetRoom).toHaveBeenCalledWith(roomId);
  expect(keptAdmission(phone.records, invitation, 0)).toBeNull();
  expect(new Set(relay.events.map((event) => tagValue(event, 'd'))).size).toBe(1);
  expect(new Set(relay.events.map(({ created_at }) => created_at)).size).toBe(4);
  const tablet = start();
  await clock.pass(0);
  expect(tablet.titles()).toEqual([]);
});

test('a device has heard from the account only once relays have answered, and the signer has opened what they hold', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { clock, start } = setUp();
  start().join('Choir');
  await clock.pass(0);
  const signer = createLocalSignerFromNsec(KEY);
  const decrypt = vi.fn(() => Promise.reject(new Error('timeout')));
  const asleep = { ...signer, nip44: { ...signer.nip44, decrypt } } as typeof signer;
  const laptop = start(createMemoryStore(), asleep);
  const heardAt = () => accountHeardAt(laptop.records, ACCOUNT);
  await clock.pass(10_000);
  expect([decrypt.mock.calls.length, heardAt()]).toEqual([1, 0]);
  start(laptop.storage);
  expect(heardAt()).toBe(0);
  await clock.pass(0);
  expect(heardAt()).toBe(nowSeconds(clock));
  vi.restoreAllMocks();
});

test('the member who made a room keeps it on all their devices, and other people who use those do not', async () => {
  const { clock, start } = setUp();
  const desk = start();
  await clock.pass(0);
  const { roomId, invitation, inviterSk, secret } = desk.join('Choir');
  await clock.pass(0);
  const laptop = start();
  await clock.pass(0);
  const keyOn = ({ records }: typeof desk, account = ACCOUNT, authority = invitation.inviter) =>
    roomOwnerKey(records, { roomId, authority }, account);
  expect([keyOn(desk), keyOn(laptop)]).toEqual([null, null]);

  // the account knows the room from a version that kept the key for itself
  writeInvitationOwner(desk.records, invitation, { roomSecret: secret, inviterSk }, clock.nowMs() / 1000);
  await clock.pass(7 * 24 * 60 * 60 * 1000);
  desk.bookmarks.close();
  const again = start(desk.storage);
  await clock.pass(0);
  expect([keyOn(again), keyOn(laptop)]).toEqual([inviterSk, inviterSk]);
  expect([keyOn(laptop, 'a'.repeat(64)), keyOn(laptop, ACCOUNT, 'b'.repeat(64))]).toEqual([null, null]);
  expect(invitationOwner(laptop.records, invitation)).toBeNull();

  laptop.bookmarks.remove(roomId);
  await clock.pass(0);
  expect([keyOn(again), keyOn(laptop)]).toEqual([null, null]);
});

test('the last key to a room survives a bookmark with damaged lists, and a false one is not taken', async () => {
  const { clock, relay, start } = setUp();
  const signer = createLocalSignerFromNsec(KEY);
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  const { invitation, inviterSk } = createRoomInvitation(true);
  const link = encodeRoomLink('https://example.org/j/', { invitation, relays: [], iceUrls: [], name: 'Choir' });
  const at = clock.nowMs();
  const tell = async (seconds: number, owner: object) => {
    const value = { roomId, at: at + seconds * 1000, room: { roomId, link, openedAt: 1 }, owner };
    const content = (await signer.nip44?.encrypt(ACCOUNT, JSON.stringify(value))) ?? '';
    const created_at = at / 1000 + seconds;
    const tags = bookmarkTags('quendle.rooms.v1.00000000-0000-0000-0000-000000000000');
    await relay.connect().publish(await signer.signEvent({ kind: 30078, created_at, tags, content }));
  };
  const key = toHex(inviterSk);
  await tell(0, { key, members: [ACCOUNT, 'Ann'] });
  await tell(1, { key: 'e'.repeat(64), members: [], removed: [] });
  const laptop = start();
  await clock.pass(0);
  const kept = readRoomOwnerRecord(laptop.records, roomId, ACCOUNT);
  expect(kept).toEqual({ key, members: [ACCOUNT], removed: [] });
  // the other devices hear of it
  const last = relay.events.at(-1)?.content ?? '';
  expect(JSON.parse((await signer.nip44?.decrypt(ACCOUNT, last)) ?? '')).toMatchObject({ at: at + 2000, owner: kept });
});

test('what could not be sent goes out at the next start, as the event that was signed', async () => {
  expectWarning('The room bookmarks could not be sent');
  const { clock, relay, start } = setUp();
  const first = start();
  await clock.pass(0);
  const refused: string[] = [];
  relay.refuse = ({ id }) => {
    refused.push(id);
    return { error: new Error('no relay reached') };
  };
  first.join('Choir');
  await clock.pass(0);
  expect(first.said.at(-1)).toMatch('Saved in this browser, but sync was not confirmed.');
  first.bookmarks.close();

  relay.refuse = () => null;
  const second = start(first.storage);
  await clock.pass(0);
  expect(relay.events.map(({ id }) => id)).toEqual([...new Set(refused)]);
  expect(second.said.at(-1)).toMatch('accepted by a relay');
});

test('what was changed while the date lay ahead reaches the account once it is right, and all that was changed since', async () => {
  expectWarning('The room bookmarks could not be sent');
  const { clock, relay, start } = setUp();
  const [phone, laptop] = [start(), start()];
  await clock.pass(0);
  const office = phone.join('Office');
  await clock.pass(5000);
  const latest = clock.nowMs() / 1000 + 900;
  relay.refuse = ({ created_at }) => (created_at > latest ? { error: new Error('too late') } : null);

  clock.setBack(-365 * 24 * 3_600_000);
  phone.join('Choir');
  phone.bookmarks.remove(office.roomId);
  await clock.pass(5000);
  clock.setBack(365 * 24 * 3_600_000);
  phone.join('Garden');
  await clock.pass(5000);
  expect([laptop.titles().toSorted(), phone.titles().toSorted()]).toEqual([
    ['Choir', 'Garden'],
    ['Choir', 'Garden'],
  ]);
});

test.each(['the clock is behind', 'the disk is full', 'no relay is there'])(
  'when %s while a room is joined or forgotten elsewhere, this device has it within minutes all the same',
  async (problem) => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const { clock, relay, start } = setUp();
    let isWell = true;
    const storage = createMemoryStore();
    const disk: KeyValueStore = {
      ...storage,
      set(key, text) {
        if (!isWell && problem === 'the disk is full') throw new DOMException('', 'QuotaExceededError');
        storage.set(key, text);
      },
    };
    const isBehind = () => !isWell && problem === 'the clock is behind';
    const ownClock = { ...clock, nowMs: () => clock.nowMs() - (isBehind() ? 600_000 : 0) };
    relay.refuse = () => (!isWell && problem === 'no relay is there' ? { error: new Error('no relay reached') } : null);
    const [laptop, desk] = [start(), start(disk, undefined, ownClock)];
    await clock.pass(5000);
    const office = laptop.join('Office');
    await clock.pass(5000);

    isWell = false;
    laptop.join('Choir');
    laptop.bookmarks.remove(office.roomId);
    await clock.pass(90_000);
    expect(desk.titles()).toEqual(['Office']);
    isWell = true;
    await clock.pass(120_000);
    expect(desk.titles()).toEqual(['Choir']);
    expect(relay.events).toHaveLength(3);
    vi.restoreAllMocks();
  },
);

test('a room that is joined or forgotten while the disk is full reaches the account once there is space', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { clock, start } = setUp();
  const storage = createMemoryStore();
  let isFull = false;
  const laptop = start({
    ...storage,
    set(key, text) {
      if (isFull && key.includes('bookmarks')) throw new DOMException('', 'QuotaExceededError');
      storage.set(key, text);
    },
  });
  const desk = start();
  await clock.pass(0);
  const office = laptop.join('Office');
  await clock.pass(5000);
  isFull = true;
  laptop.join('Choir');
  laptop.bookmarks.remove(office.roomId);
  await clock.pass(90_000);
  isFull = false;
  await clock.pass(120_000);
  expect([laptop.titles(), desk.titles()]).toEqual([['Choir'], ['Choir']]);
  vi.restoreAllMocks();
});

test.each([
  ['at the next start', true],
  ['when the person asks for it, where relays may only be out of reach', false],
])('relays that lost all bookmarks get them back %s', async (_when, areWhole) => {
  const { clock, relay, answers, start } = setUp();
  const device = start();
  await clock.pass(0);
  device.join('Choir');
  await clock.pass(0);
  device.bookmarks.close();
  const lost = relay.events[0];
  relay.forget();

  answers.areWhole = areWhole;
  const again = start(device.storage);
  await clock.pass(0);
  expect(relay.events).toEqual(areWhole ? [lost] : []);
  if (!areWhole) again.bookmarks.retry();
  await clock.pass(0);
  expect(relay.events).toEqual([lost]);
  expect(again.said.at(-1)).toBe('Put back 1 room change your relays had lost. Up to date: 1 room on your account.');
});

test('an account with more rooms than relays give at once has them all on a new computer, and lost ones are put back', async () => {
  const { clock, relay, answers, start } = setUp();
  const laptop = start();
  await clock.pass(0);
  for (let index = 0; index < 150; index++) {
    laptop.join(`${index}`);
    if (index % 10 === 0) await clock.pass(5000);
  }
  await clock.pass(5000);
  answers.most = 100;
  const computer = start();
  await clock.pass(5000);
  expect(computer.titles()).toHaveLength(150);
  expect(accountHeardAt(computer.records, ACCOUNT)).toBeGreaterThan(0);

  const lost = [relay.events[3], relay.events[120]];
  for (const event of lost) relay.lose(event?.id ?? '');
  computer.bookmarks.close();
  const again = start(computer.storage);
  await clock.pass(5000);
  expect(again.said.at(-1)).toMatch('Put back 2 room changes');
  expect(relay.events).toEqual(expect.arrayContaining(lost));
});

describe('relays that delete and refuse what is older than 30 days', () => {
  const DAY_MS = 24 * 60 * 60 * 1000;

  function setUpByDate() {
    const world = setUp();
    const { clock, relay } = world;
    const isOld = ({ created_at }: NostrEvent) => clock.nowMs() - created_at * 1000 > 30 * DAY_MS;
    relay.refuse = (event) => (isOld(event) ? { error: new Error('created_at too early') } : null);
    return {
      ...world,
      async days(count: number) {
        for (let day = 0; day < count; day++) {
          await clock.pass(DAY_MS);
          for (const event of relay.events.filter(isOld)) relay.lose(event.id);
        }
      },
    };
  }

  test('have the rooms of an account for each new computer, and the signer is asked for nothing', async () => {
    const { days, relay, start } = setUpByDate();
    const signer = createLocalSignerFromNsec(KEY);
    const asked = [vi.spyOn(signer, 'signEvent'), vi.spyOn(signer.nip44 as PeerEncryption, 'encrypt')];
    let laptop = start(createMemoryStore(), signer);
    await days(1);
    const office = laptop.join('Office');
    laptop.join('Choir');
    await days(8);
    const tablet = start();
    await days(1);
    tablet.bookmarks.close();
    const latestCopy = () => relay.events.findLast(({ pubkey }) => pubkey !== ACCOUNT)?.content;
    const [entry] = relay.events;
    expect(latestCopy()).toContain(entry?.id);
    laptop.bookmarks.remove(office.roomId);
    await days(1);
    expect(latestCopy()).not.toContain(entry?.id);
    for (const question of asked) question.mockClear();

    for (const daysOn of [29, 1, 40, 100]) {
      await days(daysOn);
      const computer = start();
      await days(1);
      expect(computer.titles()).toEqual(['Choir']);
      computer.bookmarks.close();
      laptop.bookmarks.close();
      laptop = start(laptop.storage, signer);
    }
    for (const question of asked) expect(question).not.toHaveBeenCalled();

    // it was away for months, and still has the room that was forgotten
    expect(tablet.titles().toSorted()).toEqual(['Choir', 'Office']);
    const returned = start(tablet.storage);
    await days(1);
    expect([returned.titles(), laptop.titles()]).toEqual([['Choir'], ['Choir']]);

    // the relay loses all, and then the last computer that has the room is lost
    for (const { bookmarks } of [returned, laptop]) bookmarks.close();
    relay.forget();
    const dying = start(laptop.storage);
    await days(1);
    dying.bookmarks.close();
    await days(20);
    const last = start();
    await days(1);
    expect(last.titles()).toEqual(['Choir']);
  });

  test('take what was changed before and after a computer was off for months', async () => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const { days, relay, start } = setUpByDate();
    const desk = start();
    const laptop = start();
    await days(1);
    const office = laptop.join('Office');
    await days(1);
    const { refuse } = relay;
    relay.refuse = () => ({ error: new Error('no relay reached') });
    laptop.join('Choir');
    laptop.bookmarks.remove(office.roomId);
    await days(1);
    laptop.bookmarks.close();
    await days(100);
    relay.refuse = refuse;
    const again = start(laptop.storage);
    again.join('Garden');
    await days(1);
    expect(again.said.at(-1)).toMatch('accepted by a relay');
    expect(desk.titles().toSorted()).toEqual(['Choir', 'Garden']);
    vi.restoreAllMocks();
  });
});

describe('copies of an account’s bookmarks', () => {
  const DAY_MS = 24 * 60 * 60 * 1000;
  const terms = { account: ACCOUNT, subject: 'rooms' } as const;
  const copiers = ({ events }: MemoryRelay) => new Set(events.map(({ pubkey }) => pubkey)).size - 1;

  test('are no reason to believe that relays have a change: a stranger may have written them', async () => {
    expectWarning('could not be sent');
    const { clock, relay, start } = setUp();
    const laptop = start();
    await clock.pass(0);
    relay.refuse = (event) => {
      if (event.pubkey !== ACCOUNT) return null;
      const copies = copyEvents([{ ...event, content: 'forged' }], terms, newSecretKey(), nowSeconds(clock));
      for (const copy of copies) void relay.connect().publish(copy);
      return { error: new Error('blocked') };
    };
    laptop.join('Choir');
    await clock.pass(100_000);
    expect(laptop.said.at(-1)).toMatch('sync was not confirmed');
  });

  test('make a signer open only the newest bookmark of a room, however many old ones a stranger has kept', async () => {
    const { clock, relay, start } = setUp();
    const phone = start();
    await clock.pass(0);
    const { roomId, room } = phone.join('Choir');
    for (let at = 1; at < 10; at++) {
      await clock.pass(5000);
      keepRoomName(phone.records, roomId, { id: `${at}`, at, sentAt: at, name: `Choir ${at}` });
      phone.bookmarks.save(room);
    }
    await clock.pass(5000);
    const all = [...relay.events];
    relay.forget();
    const copies = all.flatMap((event) => copyEvents([event], terms, newSecretKey(), nowSeconds(clock)));
    for (const copy of copies) await relay.connect().publish(copy);
    const signer = createLocalSignerFromNsec(KEY);
    const decrypt = vi.spyOn(signer.nip44 as PeerEncryption, 'decrypt');
    const laptop = start(createMemoryStore(), signer);
    await clock.pass(5000);
    expect([laptop.titles(), decrypt.mock.calls.length]).toEqual([['Choir 9'], 1]);
  });

  test.each([
    ['a relay refuses some', false],
    ['a full disk keeps no key for them', true],
  ])('do not pile up with each start when %s', async (_when, isFull) => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const { clock, relay, start } = setUp();
    const storage = createMemoryStore();
    const laptop = start(storage);
    await clock.pass(0);
    for (let index = 0; index < 30; index++) laptop.join(`${index}`);
    await clock.pass(0);
    laptop.bookmarks.close();
    await clock.pass(2 * DAY_MS);
    // earlier versions kept no key
    for (const name of storage.keys().filter((each) => each.endsWith('.copies'))) storage.remove(name);
    relay.refuse = (event) => (tagValue(event, 'd')?.endsWith('rooms.1') ? { error: new Error('too large') } : null);
    const set = (key: string, text: string) => {
      if (isFull) throw new DOMException('', 'QuotaExceededError');
      storage.set(key, text);
    };
    for (let day = 0; day < 5; day++) {
      const again = start({ ...storage, set });
      await clock.pass(DAY_MS);
      again.bookmarks.close();
    }
    expect(copiers(relay)).toBe(isFull ? 0 : 1);
    vi.restoreAllMocks();
  });
});

test('a signer that refuses is asked three times and not once per room', async () => {
  expectWarning('What the account has kept could not be opened');
  const { clock, start } = setUp();
  const phone = start();
  await clock.pass(0);
  for (const name of ['a', 'b', 'c', 'd', 'e', 'f', 'g']) phone.join(name);
  await clock.pass(0);

  const signer = createLocalSignerFromNsec(KEY);
  let asked = 0;
  const refuse = async () => {
    asked += 1;
    throw new Error('denied');
  };
  const refusing = { ...signer, nip44: { encrypt: refuse, decrypt: refuse } };
  const laptop = start(createMemoryStore(), refusing);
  await clock.pass(0);
  expect(asked).toBe(3);
  expect(laptop.said).toContainEqual(expect.stringMatching('Your signer refused to decrypt'));
  laptop.bookmarks.retry();
  await clock.pass(0);
  expect(asked).toBe(6);
});
