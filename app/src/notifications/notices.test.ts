/*
 * Runs the notices together with the real delivery, settings and room choices, on records in
 * memory and a clock that moves only when a test moves it. `sitDown` joins these parts, and its
 * fake desktop and bell write what they are given into arrays. A test hands over a list of unread
 * messages, which goes through `follow` to the desktop, and then looks at what is on the screen.
 * Tests change the flags in `room` and the stored choices between steps, and the notices ask for
 * them anew each time. What is delayed comes only after `clock.pass`.
 */
import { expect, test } from 'vitest';
import { entriesSince } from '../../../lib/chat/conversation-view.ts';
import type { NoticeContent } from '../../../lib/desktop-bridge.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { ANN, MAX, said } from '../conversation/log/log-fixture.ts';
import { deviceInMemory, personInMemory } from '../records/records-fixture.ts';
import { createDeliver } from './deliver.ts';
import { isNoticeSettingOn, type NoticeSetting, switchNoticeSetting } from './notice-settings.ts';
import { createNotices } from './notices.ts';
import { setNotificationScope } from './notification-levels.ts';
import { createPersonNotifications } from './room-notifications.ts';

const CHOIR = 'c'.repeat(64);
const CHAT = `quendle:${CHOIR}:Chat`;
const KNOCK = `quendle:${CHOIR}:knock`;

/** Max looks elsewhere. */
function sitDown(clock = createFakeClock(), records = personInMemory()) {
  const settings = deviceInMemory();
  const life = createLife();
  const shown: NoticeContent[] = [];
  const chimes: string[] = [];
  const room = { isRead: false, isAttended: false, isOnCall: false };
  const person = { ...life, pubkey: MAX, records };
  const desktop = {
    // Adds without replacing one of the same tag, so that tests can count each notice that was
    // given to the desktop.
    notify: (notice: NoticeContent) => void shown.push(notice),
    // Changes the array in place, because the tests hold on to this very one. The notices to keep
    // are picked before `splice` empties it.
    clearNotice: (tag: string) => void shown.splice(0, shown.length, ...shown.filter((each) => each.tag !== tag)),
    clearRoomNotices() {},
  };
  // Has no pause between two sounds, unlike the real bell, so each request to play counts.
  const chime = { unlock() {}, play: async () => void chimes.push('') };
  const notices = createNotices({
    projectsOf: () => [],
    clock,
    person,
    settings,
    deliver: createDeliver({ system: desktop, store: settings, chime, isOnCall: () => room.isOnCall }),
    isOn: () => isNoticeSettingOn(settings, 'notify'),
    isReading: () => room.isRead,
    isAttended: () => room.isAttended,
  });
  const choose = (setting: NoticeSetting, isOn = true) => switchNoticeSetting(settings, setting, isOn);
  return {
    clock,
    settings,
    records,
    life,
    shown,
    chimes,
    room,
    notices,
    choose,
    ofRooms: createPersonNotifications({ window: new EventTarget() as Window, clock, person, showStatus() {} }),
    /** What is unread in the choir now, of which some may be for Max. */
    unread(messages: ReturnType<typeof said>[], isForReader = false) {
      // Makes a new array at each call, so `follow` takes the room for changed even when the
      // messages are the same. That they are told once is then up to the keys already heard.
      const unread = entriesSince(messages, 0).map((entry) => ({ entry, isForReader: () => isForReader }));
      notices.follow([{ roomId: CHOIR, title: 'Choir', unread, nameOf: (_key, name) => name ?? '' }]);
    },
    now: () => clock.nowMs() / 1000,
  };
}

