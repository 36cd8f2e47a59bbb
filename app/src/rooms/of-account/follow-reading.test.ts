/*
 * Drives createReading over an in-memory store and a fake clock, with a hand-made chat and sync in
 * place of the real ones. Each test opens a room whose record is already partly read, then lets
 * messages arrive, marks something read, or passes in positions from another device. What follows
 * is judged by the saved record, by what counts as unread, and by the positions handed to the
 * sync.
 */
import { expect, test } from 'vitest';
import type { Arrival } from '../../../../lib/chat/conversation-history.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createUnreadList } from '../../conversation/unread.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { loadSavedRoom, type SavedRoom, writeSavedRoom } from '../../records/saved-room.ts';
import { createReading } from './follow-reading.ts';
import { type ReadPositions, readPositionText } from './read-position-record.ts';
import type { ReadPositionSync } from './read-positions.ts';

const [ANN, CLEO, MALLORY] = ['a', 'c', 'd'].map((digit) => digit.repeat(64)) as [string, string, string];
const T = 1_767_225_600;
const keys = deriveRoom(new Uint8Array(32).fill(7));
const { roomId } = keys;

/**
 * The id is padded to 36 characters while the text stays short, so results can be compared by a
 * word such as "late".
 */
const says = (participant: string, id: string, sentAt: number) =>
  ({ participant, id: id.padEnd(36, '-'), sentAt, text: id }) as ChatMessage;

/** A device on which Ann has read the room up to 60 seconds after T, and up to 100 on another one. */
function openRoom(messages: readonly ChatMessage[] = [], isKept = true) {
  const store = personInMemory();
  const room: SavedRoom = { roomId, link: 'link', openedAt: 1, readAt: T + 100, readIds: [], readHereAt: T + 60 };
  writeSavedRoom(store, room);
  const clock = createFakeClock();
  const told: ReadPositions[] = [];
  const reading = createReading({ clock, recordsOf: () => store, kept: async () => isKept, changed() {} });
  // The account has to equal the participant followed below, or share returns before it reaches
  // these stubs.
  const reads = { follow() {}, note: (_id, positions) => told.push(positions) } as Partial<ReadPositionSync>;
  reading.connect({ account: ANN, reads: reads as ReadPositionSync });
  // Does nothing until reading.follow registers its listener, so the room has to be followed
  // before a message comes.
  let arrive = (_arrival: Arrival) => {};
  const chat = {
    messages: () => messages,
    onChange: () => () => {},
    onArrival(listener: typeof arrive) {
      arrive = listener;
      return () => {};
    },
  };
  reading.follow({ keys, participant: ANN, chat });
  const saved = () => loadSavedRoom(store, roomId) as SavedRoom;
  return {
    clock,
    reading,
    saved,
    told,
    async comes(message: ChatMessage, source: Arrival['source'], wasKept = false) {
      messages = [...messages, message];
      arrive({ message, source, wasKept: async () => wasKept });
      // Arrivals are looked at in a microtask and then wait for wasKept, so the record is settled
      // only after this wait.
      await clock.pass(0);
    },
    unread: () =>
      messages
        .filter(
          (message) =>
            createUnreadList({ participant: ANN, name: 'Ann' }, undefined)([message], [], saved()).length > 0,
        )
        .map(({ text }) => text),
  };
}

// With readAt at T + 100 and readHereAt at T + 60, a "new" message of T + 50 is late, but one of T
// + 90 is not, as it lies beyond what was read here. A live one of T + 90 is late unless wasKept
// says otherwise.
test.each([
  ['unread when relays pass it on only now', says(CLEO, 'late', T + 90), 'live', false, ['late']],
  ['unread when it was not there the last time', says(CLEO, 'late', T + 50), 'new', false, ['late']],
  ['read when another device has shown that time', says(CLEO, 'late', T + 90), 'new', false, []],
  ['read when it is a part of older pages', says(CLEO, 'late', T + 50), 'relay', false, []],
  ['read when another window had it in time', says(CLEO, 'late', T + 90), 'live', true, []],
  ['read when it is Ann’s own', says(ANN, 'late', T + 90), 'live', false, []],
] as const)('what comes late counts as %s', async (_, message, source, wasKept, unread) => {
  const room = openRoom();
  await room.comes(message, source, wasKept);
  expect(room.unread()).toEqual(unread);
});

test('a sender who copies the id of a late message does not hide it', async () => {
  const room = openRoom();
  const late = says(CLEO, 'late', T + 90);
  await room.comes(late, 'live');
  // Sent one second after readAt, so the copy is not itself noted as late, though it bears the
  // same id.
  const copy = { ...says(MALLORY, 'late', T + 101), text: 'copy' };
  await room.comes(copy, 'live');
  room.reading.read(roomId, copy.sentAt, [copy.id]);
  await room.clock.pass(0);
  expect(room.unread()).toEqual(['late']);
  room.reading.saw(roomId, room.saved().late ?? []);
  expect(room.unread()).toEqual([]);
});

test('a device tells the others that it had in time what came late to them, and nothing else', async () => {
  const early = says(CLEO, 'early', T + 50);
  const room = openRoom([early, says(CLEO, 'unseen', T + 90)]);
  // The marks are at T + 50, T + 90 and T + 130. Only the first is within readHereAt, so only that
  // one is asked of this device, although it holds "unseen" too.
  const asked = ['early', 'unseen', 'unknown'].map(
    (id, index) => [`late:${id.padEnd(32, '-')}`, { at: T + 50 + 40 * index }] as const,
  );
  room.reading.heard(roomId, new Map([['', { at: T + 100 }], ...asked]));
  expect(room.saved().late?.map(({ isRead }) => isRead)).toEqual([true, false, false]);
  expect(JSON.parse(readPositionText(roomId, room.told.at(-1) ?? new Map())).read).toMatchObject({
    [`late:${early.id.slice(0, 32)}`]: { at: early.sentAt, id: 'read' },
  });
});

test.each([
  [true, T + 200],
  [false, T + 60],
])('what was read counts as read on this device once it is kept (%s)', async (isKept, readHereAt) => {
  // readAt moves in both cases, since it does not wait for kept; readHereAt stays at T + 60 when
  // kept gives false.
  const room = openRoom([], isKept);
  room.reading.read(roomId, T + 200, ['newest']);
  await room.clock.pass(0);
  // a message that is not kept would come once more, and pass for late
  expect(room.saved()).toMatchObject({ readAt: T + 200, readHereAt });
});
