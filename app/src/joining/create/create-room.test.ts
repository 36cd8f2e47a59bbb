import { expect, test } from 'vitest';
import { runAttempt } from '../../../../lib/flow/attempt.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { createApprovedRooms } from '../../records/approved-rooms.ts';
import { deviceInMemory, personInMemory } from '../../records/records-fixture.ts';
import { listRoomRecords } from '../../records/saved-room.ts';
import { RelayConnections } from '../../relays/relay-connections.ts';
import { createKnownAdmissions } from '../link/known-admission.ts';
import { createLoadLink } from '../link/load-link.ts';
import { createLookupRelays } from '../link/lookup-relays.ts';
import { createRoomFlow } from './create-room.ts';

const RELAYS = ['wss://a.example/', 'wss://b.example/'];
const CHOIR = { name: 'Choir', asks: false, lifetime: null };
const nobodyAsked = async () => Promise.reject(new Error('These links open by themselves.'));

function setUp() {
  const relay = createMemoryRelay();
  const clock = createFakeClock();
  const openSocket = () => {
    throw new Error('This test has no sockets.');
  };
  const device = () => {
    const store = personInMemory();
    const relays = new RelayConnections(deviceInMemory(), RELAYS, { clock, openSocket, random: () => 0.5 });
    const connected = Object.assign(relays, { pool: () => relay.connect() as ReturnType<typeof relays.pool> });
    const openPool = () => relay.connect();
    const loadLink = createLoadLink({
      store,
      clock,
      participant: () => '',
      lookup: createLookupRelays(relays, RELAYS),
      openPool,
      say: () => {},
      ended: () => {},
      known: createKnownAdmissions({
        store,
        clock,
        participant: () => '',
        approved: createApprovedRooms({ store, clock, lock: async (_name, work) => work() }),
      }),
      askToJoin: nobodyAsked,
      askOwner: nobodyAsked,
      loadNodeLink: nobodyAsked,
    });
    return {
      store,
      relays,
      create: createRoomFlow({
        store,
        clock,
        relays: connected,
        participant: () => 'a'.repeat(64),
        base: 'https://rooms.example/j/',
      }),
      load: (link: string) => runAttempt({ current: () => true }, (attempt) => loadLink(attempt, { link, show() {} })),
    };
  };
  return { relay, clock, device };
}

test('a new room opens by its link, for others at once and for its maker without any relay', async () => {
  const { relay, device } = setUp();
  const [maker, guest] = [device(), device()];
  const { access, link } = await maker.create({ name: '  Saturday   workshop ', asks: false, lifetime: null });
  expect(access).toMatchObject({ name: 'Saturday workshop', relays: RELAYS, startedHere: true });
  expect(listRoomRecords(maker.store)).toMatchObject([
    { link, roomId: access.roomId, name: 'Saturday workshop', keep: true },
  ]);
  expect(maker.relays.choices.roomRelays(access.roomId)).toEqual({ c: RELAYS, signed: true });

  const { roomId, secret, relays, name } = access;
  expect(await guest.load(link)).toMatchObject({ roomId, secret, relays, name, startedHere: false });
  relay.refuse = () => ({ error: new Error('closed') });
  expect(await maker.load(link)).toMatchObject(access);
});

test('a room with an end tells it to all guests whom its link lets in', async () => {
  const { clock, device } = setUp();
  const [maker, guest] = [device(), device()];
  const { access, link } = await maker.create({ name: 'Choir', asks: false, lifetime: 3600 });
  const endsAt = clock.nowMs() / 1000 + 3600;
  expect([access.endsAt, (await guest.load(link))?.endsAt, (await maker.load(link))?.endsAt]).toEqual([
    endsAt,
    endsAt,
    endsAt,
  ]);
  const [saved] = listRoomRecords(maker.store);
  expect(saved).toMatchObject({ startsAt: endsAt - 3600, endsAt });
});

test('a room that failed or was called off half-way leaves nothing on the device', async () => {
  const { relay, device } = setUp();
  const { store, create } = device();
  const failure = new Error('every relay rejected the event (a: blocked)');
  relay.refuse = () => ({ error: failure });
  await expect(create(CHOIR)).rejects.toBe(failure);
  relay.refuse = () => null;

  const sheet = new AbortController();
  const starting = create(CHOIR, sheet.signal);
  sheet.abort();
  await expect(starting).rejects.toBe(sheet.signal.reason);
  expect(store.keys()).toEqual([]);
});