test('a new message is told once, and taken back when it is read', async () => {
  const { unread, shown, chimes, choose, now, life, room } = sitDown();
  const hello = said(ANN, 'Hello', now());
  unread([hello]);
  // The body hides the words because `showText` is off by default. The system is silent because
  // the program's own bell rings instead.
  expect(shown).toEqual([{ title: 'Choir', body: 'New message', tag: CHAT, roomId: CHOIR, silent: true }]);
  unread([hello]);
  expect([shown.length, chimes.length]).toEqual([1, 1]);
  unread([]);
  expect(shown).toEqual([]);
  // Its key stays among those heard after the notice is taken back, so marking it unread again
  // makes no second notice.
  unread([hello]);
  expect(shown).toEqual([]);

  choose('showText');
  choose('sound', false);
  unread([hello, said(ANN, '| Song | Part |\n|---|---|\n| Elijah | alto |', now())]);
  expect([shown.at(-1)?.body, chimes.length]).toEqual(['Ann: Song · Part\nElijah · alto', 1]);
  // "Ann: " and 394 letters make 399 units of the 400 allowed. The emoji needs two, which would
  // make 401, so the cut comes before it.
  unread([said(ANN, `${'a'.repeat(394)}😀${'b'.repeat(100)}`, now())]);
  // the desktop shows nothing longer than that, and half an emoji is none
  expect(shown.at(-1)?.body).toBe(`Ann: ${'a'.repeat(394)}`);

  choose('sound');
  room.isOnCall = true;
  unread([said(ANN, 'Are you still talking?', now())]);
  // A call keeps the bell quiet, so the count stays at 1, but the notice is still shown.
  expect([shown.at(-1)?.body, chimes.length]).toEqual(['Ann: Are you still talking?', 1]);
  // Closing takes back each tag that is told. The notices here share the tag of the conversation,
  // so one call clears them all.
  await life.close();
  expect(shown).toEqual([]);
});

test('a message is not told again after a restart, but for one whose notice had still to come', async () => {
  const first = sitDown();
  const { clock, records, now } = first;
  const old = said(ANN, 'Anybody here?', now() - 100);
  const [song, tea] = [said(ANN, 'A song?', now()), said(ANN, 'Tea?', now())];
  // Arrives when the clock is 60 seconds on, and is 40 seconds old by then. That is more than the
  // 10 that count as just said, so its notice waits 5 seconds.
  const late = said(ANN, 'I was away', now() + 20);
  first.unread([old, song, tea]);
  await clock.pass(60_000);
  first.unread([old, song, tea, late]);
  expect(first.shown).toHaveLength(1);
  // Closes before the 5 seconds are over. The waiting notice then finds no room any more, and the
  // message is not written down as told.
  await first.life.close();

  // The same clock and records stand for a restart: what was heard is now known only from what was
  // written down.
  const second = sitDown(clock, records);
  // Only the last of the three had a notice, but it also stood for the two before it in the list,
  // so all three were written down.
  second.unread([old, song, tea]);
  await clock.pass(5000);
  expect(second.shown).toEqual([]);
  second.unread([old, song, tea, late]);
  await clock.pass(5000);
  expect(second.shown).toHaveLength(1);
  await second.life.close();

  const third = sitDown(clock, records);
  third.unread([old, song, tea, late, said(ANN, 'Coffee?', now())]);
  expect(third.shown).toHaveLength(1);
});

test('a person gets no notice of what they see, do not want to hear, or is old', async () => {
  const { unread, shown, room, choose, ofRooms, records, now } = sitDown();
  const choir = ofRooms.in(CHOIR);
  const isTold = (isForReader = false, age = 0) => {
    unread([said(ANN, 'Hello', now() - age)], isForReader);
    // Empties the screen as it counts, so that each question is answered by its own message alone.
    return shown.splice(0).length === 1;
  };
  expect(isTold()).toBe(true);
  room.isRead = true;
  expect(isTold()).toBe(false);
  room.isRead = false;
  choose('notify', false);
  expect(isTold()).toBe(false);
  choose('notify');
  setNotificationScope(records, MAX, { kind: 'default' }, 'mentions');
  // With mentions only, the same words are told just when the message is for the reader.
  expect([isTold(), isTold(true)]).toEqual([false, true]);
  choir.choose('all');
  expect(isTold()).toBe(true);
  choir.muteFor(3600);
  // A mute silences even what is meant for the reader.
  expect(isTold(true)).toBe(false);
  choir.muteFor(null);
  expect([isTold(), isTold(false, 301)]).toEqual([true, false]);
});

