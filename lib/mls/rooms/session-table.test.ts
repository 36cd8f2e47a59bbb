/*
 * Runs the session table against a real coordinator and witness from the custody fixture, with
 * fake sessions in place of the engine's. The fakes note their generation, what was acknowledged
 * and whether they were freed, and the tests compare that with the generation the persona's
 * storage holds. Every test calls `adopt` for `id(1)`, in the last one to run into a damaged list.
 */
import { expect, test } from 'vitest';
import { toHex, utf8 } from '../../crypto/bytes.ts';
import { ANN, enrolledPersona } from '../custody/custody-fixture.ts';
import type { PersonaTransaction } from '../custody/types.ts';
import type { MlsSession, Step } from '../engine/types.ts';
import { addMlsRoom, listMlsRooms } from './room-list.ts';
import type { MlsRoomRecord } from './room-record.ts';
import { createMlsSessionTable } from './session-table.ts';

/**
 * Hexadecimal and padded to 64 digits, the form the id checks demand: `id(10)` is 63 zeros and an
 * "a".
 */
const id = (number: number) => number.toString(16).padStart(64, '0');
const owner = { persona: ANN, current: () => true };

/** A session as far as the table sees it. */
function fakeSession(session: string, generation: bigint) {
  // Shared by the fake, `step` and the test, so the test can still look at a session after the
  // table has freed it.
  const seen = { generation, acked: 0n, isFree: false };
  const fake = {
    id: session,
    // A getter, because the table compares the generation before and after a step; a copied value
    // would stay at the old one.
    get generation() {
      return seen.generation;
    },
    ackedGeneration: 0n,
    commitAck(confirmed: bigint) {
      seen.acked = confirmed;
    },
    free() {
      seen.isFree = true;
    },
  } as unknown as MlsSession;
  // Moves the session on and gives the snapshot to match, as a real step would. Another `of` makes
  // a snapshot that names the wrong session.
  const step = (next: bigint, of = session): Step => {
    seen.generation = next;
    const snapshot = { session: of, generation: next, plaintext: utf8(`state ${next}`) };
    return { snapshot, events: [], outbound: [] };
  };
  return { fake, seen, step };
}

async function setUp() {
  const { enrolment, witness, start } = await enrolledPersona(`table-${crypto.randomUUID()}`);
  witness.enrol(enrolment);
  const { coordinator } = start();
  const opened: ReturnType<typeof fakeSession>[] = [];
  const table = createMlsSessionTable({
    coordinator,
    // Each opening gives a new fake at the stored generation, so `opened.at(-1)` is the session of
    // the latest call.
    async open(session, { generation }) {
      const each = fakeSession(session, generation);
      opened.push(each);
      return each.fake;
    },
  });
  const turn = <T>(work: (turn: PersonaTransaction) => Promise<T>) => coordinator.transact(ANN, work, owner.current);
  const adopt = (session = id(1)) => {
    const made = fakeSession(session, 1n);
    return table.adopt(owner, { session: made.fake, step: made.step(1n) }, async () => {});
  };
  // Gives the stored generation, or the whole result when the persona is not active, so that a
  // failed comparison shows the reason.
  const stored = async () => {
    const read = await turn(async (each) => (await each.readSession(id(1)))?.generation);
    return read.state === 'active' ? read.value : read;
  };
  return { table, opened, turn, adopt, stored, coordinator };
}

const nothing: Step = { snapshot: null, events: [], outbound: [] };
const keep = async () => {};

test('a step counts once the witness has confirmed it, and its session ends with it', async () => {
  const { table, opened, adopt, stored } = await setUp();
  expect(await adopt()).toMatchObject({ state: 'active' });
  expect(await table.step(owner, id(1), { take: async () => opened.at(-1)?.step(2n) ?? nothing, keep })).toMatchObject({
    state: 'active',
  });
  // Adopted at 1 and moved to 2 by the step, the session is acknowledged at 2 and freed.
  expect(opened.at(-1)?.seen).toEqual({ generation: 2n, acked: 2n, isFree: true });
  expect(await stored()).toBe(2n);
  // `id(2)` was never adopted, so no session is opened for it and `take` does not run.
  expect(await table.step(owner, id(2), { take: async () => nothing, keep })).toEqual({ state: 'unknown' });
  await expect(adopt()).rejects.toThrow('MLS session id has already been used');
});

test('nothing is stored of a step that goes wrong', async () => {
  const { table, opened, adopt, stored } = await setUp();
  await adopt();
  // Looks up the session only when the table calls it, since the table opens one for each step
  // just before that.
  const take = (work: (session: ReturnType<typeof fakeSession>) => Step) => async () =>
    work(opened.at(-1) ?? fakeSession(id(1), 0n));
  const refuse = async () => {
    throw new Error('The record refuses.');
  };
  // In turn: the generation moves to 2 but no snapshot comes with it; the snapshot stays at 1,
  // which is not above the 1 before; it names another session; and the step is sound but `keep`
  // throws after the new state was put, so the transaction has to drop that state.
  const cases = [
    [take(({ step }) => ({ ...step(2n), snapshot: null })), keep, 'MLS session changed without a snapshot'],
    [take(({ step }) => step(1n)), keep, 'MLS step has no matching next snapshot'],
    [take(({ step }) => step(2n, id(2))), keep, 'MLS step has no matching next snapshot'],
    [take(({ step }) => step(2n)), refuse, 'The record refuses.'],
  ] as const;
  for (const [work, after, message] of cases) {
    await expect(table.step(owner, id(1), { take: work, keep: after })).rejects.toThrow(message);
    expect(opened.at(-1)?.seen).toMatchObject({ acked: 0n, isFree: true });
    expect(await stored()).toBe(1n);
  }
});

test('damaged lists end the persona, and a full one takes no more groups', async () => {
  const { turn, table, adopt, coordinator } = await setUp();
  const binding = { credentialId: id(1), device: id(2), homeBox: id(3), installation: id(4), rendezvousKey: id(5) };
  const room = (session: string): MlsRoomRecord => {
    return { version: 1, session, generation: '1', name: 'Garden', binding, history: [] };
  };
  await turn(async (each) => {
    for (let number = 1; number <= 60; number++) await addMlsRoom(each, room(id(number)));
  });
  // With 60 rooms the list is full, yet a session already in it is reported as `room-exists`: the
  // duplicate is noticed before the limit.
  await expect(turn((each) => addMlsRoom(each, room(id(60))))).rejects.toThrow('room-exists');
  await expect(turn((each) => addMlsRoom(each, room(id(61))))).rejects.toThrow('room-limit');
  expect(await turn(async (each) => (await listMlsRooms(each)).length)).toMatchObject({ state: 'active', value: 60 });
  await expect(turn((each) => addMlsRoom(each, { ...room(id(1)), name: '' }))).rejects.toThrow();

  // Well formed except that one id stands twice, which `areDistinct` rejects.
  const ids = utf8(JSON.stringify({ version: 1, ids: [id(1), id(1)] }));
  await turn((each) => each.putVault(toHex(utf8('mls-session-ids')), ids));
  // The call does not throw: the coordinator turns the invalid vault into a fenced persona, and
  // later reads meet the same state.
  expect(await adopt()).toMatchObject({ state: 'fenced', reason: 'invalid-vault' });
  expect(await table.read(owner, id(1), async () => {})).toMatchObject({ state: 'fenced' });
  expect(await coordinator.status(ANN)).toMatchObject({ state: 'fenced' });
});
