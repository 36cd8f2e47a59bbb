/*
 * Drives `DesktopNotices` against an imitated notification system and a clock that stands still
 * until a test moves it. Each test makes its own screen, whose entries are numbered in the order
 * of creation, so expectations name notices by number. The last test puts the unread badge on top
 * of the same notices.
 */
import { expect, test } from 'vitest';
import { DesktopNotices } from './desktop-notices.ts';
import type { Notice } from './shell/shell.ts';
import { createUnreadBadge } from './unread-badge.ts';

const ROOM = 'a'.repeat(64);
const OTHER = 'b'.repeat(64);
/**
 * The tag carries the room, as `clearRoom` and `clearTag` match by that prefix.
 */
const notice = (tag: string, roomId = ROOM) => {
  return { title: 'Garden', body: '<b>x</b> & y', tag: `quendle:${roomId}:${tag}`, roomId, silent: true };
};

/** A system's notices. The test sets off their events, and `open` lists the bodies of those on the screen. */
function createScreen() {
  const clock = { now: 1_000 };
  const system = { supported: true, fails: false };
  const opened: string[] = [];
  const shown: { readonly tag: number; live: boolean; happens(event: string): void }[] = [];
  const notices = new DesktopNotices({
    supported: () => system.supported,
    create() {
      if (system.fails) throw new Error('No notification service');
      const listeners = new Map<string, () => void>();
      const entry = { tag: shown.length, live: true, happens: (event: string) => listeners.get(event)?.() };
      shown.push(entry);
      const made: Notice = {
        // Closing only marks the entry and sends no `close` event, so the class has to forget the
        // notice by itself, and a test can deliver the event late.
        close: () => {
          entry.live = false;
        },
        on(event, listener) {
          listeners.set(event, listener);
          return () => listeners.delete(event);
        },
      };
      return made;
    },
    open: (roomId) => opened.push(roomId),
    now: () => clock.now,
  });
  /** The numbers, in the order of their making, of the notices on the screen. */
  const live = () => shown.flatMap((each, at) => (each.live ? [at] : []));
  return { notices, clock, system, opened, shown, live };
}

test('a conversation has one notice, and a new one after five seconds at the earliest', () => {
  const { notices, clock, live, shown } = createScreen();
  const start = clock.now;
  const shownAt = (after: number) => {
    clock.now = start + after;
    return notices.show(notice('chat'));
  };
  // The elements run in order, so the clock stands at 0, 4,999 and then 5,000 ms after the start.
  // The call has a tag of its own and need not wait. The refused try leaves no time behind:
  // otherwise the last one would come only 1 ms after it and be refused too.
  expect([shownAt(0), shownAt(4_999), notices.show(notice('call:1')), shownAt(5_000)]).toEqual([
    true,
    false,
    true,
    true,
  ]);
  expect(live()).toEqual([1, 2]);
  shown[0]?.happens('close'); // the event comes late, from the notice that was replaced
  // This finds notice 2 only if the late event of notice 0 left the tag's newer entry in place.
  notices.clearTag(notice('chat').tag);
  expect(live()).toEqual([1]);
});

test('at most 20 notices are open: a new one closes the oldest, a replaced one none', () => {
  const { notices, clock, live } = createScreen();
  for (let at = 0; at < 20; at++) notices.show(notice(`${at}`));
  clock.now += 5_000;
  // Tag 7 is replaced by notice number 20 and the count stays at 20, so notice 0 survives. The new
  // tag `20` then needs room, and notice 0 goes.
  notices.show(notice('7'));
  expect([live().length, live()[0]]).toEqual([20, 0]);
  notices.show(notice('20'));
  expect([live().length, live()[0]]).toEqual([20, 1]);
});

test('at most 100 conversations are remembered, so the oldest may show again at once', () => {
  const { notices } = createScreen();
  for (let at = 0; at < 100; at++) notices.show(notice(`${at}`));
  // A refused notice pushes no tag out of the memory. Tag `100` then pushes out `0`, and showing
  // `0` again pushes out `1`, so `50` is still remembered and refused.
  expect(notices.show(notice('0'))).toBe(false);
  notices.show(notice('100'));
  expect([notices.show(notice('0')), notices.show(notice('50'))]).toEqual([true, false]);
});

test('a click opens the room and takes the notice away', () => {
  const { notices, clock, live, opened, shown } = createScreen();
  notices.show(notice('chat', OTHER));
  shown[0]?.happens('click');
  expect([opened, live()]).toEqual([[OTHER], []]);
  // The click removes the notice but keeps its time, so the tag still waits out its five seconds.
  expect(notices.show(notice('chat', OTHER))).toBe(false);
  clock.now += 5_000;
  expect(notices.show(notice('chat', OTHER))).toBe(true);
});

test('a malformed, unsupported or failed notice is not shown', () => {
  const { notices, system, shown } = createScreen();
  const good = notice('chat');
  const { silent: _, ...unsaid } = good;
  const malformed = [
    null,
    [],
    unsaid,
    { ...good, silent: 0 },
    { ...good, body: '' },
    { ...good, title: 'x'.repeat(161) },
    { ...good, roomId: 'A'.repeat(64) },
  ];
  // Each entry breaks one rule, such as a title of 161 characters where 160 is the limit.
  for (const content of malformed) expect(notices.show(content)).toBe(false);
  system.supported = false;
  expect(notices.show(good)).toBe(false);
  expect(shown).toEqual([]);
  system.supported = true;
  system.fails = true;
  expect(notices.show(good)).toBe(false);
  system.fails = false;
  // Another tag is used here because the failed try has already noted the time of its own.
  expect(notices.show(notice('other'))).toBe(true);
});

test('a room or a tag takes its own notices back, and may show new ones at once', () => {
  const { notices, live } = createScreen();
  // Numbers 0 and 1 are the `chat` notices of `ROOM` and `OTHER`, 2 and 3 their `destruct`
  // notices.
  for (const tag of ['chat', 'destruct']) for (const room of [ROOM, OTHER]) notices.show(notice(tag, room));
  // A shortened room key and a tag without a room take nothing back.
  notices.clearRoom(ROOM.slice(1));
  notices.clearTag('quendle:chat');
  expect(live()).toEqual([0, 1, 2, 3]);
  notices.clearRoom(ROOM);
  notices.clearTag(notice('chat', OTHER).tag);
  expect(live()).toEqual([3]);
  expect(notices.show(notice('chat')) && notices.show(notice('chat', OTHER))).toBe(true);
  // This tag was not cleared and the clock has not moved, so it is still held back.
  expect(notices.show(notice('destruct', OTHER))).toBe(false);
});

test('the badge keeps the last count, and nothing unread closes every notice', () => {
  const { notices, live } = createScreen();
  const badges: number[] = [];
  const unread = createUnreadBadge({ badge: (count) => badges.push(count), notices });
  notices.show(notice('chat'));
  // Only 3 is accepted. The rest are dropped without touching the count, so `refresh` sends 3 a
  // second time.
  for (const count of [3, -1, 1.5, 1_000_001, '4', null]) unread.set(count);
  unread.refresh();
  expect([badges, live()]).toEqual([[3, 3], [0]]);
  unread.set(0);
  expect([badges.at(-1), live()]).toEqual([0, []]);
});
