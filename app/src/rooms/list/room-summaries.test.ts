import { expect, test, vi } from 'vitest';
import type { Participant } from '../../../../lib/session/people-view.ts';
import { ANN, createSpokenConversation, MAX, said } from '../../conversation/log/log-fixture.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import { createRoomSummaries } from './room-summaries.ts';
import type { SummarySource } from './room-summary.ts';

const BEN = 'be'.repeat(32);

const saved = (roomId: string): SavedRoom => ({ roomId, link: roomId, openedAt: 1, readAt: 5, readIds: [] });

/** A room in which Ann has written, on Max's list. */
function createWatchedRoom() {
  const room = createSpokenConversation([said(ANN, 'Hello', 10)]);
  let here: readonly Participant[] = [{ participant: ANN, name: 'Ann', agent: false } as Participant];
  const unread = vi.fn(() => []);
  const chat = { ...room.conversation.log } as SummarySource['watch']['chat'];
  return {
    ...room,
    unread,
    leave() {
      here = [...here];
    },
    source: {
      participant: MAX,
      watch: { name: 'Choir', logo: null, chat, present: () => here, connected: true, unread },
    },
  };
}

test('a room is looked through again only when something has changed in it', () => {
  const summaries = createRoomSummaries(() => {});
  const [choir, attic] = [createWatchedRoom(), createWatchedRoom()];
  summaries.ask('choir', choir.source);
  summaries.ask('attic', attic.source);
  const look = (readAt = 5) =>
    [{ ...saved('choir'), readAt }, saved('attic')].map((room) => summaries.of(room)?.latest?.text);
  expect(look()).toEqual(['Hello', 'Hello']);

  choir.arrive(said(ANN, 'Bring your notes', 20));
  expect(look()).toEqual(['Bring your notes', 'Hello']);
  choir.leave();
  look();
  look(20);
  look(20);
  expect([choir.unread.mock.calls.length, attic.unread.mock.calls.length]).toEqual([4, 1]);
});

test('a summary names no one as present while no relay can tell', () => {
  const summaries = createRoomSummaries(() => {});
  const { source } = createWatchedRoom();
  summaries.ask('choir', source);
  const here = () => summaries.of(saved('choir'))?.here;
  expect(here()).toBe('Ann is here');
  source.watch.connected = false;
  expect(here()).toBeNull();
});

test('members on a call are named as that, and those who are only there are not', () => {
  const summaries = createRoomSummaries(() => {});
  const { source } = createWatchedRoom();
  const call = { id: 'c'.repeat(32), since: 1, devices: [] };
  const people = ['Dan', 'Cem', 'Ben'].map((name, index) => {
    return { participant: `${index}`.repeat(64), name, agent: false, call: name === 'Cem' ? null : call };
  });
  const present = () => people as unknown as readonly Participant[];
  summaries.ask('choir', { ...source, watch: { ...source.watch, present } });
  expect(summaries.of(saved('choir'))?.here).toBe('Dan and Ben are on a call');
});

test('a member whose message bears no name is called as they were when they were seen last', () => {
  const summaries = createRoomSummaries(() => {});
  const { source, arrive } = createWatchedRoom();
  const watch = { ...source.watch, present: () => [], seenPeople: () => [{ participant: BEN, name: 'Ben' }] };
  summaries.ask('choir', { ...source, watch });
  arrive(said(BEN, 'From my phone', 20, { name: undefined }));
  expect(summaries.of(saved('choir'))?.latest?.by).toBe('Ben');
});
