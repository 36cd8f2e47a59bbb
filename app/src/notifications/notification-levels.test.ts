/*
 * Checks which level holds for a room when mutes, its own choice, those of its projects and the
 * one for all rooms disagree. The choices are written to a store in memory and read back through
 * the functions under test. Each gets the present time as a number, so no clock is needed.
 */
import { expect, test } from 'vitest';
import { personInMemory } from '../records/records-fixture.ts';
import { nextMuteEnd, setMute, sweepMutes } from './mutes.ts';
import { effectiveLevel, muteState, notificationScope, setNotificationScope } from './notification-levels.ts';

const NOW = 1_767_225_600;
const [ANN, CHOIR, OFFICE] = ['a', 'c', 'd'].map((digit) => digit.repeat(64)) as [string, string, string];
const ofRoom = (id: string) => ({ kind: 'room', id }) as const;
const all = { kind: 'default' } as const;

test('a running mute goes before the room’s own level, and that before the one for all rooms', () => {
  const store = personInMemory();
  const holds = (roomId: string, account: string | null = ANN) => effectiveLevel(store, roomId, account, NOW);
  expect([notificationScope(store, ANN, ofRoom(CHOIR)), notificationScope(store, ANN, all)]).toEqual([
    'inherit',
    'all',
  ]);
  expect(holds(CHOIR)).toBe('all');
  setNotificationScope(store, ANN, all, 'off');
  setNotificationScope(store, ANN, ofRoom(CHOIR), 'mentions');
  // The office has no choice of its own and falls back to "off". Null stands for a visitor, whose
  // choices are stored apart from Ann's.
  expect([holds(CHOIR), holds(OFFICE), holds(CHOIR, null)]).toEqual(['mentions', 'off', 'all']);

  // The end is stored in whole seconds, rounded down: 60.5 becomes 60. At that very second the
  // mute is over.
  setMute(store, CHOIR, ANN, NOW + 60.5);
  expect(muteState(store, CHOIR, ANN, NOW)).toEqual({ until: NOW + 60 });
  expect(holds(CHOIR)).toBe('off');
  expect([muteState(store, CHOIR, ANN, NOW + 60), effectiveLevel(store, CHOIR, ANN, NOW + 60)]).toEqual([
    null,
    'mentions',
  ]);

  setNotificationScope(store, ANN, ofRoom(CHOIR), 'off');
  expect(muteState(store, CHOIR, ANN, NOW)).toBe('always');
  setNotificationScope(store, ANN, ofRoom(CHOIR), 'inherit');
  expect(muteState(store, CHOIR, ANN, NOW)).toBeNull();
  // Neither the mute nor the room's level has left a record: going back to "inherit" stores
  // nothing.
  expect(store.keys()).toEqual([`quendle.notification-scopes.v1.["${ANN}","default",""]`]);

  setNotificationScope(store, null, all, 'mentions');
  expect(store.get('quendle.notification-scopes.v1.["visitor","default",""]')).toBe('mentions');
});

test('what holds for a project holds in its rooms, and silence of one before what others say', () => {
  const store = personInMemory();
  const holds = (...projects: readonly string[]) => effectiveLevel(store, CHOIR, ANN, NOW, projects);
  const choose = (id: string, level: 'off' | 'all' | 'mentions') =>
    setNotificationScope(store, ANN, { kind: 'project', id }, level);
  setNotificationScope(store, ANN, all, 'mentions');
  choose('garden', 'all');
  choose('office', 'off');
  // Where projects disagree, "off" wins over "all". Without a project, the choice for all rooms
  // holds.
  expect([holds(), holds('garden'), holds('garden', 'office')]).toEqual(['mentions', 'all', 'off']);
  setNotificationScope(store, ANN, ofRoom(CHOIR), 'all');
  expect(holds('office')).toBe('all');
});

test('mutes that have ended or say no time are swept away, and the others end in their turn', () => {
  // Stored texts, each with the part that is repeated to form its room's id. The first three are
  // no valid spelling of a time, and the fourth is too large to be an exact number.
  const kept = {
    '0': 'f1',
    '012': 'f2',
    '1e9': 'f3',
    '9999999999999999': 'f4',
    [NOW]: 'f5',
    [NOW + 9]: 'f6',
    [NOW + 5]: 'f7',
  };
  const store = personInMemory(
    Object.entries(kept).map(([text, room]) => [`quendle.mute-until.v1.visitor.${room.repeat(32)}`, text]),
  );
  const muted = () => Object.values(kept).filter((room) => muteState(store, room.repeat(32), null, NOW));
  // `f7` comes before `f6` because objects list whole-number keys like these in rising order. At
  // `NOW + 9` no end lies ahead, hence null.
  expect([muted(), nextMuteEnd(store, NOW), nextMuteEnd(store, NOW + 9)]).toEqual([['f7', 'f6'], NOW + 5, null]);
  sweepMutes(store, NOW);
  // Five of the seven go: the four without a valid time count as 0, and the one that ends at `NOW`
  // is over.
  expect([store.keys().length, muted()]).toEqual([2, ['f7', 'f6']]);
});
