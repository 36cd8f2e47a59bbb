import { expect, test } from 'vitest';
import type { SavedRoom } from '../../records/saved-room.ts';
import { roomRows } from './room-list-model.ts';

const secondsAt = (...date: [number, number, number, number]) => new Date(...date).getTime() / 1000;
const room = (name: string, openedAt: number, more: Partial<SavedRoom> = {}): SavedRoom => ({
  ...{ roomId: name, link: `link of ${name}`, openedAt, readAt: 0, readIds: [], name },
  ...more,
});
const timeOfDay = (seconds: number) => new Date(seconds * 1000).toTimeString().slice(0, 5);
const NOTHING_NEW = { shownLink: null, timeOfDay, before: [], summary: () => null };
const newestFirst = (rooms: readonly SavedRoom[]) => rooms.toSorted((a, b) => b.openedAt - a.openedAt);

test('a row says on which day the person was there', () => {
  const now = new Date(2026, 2, 5, 0, 10);
  const cases: [openedAt: number, note: string | null][] = [
    [secondsAt(2026, 2, 5, 0), '00:00'],
    [secondsAt(2026, 2, 4, 23), 'Yesterday'],
    [secondsAt(2026, 2, 3, 23), 'Tue'],
    [secondsAt(2026, 1, 27, 0), 'Fri'],
    // a week ago, the weekday would be today's
    [secondsAt(2026, 1, 26, 23), '26 Feb'],
    [secondsAt(2025, 11, 31, 12), 'Dec 2025'],
    // a clock that was set back
    [secondsAt(2026, 2, 7, 12), '12:00'],
  ];
  const rows = roomRows(
    cases.map(([openedAt], index) => room(`${index}`, openedAt)),
    { ...NOTHING_NEW, now },
  );
  expect(rows.map(({ note }) => note)).toEqual(cases.map(([, note]) => note));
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
  expect(ended[0]?.note).toBe('Ended');
});

test('rows stay where they are while a room is on screen; new ones come on top', () => {
  const now = new Date();
  const list = (rooms: readonly SavedRoom[], shown: string | null, before: ReturnType<typeof roomRows>) =>
    roomRows(newestFirst(rooms), { ...NOTHING_NEW, shownLink: shown && `link of ${shown}`, now, before });
  const names = (rows: ReturnType<typeof roomRows>) => rows.map(({ title, shown }) => (shown ? `(${title})` : title));

  const first = list([room('a', 3), room('b', 2), room('c', 1)], null, []);
  const opened = list([room('a', 3), room('b', 2), room('c', 4)], 'c', first);
  expect(names(opened)).toEqual(['a', 'b', '(c)']);
  const started = list([room('a', 3), room('b', 2), room('c', 4), room('new', 5)], 'new', opened);
  expect(names(started)).toEqual(['(new)', 'a', 'b', 'c']);
  expect(names(list([room('a', 3), room('b', 2), room('c', 4)], null, started))).toEqual(['c', 'a', 'b']);
});

test('a row says what is new in its room; nothing is new in one that has ended', () => {
  const latest = { by: 'Ann', text: 'See you', sentAt: secondsAt(2026, 2, 4, 23) };
  const summary = { name: 'Choir', logo: null, unread: 3, here: 'Ann is here', latest };
  const now = new Date(2026, 2, 5);
  const rooms = [room('old name', 2), room('over', 1, { endedAt: 2 })];
  const rows = roomRows(rooms, { ...NOTHING_NEW, now, summary: () => summary });
  expect(rows).toMatchObject([
    { title: 'Choir', unread: 3, here: 'Ann is here', latest, note: 'Yesterday' },
    { title: 'Choir', unread: 0, here: null, latest: null, note: 'Ended' },
  ]);
});
