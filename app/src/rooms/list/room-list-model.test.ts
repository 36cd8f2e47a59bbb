import { expect, test } from 'vitest';
import type { SavedRoom } from '../../records/saved-room.ts';
import { type RoomRow, roomRows, roomSections } from './room-list-model.ts';

const secondsAt = (...date: [number, number, number, number]) => new Date(...date).getTime() / 1000;
const room = (name: string, openedAt: number, more: Partial<SavedRoom> = {}): SavedRoom => ({
  roomId: name,
  link: `link of ${name}`,
  openedAt,
  readAt: 0,
  readIds: [],
  name,
  ...more,
});
const DAY = 24 * 60 * 60;
const timeOfDay = (seconds: number) => new Date(seconds * 1000).toTimeString().slice(0, 5);
const NOTHING_NEW = {
  shownLink: null,
  timeOfDay,
  before: [],
  summary: () => null,
  pins: new Set<string>(),
  isMuted: () => false,
};

test('a row says on which day the person was there', () => {
  const now = new Date(2026, 2, 5, 0, 10);
  const cases: [openedAt: number, note: string | null][] = [
    [secondsAt(2026, 2, 5, 0), '00:00'],
    [secondsAt(2026, 2, 4, 23), 'Yesterday'],
    [secondsAt(2026, 2, 3, 23), 'Tue'],
    [secondsAt(2026, 1, 27, 0), 'Fri'],
    // a week ago, the weekday would be today's
    [secondsAt(2026, 1, 26, 23), '26 Feb'],
    [secondsAt(2025, 11, 31, 12), '31 Dec 2025'],
    // a clock that was set back
    [secondsAt(2026, 2, 7, 12), '12:00'],
  ];
  const rows = roomRows(
    cases.map(([openedAt], index) => room(`${index}`, openedAt)),
    { ...NOTHING_NEW, now },
  );
  const notes = new Map(rows.map(({ roomId, note }) => [roomId, note]));
  expect(cases.map((_, index) => notes.get(`${index}`))).toEqual(cases.map(([, note]) => note));
  const endsAt = now.getTime() / 1000;
  // ended by its keeper; by time; and by a clock that ran ahead
  const ends = [{ endedAt: 2 }, { endsAt }, { endsAt: endsAt + 1, endedAt: endsAt + 1 }];
  const ended = roomRows(
    ends.map((end) => room('plan', 1, { ...end, name: undefined })),
    { ...NOTHING_NEW, now },
  );
  expect(ended.map((row) => [row.title, row.ended, row.ending?.endsAt])).toEqual([
    ['Untitled room', true, undefined],
    ['Untitled room', true, undefined],
    ['Untitled room', false, endsAt + 1],
  ]);
  const left = roomRows([room('plan', 1, { left: true }), room('walk', 1, { left: true, endedAt: 2 })], {
    ...NOTHING_NEW,
    now,
  });
  expect([ended[0], ...left].map((row) => row?.note)).toEqual(['Ended', 'Left', 'Ended']);
});

test('no row moves while the person may be about to press it', () => {
  const now = new Date(100 * DAY * 1000);
  const list = (
    rooms: readonly SavedRoom[],
    {
      before = [],
      shown = '',
      unread = '',
      pinned = '',
    }: { before?: readonly RoomRow[]; shown?: string; unread?: string; pinned?: string },
  ) =>
    roomRows(rooms, {
      ...NOTHING_NEW,
      now,
      before,
      shownLink: `link of ${shown}`,
      pins: new Set([pinned]),
      summary: ({ roomId }) => ({
        name: null,
        logo: null,
        here: null,
        latest: null,
        unread: roomId === unread ? 1 : 0,
      }),
    });
  const inSight = (rows: readonly RoomRow[]) =>
    roomSections(rows, { folded: new Map(), query: '' }).flatMap(({ rows }) => rows.map(({ title }) => title));
  const [a, b, c] = [room('a', 99 * DAY), room('b', 98 * DAY), room('c', 97 * DAY)];

  const before = list([a, b, c], { unread: 'b' });
  expect(inSight(before)).toEqual(['b', 'a', 'c']);
  // b is read, c gets a message, and another device adds a room
  const opened = [a, { ...b, openedAt: 100 * DAY }, c, room('new', 100 * DAY)];
  const changed = { shown: 'b', unread: 'c' };
  const held = list(opened, { ...changed, before });
  expect(inSight(held)).toEqual(['b', 'a', 'c', 'new']);
  expect(inSight(list(opened, { ...changed, before: held, pinned: 'c' }))).toEqual(['c', 'b', 'a', 'new']);
  expect(inSight(list(opened, { ...changed, before, shown: 'new' }))).toEqual(['b', 'new', 'a', 'c']);
  expect(inSight(list(opened, changed))).toEqual(['c', 'b', 'new', 'a']);
});

test('a row says what is new in its room; nothing is new in one that has ended', () => {
  const latest = { by: 'Ann', text: 'See you', sentAt: secondsAt(2026, 2, 4, 23) };
  const summary = { name: 'Choir', logo: null, unread: 3, here: 'Ann is here', latest };
  const now = new Date(2026, 2, 5);
  // the person was there after the message
  const rooms = [room('old name', now.getTime() / 1000), room('over', 1, { endedAt: 2 })];
  const rows = roomRows(rooms, { ...NOTHING_NEW, now, summary: () => summary });
  expect(rows).toMatchObject([
    { title: 'Choir', unread: 3, here: 'Ann is here', latest, note: 'Yesterday' },
    { title: 'Choir', unread: 0, here: null, latest: null, note: 'Ended' },
  ]);
});

test('rooms stand in groups: pinned ones first, ended ones last, and a week makes them old', () => {
  const now = new Date(100 * DAY * 1000);
  const rooms = [
    room('news', 50 * DAY),
    room('fresh', 93 * DAY),
    room('stale', 93 * DAY - 1),
    room('over', 99 * DAY, { endedAt: 1 }),
    room('best', DAY, { endedAt: 1 }),
    room('never', 0),
  ];
  const summary = ({ name = '' }: SavedRoom) => ({
    name,
    logo: null,
    here: null,
    latest: null,
    unread: ['news', 'over'].includes(name) ? 1 : 0,
  });
  const rows = roomRows(rooms, { ...NOTHING_NEW, now, summary, pins: new Set(['best']) });
  const look = (query: string, among = rows) =>
    roomSections(among, { folded: new Map(), query }).map(({ heading, rows }) => [
      heading,
      ...rows.map(({ title }) => title),
    ]);
  expect(look('')).toEqual([
    ['Pinned', 'best'],
    ['Unread', 'news'],
    ['Recent', 'fresh'],
    ['Other rooms', 'never'],
    ['Older · 1'],
    ['Ended · 1'],
  ]);
  // a person who looks for a room need not unfold anything
  expect(look(' E ST ')).toEqual([
    ['Pinned', 'best'],
    ['Older', 'stale'],
  ]);
  expect(look('nothing')).toEqual([]);
  // nor a person who comes back after a while
  const old = rows.filter(({ group }) => group === 'older');
  expect(look('', old)).toEqual([['Older', 'stale']]);
});
