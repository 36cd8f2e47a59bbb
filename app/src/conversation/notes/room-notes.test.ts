/*
 * Checks how presence and lock changes become lines in the conversation. Two tests drive the
 * arrival tracker alone, with hand-given times in milliseconds. The others run `createRoomNotes`
 * on a fake clock, with a session and transport made by `openRoom`, which keeps the listeners that
 * the notes register so a test can fire them.
 */
import { expect, test } from 'vitest';
import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { LockNews } from '../../../../lib/session/lock-news.ts';
import type { Participant } from '../../../../lib/session/people-view.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createArrivalTracker } from './arrival-tracker.ts';
import { createRoomNotes } from './room-notes.ts';

const ann = { participant: 'ann' };
const ben = { participant: 'ben' };

test('a member who is back within half a minute has neither left nor come', () => {
  const tracker = createArrivalTracker(false);
  // The third argument says whether changes may be told. Ann is taken as there all along, since
  // this tracker was not made for a new room.
  expect(tracker.update([ann], 0, true)).toEqual([]);
  expect(tracker.update([ann, ben], 1000, true)).toEqual([{ person: ben, arrived: true }]);
  expect(tracker.nextCheck).toBeNull();

  tracker.update([], 2000, true);
  // Both went missing at 2000, so the wait of 30,000 ms ends at 32,000.
  expect(tracker.nextCheck).toBe(32_000);
  // Ann is back 1 ms before the end, which cancels her leaving. Ben's wait runs on, and the end
  // itself already counts as over.
  expect(tracker.update([ann], 31_999, true)).toEqual([]);
  expect(tracker.update([ann], 32_000, true)).toEqual([{ person: ben, arrived: false }]);
  expect(tracker.nextCheck).toBeNull();
  expect(tracker.update([ann, ben], 33_000, true)).toEqual([{ person: ben, arrived: true }]);
});

test('in a new room the first look tells who came, and what is only noted is never told', () => {
  const tracker = createArrivalTracker(true);
  expect(tracker.update([ann], 0, true)).toEqual([{ person: ann, arrived: true }]);
  // Ann goes and Ben comes while nothing may be told. Neither is made up for at 60,000, long after
  // the wait.
  expect(tracker.update([ben], 1000, false)).toEqual([]);
  expect(tracker.update([ben], 60_000, true)).toEqual([]);
});

/** A room with the people of these names beside the reader. */
function openRoom(startedHere: boolean) {
  const clock = createFakeClock();
  let names: readonly string[] = [];
  let hearPeople = (_: readonly Participant[]) => {};
  let hearConnection = () => {};
  const transport = {
    connected: true,
    onConnection(listener: () => void) {
      hearConnection = listener;
      return () => {};
    },
  };
  const person = (name: string) => ({ participant: name.padEnd(64, '0'), name, agent: name === 'Bot' }) as Participant;
  const lock = createListeners<[LockNews]>();
  // Cal has written but is not among the participants, so a removed member's name has to come from
  // the messages.
  const chat = { messages: () => [{ participant: person('Cal').participant, name: 'Cal' }] };
  const session = {
    onLockNews: lock.add,
    chat: chat as unknown as ConversationLog,
    participant: person('Me').participant,
    participants: () => ['Me', ...names].map(person),
    onChange(listener: typeof hearPeople) {
      hearPeople = listener;
      return () => {};
    },
  };
  const arrivals: string[] = [];
  const onArrival = (text: string) => void arrivals.push(text);
  const notes = createRoomNotes({ session, transport, clock, startedHere, onArrival });
  return {
    clock,
    arrivals,
    person,
    lock,
    told: () => notes.all().map(({ text }) => text),
    come(...now: readonly string[]) {
      // The names must change before the listener runs, because the notes ask the session again
      // and ignore what they are handed.
      names = now;
      hearPeople(session.participants());
    },
    connect(connected: boolean) {
      transport.connected = connected;
      hearConnection();
    },
  };
}

test('tells who comes and leaves once it is known who was there', async () => {
  const room = openRoom(false);
  room.come('Ann');
  // Settling ends at exactly 25,000 ms, so Ann, seen before that, is noted without a line.
  await room.clock.pass(25_000);
  room.come('Ann', 'Bot');
  room.come('Bot');
  // Nobody calls `come` here: the timer set for the tracker's next check tells that Ann left.
  await room.clock.pass(30_000);
  expect(room.told()).toEqual(['Bot (agent) came in.', 'Ann left.']);

  const own = openRoom(true);
  own.come('Ann');
  expect(own.told()).toEqual(['Ann came in.']);
  expect([room.arrivals, own.arrivals]).toEqual([['Bot (agent) came in.'], ['Ann came in.']]);
});

test('no member counts as gone because this device has lost its connection', async () => {
  const room = openRoom(false);
  room.come('Ann');
  await room.clock.pass(25_000);
  room.connect(false);
  room.come();
  await room.clock.pass(60_000);
  // Reconnecting starts a new settling time of 25 seconds, and Ann is seen again within it.
  room.connect(true);
  room.come('Ann');
  await room.clock.pass(60_000);
  expect(room.told()).toEqual([]);
});

test('tells who was removed, and what cannot be read for that, at its time', async () => {
  const room = openRoom(false);
  const at = room.clock.nowMs() / 1000;
  const [ann, cal] = ['Ann', 'Cal'].map((name) => room.person(name).participant) as [string, string];
  room.come('Ann');
  // News arrives latest first, yet the notes sort by time. Both lines of this one share a time and
  // keep their order.
  room.lock.tell({ is: 'moved', at: at + 9, epoch: 2, removed: [cal], by: ann });
  room.lock.tell({ is: 'moved', at: at + 5, epoch: 1, removed: [] });
  room.lock.tell({ is: 'gap', at });
  expect(room.told()).toEqual([
    'This device was away while the room lock changed, so messages sent in that time cannot be read here.',
    'The room moved to epoch 1.',
    'Cal was removed by Ann.',
    'The room moved to epoch 2. Nothing from here on reaches who was removed; what they already read stays theirs.',
  ]);
});
