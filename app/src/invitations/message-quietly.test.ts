/*
 * Tests quietMessages in two ways: an interrupted start that later presses must complete, and a
 * table of who may write to an agent. The rooms are partial objects cast to OpenRoom, with just
 * the fields these paths read, so a new read in the tested code may need a new field here. In the
 * first test the records carry the state from one press to the next.
 */
import { expect, test, vi } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { PageInbox } from '../people/inbox/connect-inbox.ts';
import { participantKey } from '../records/participant-key.ts';
import { deviceInMemory, personInMemory } from '../records/records-fixture.ts';
import { listRoomRecords } from '../records/saved-room.ts';
import { RelayConnections } from '../relays/relay-connections.ts';
import { quietMessages } from './message-quietly.ts';

/**
 * Derived from secret keys of 32 equal bytes, so they are the same on every run.
 */
const [ANN, BEN, ROBIN] = [1, 2, 3].map((byte) => publicKeyOf(new Uint8Array(32).fill(byte))) as [
  string,
  string,
  string,
];
const RELAY = 'wss://a.example/';

test('a quiet chat of which the other one never heard, because the program ended, is told to them once', async () => {
  const clock = createFakeClock();
  const records = personInMemory();
  // The participant's key comes from the same records in which the chat is then saved, so ANN is
  // not used in this test.
  const ann = publicKeyOf(participantKey(records, null, nowSeconds(clock)));
  // Fails the test's connection attempts loudly if anything goes round the replaced pool to a real
  // socket.
  const openSocket = () => {
    throw new Error('This test has no sockets.');
  };
  const relay = createMemoryRelay();
  const relays = new RelayConnections(deviceInMemory(), [RELAY], { clock, openSocket, random: () => 0.5 });
  const room = {
    session: { participant: ann, roomId: 'c'.repeat(64), participants: () => [] },
    access: { policy: null },
    person: { pubkey: null, records },
    page: {
      clock,
      linkBase: 'https://rooms.example/j/',
      relays: Object.assign(relays, { pool: () => relay.connect() as ReturnType<typeof relays.pool> }),
    },
    transport: { describe: () => [{ url: RELAY, read: true, write: true }] },
    signal: new AbortController().signal,
    current: () => true,
  } as unknown as OpenRoom;
  const invite = vi.fn(async () => {});
  const open = vi.fn();
  const press = quietMessages(room, {
    list: {
      // Read afresh at each access, so a later press finds the room that the first one saved. A
      // fixed empty list would make another room each time.
      get rooms() {
        return listRoomRecords(records);
      },
    },
    ways: { open },
    inbox: {} as PageInbox,
    conversations: { invite, note() {} },
    isBlocked: () => false,
    isAdmin: () => false,
  })({ participant: BEN, name: 'Ben' });

  // A promise that never settles stands for the program ending: the room is saved, but neither the
  // record of the invitation nor the undoing in start is reached.
  invite.mockReturnValueOnce(new Promise(() => {}));
  void press?.();
  await clock.pass(1000);
  expect(open).not.toHaveBeenCalled();
  // The first of these presses finds the untold chat and sends the invitation; the second finds it
  // recorded and only opens. With the hanging call that makes 1 + 1 + 0 = 2 invitations and 0 + 1
  // + 1 = 2 openings.
  for (let time = 0; time < 2; time++) await press?.();
  const [chat] = listRoomRecords(records);
  expect(invite.mock.calls).toHaveLength(2);
  expect(open.mock.calls.map(([link]) => link)).toEqual([chat?.link, chat?.link]);
});

// ANN is the one who writes. With BEN as the owner the answer depends on isAdmin alone: false
// gives null, true gives a function.
test.each([
  ['their own', ANN, false, true],
  ['somebody else’s', BEN, false, false],
  ['anybody’s, as an admin', BEN, true, true],
])('people write to an agent that is %s: %s', (_whose, principal, isAdmin, isPossible) => {
  const robin = { participant: ROBIN, agent: true, owner: { principal, strength: 'proof' } };
  const room = {
    session: { participant: ANN, participants: () => [robin] },
    person: {},
    page: { linkBase: '' },
  } as unknown as OpenRoom;
  const needs = { isBlocked: () => false, isAdmin: () => isAdmin } as unknown as Parameters<typeof quietMessages>[1];
  // Only whether a function comes back is compared. It is not run, so the needs can stay this
  // small.
  expect(quietMessages(room, needs)({ participant: ROBIN, name: 'Robin' }) !== null).toBe(isPossible);
});