test('what was said during a break is told unless it was read elsewhere meanwhile', async () => {
  const { unread, shown, clock, ofRooms, now } = sitDown();
  // At 60 seconds it is too old to be told at once, but young enough to be told after the wait.
  const missed = said(ANN, 'Are you there?', now() - 60);
  unread([missed]);
  await clock.pass(4999);
  expect(shown).toEqual([]);
  await clock.pass(1);
  expect(shown).toHaveLength(1);

  const read = said(ANN, 'Never mind', now() - 60);
  unread([missed, read]);
  // `read` has left the list before its 5 seconds are over, so nothing is told of it. `missed` is
  // still unread, which keeps the first notice on the screen.
  unread([missed]);
  await clock.pass(5000);
  expect(shown).toHaveLength(1);
  unread([missed, said(ANN, 'Hello?', now() - 60)]);
  // The level is asked again when the wait ends, so a mute chosen in between still holds the
  // notice back.
  ofRooms.in(CHOIR).muteFor(60);
  await clock.pass(5000);
  expect(shown).toHaveLength(1);
});

test('a member who looks elsewhere gets a notice of a guest at the door, until a member has answered', () => {
  const { notices, shown, room, ofRooms } = sitDown();
  const knock = () => notices.knocked({ roomId: CHOIR, title: 'Choir' }, 'Ben');
  const answered = knock();
  const notice = { title: 'Ben wants to join', body: 'Asking to join Choir.', tag: KNOCK };
  expect(shown).toEqual([{ ...notice, roomId: CHOIR, silent: true }]);
  answered();
  // Neither of the next two knocks may show a notice: first the person sits at the window, then
  // the room is switched off.
  room.isAttended = true;
  knock();
  room.isAttended = false;
  ofRooms.in(CHOIR).choose('off');
  knock();
  expect(shown).toEqual([]);
});

test('a member who looks elsewhere gets one notice that a room will destroy itself, which goes with the room', () => {
  const { notices, shown, ofRooms } = sitDown();
  // Unlike a knock, this depends on whether the person reads the room, not on whether they sit at
  // the window.
  const warn = () => notices.willDestruct({ roomId: CHOIR, title: 'Choir' }, 'Choir self-destructs in 10 minutes.');
  const gone = warn();
  expect(shown).toMatchObject([{ title: 'Choir', body: 'Choir self-destructs in 10 minutes.' }]);
  gone();
  ofRooms.in(CHOIR).choose('off');
  warn();
  expect(shown).toEqual([]);
});

test('listeners hear when a room’s mute has ended, also of one that ended while the computer slept', async () => {
  const { clock, ofRooms } = sitDown();
  const choir = ofRooms.in(CHOIR);
  const told: unknown[] = [];
  ofRooms.onChange(() => told.push(choir.mute));
  choir.muteFor(90);
  // The clock has not moved since the mute began, so this is exactly its end.
  const until = clock.nowMs() / 1000 + 90;
  await clock.pass(89_000);
  expect(told).toEqual([{ until }]);
  await clock.pass(1000);
  expect(told).toEqual([{ until }, null]);
  choir.muteFor(3600);
  // Two hours of sleep go past the end of a mute of one hour.
  await clock.sleep(7_200_000);
  expect(told.at(-1)).toBeNull();
});

test('what is new beside a room’s own conversation is told by itself', () => {
  const { notices, shown, now, unread } = sitDown();
  // Serves only as an identity: lists are kept by the object they came from, and the one for all
  // rooms comes without any.
  const room = {};
  const news = (text: string) => {
    const messages = entriesSince([said(ANN, text, now())], 0);
    const fresh = messages.map((entry) => ({ entry, isForReader: () => false }));
    // A channel of this name gets the tag ending in "#knock", which keeps it apart from the notice
    // of a guest at the door.
    return { roomId: CHOIR, channel: 'knock', title: 'Choir · knock', unread: fresh, nameOf: String };
  };
  notices.follow([news('Green?')], room);
  unread([said(ANN, 'Hello', now())]);
  expect(shown.map(({ tag }) => tag)).toEqual([`quendle:${CHOIR}:#knock`, CHAT]);
  // An empty list removes this source alone. Its conversation is no longer known, so its notice
  // goes, while that of the room's own stays.
  notices.follow([], room);
  expect(shown.map(({ tag }) => tag)).toEqual([CHAT]);
});
