import { expect, test } from 'vitest';
import type { OpenRoom } from '../../open/open-room.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import { isOpen, type ListState, newsOf, roomsToWatch, withoutSeen } from './list-state.ts';
import type { SummaryWithNews } from './room-summary.ts';

const NOW = 1000;

const room = (roomId: string, more: Partial<SavedRoom> = {}): SavedRoom => {
  return { roomId, link: `link of ${roomId}`, openedAt: 1, readAt: 0, readIds: [], name: roomId, ...more };
};

const rooms = [
  room('choir'),
  room('on screen'),
  room('docked'),
  room('left', { left: true }),
  room('being left'),
  room('invited to', { invited: true }),
  room('ended by its keeper', { endedAt: 5 }),
  room('over', { endsAt: NOW }),
  room('meeting', { endsAt: NOW + 60 }),
  room('trip', { endsAt: NOW + 90 }),
];

const state: ListState = {
  rooms,
  pins: new Set(),
  entered: [{ session: { roomId: 'docked' } } as OpenRoom],
  shownLink: 'link of on screen',
  seenRoom: 'on screen',
};

test('a room is watched while its member is not in it, also one that they have left, until it is over', () => {
  const watched = roomsToWatch(state, NOW, (roomId) => roomId === 'being left');
  expect(watched.map(({ roomId }) => roomId)).toEqual(['choir', 'left', 'meeting', 'trip']);
  const open = rooms.filter(({ roomId }) => isOpen(state, roomId));
  expect(open.map(({ roomId }) => roomId)).toEqual(['on screen', 'docked']);
});

test('messages count as news unless the person sees them come in, or has nothing more to do with the room', () => {
  const unread = [{}] as unknown as SummaryWithNews['news']['unread'];
  const summary: SummaryWithNews = {
    name: 'Garden',
    logo: null,
    unread: 1,
    here: null,
    latest: null,
    news: { unread, nameOf: () => 'Ann' },
  };
  const news = rooms.flatMap((each) => newsOf(each, withoutSeen(state, each.roomId, summary), NOW) ?? []);
  expect(news.map(({ roomId, unread }) => [roomId, unread.length])).toEqual([
    ['choir', 1],
    ['on screen', 0],
    ['docked', 1],
    ['being left', 1],
    ['invited to', 1],
    ['meeting', 1],
    ['trip', 1],
  ]);
  expect(newsOf(room('choir'), { ...summary, name: null }, NOW)?.title).toBe('choir');
  expect(newsOf(room('choir'), null, NOW)).toBeNull();
});
