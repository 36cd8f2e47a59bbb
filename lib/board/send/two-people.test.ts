import { expect, test } from 'vitest';
import type { NostrEvent } from '../../nostr/event.ts';
import type { BoardRelays } from '../ports.ts';
import { startBoardFeed } from '../receive/board-feed.ts';
import { createRelayPace } from '../relays/budget.ts';
import { createMemberDevice, NO_OTHER_EPOCHS } from '../session/session-fixture.ts';
import { startBoardEditSender } from './edit-sender.ts';
import { addColumn } from './send-fixture.ts';

const RELAY = 'wss://relay.example/';

type Hearing = Parameters<BoardRelays['live']>[1];

function createRelay() {
  const held = new Map<string, NostrEvent>();
  const lines = new Set<Hearing>();
  const connect = (): Pick<BoardRelays, 'live' | 'publish' | 'storedAt'> => ({
    live(_filters, hear) {
      lines.add(hear);
      hear.line(RELAY, true);
      return () => void lines.delete(hear);
    },
    async publish(_relay, event) {
      held.set(event.id, event);
      for (const line of lines) line.event(event, RELAY);
      return { status: 'returned' };
    },
    storedAt:
      () =>
      async ([filter], onEvent) => {
        for (const event of held.values()) if (filter?.ids?.includes(event.id) ?? true) onEvent(event, RELAY);
        return { queried: [RELAY], eosed: [RELAY], unavailable: [] };
      },
  });
  return { held, connect };
}

/** A member who has the board open. */
async function join(relay: ReturnType<typeof createRelay>, personByte: number) {
  const { open, clock, database, member } = await createMemberDevice(personByte, personByte + 100);
  const { person } = member;
  const session = await open();
  const relays = relay.connect();
  const feed = startBoardFeed({ session, clock, relays, person });
  startBoardEditSender({
    session,
    database,
    clock,
    relays,
    feed,
    epochs: NO_OTHER_EPOCHS,
    pace: createRelayPace(clock),
    person: { pubkey: person, current: () => true, signal: session.signal, signer: {} as never },
    isOnline: () => true,
    recoverOwnClock: async () => 'nothing is lost',
  });
  return {
    session,
    clock,
    columns: () =>
      session
        .snapshot()
        .columns.map(({ name }) => name)
        .sort(),
  };
}

test('two members of a board see each other’s edits, each sent once', async () => {
  const relay = createRelay();
  const people = [await join(relay, 31), await join(relay, 32)];
  const expected: string[] = [];
  for (const round of [1, 2, 3]) {
    const names = people.map((_, index) => `${round} by ${index}`);
    await Promise.all(people.map(({ session }, index) => addColumn(session, names[index] as string)));
    expected.push(...names);
    const isSeen = () => people.every(({ columns }) => columns().join() === expected.toSorted().join());
    for (let step = 0; step < 1_000 && !isSeen(); step++) await Promise.all(people.map(({ clock }) => clock.pass(50)));
    for (const { columns } of people) expect(columns()).toEqual(expected.toSorted());
  }
  expect(relay.held.size).toBe(6);
  for (const { session } of people) await session.close();
});
