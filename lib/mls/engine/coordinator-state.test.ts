/*
 * Plays a coordinator against a test witness, handing requests and answers over by hand so that a
 * test can lose, repeat or alter them. `enrolled` sets up both sides with the same first digest,
 * and its helpers make changes or open the coordinator's current state again, as after a restart.
 * The tests then compare the decisions with what each side last confirmed.
 */
import { expect, test } from 'vitest';
import { createNodeKey } from '../../../testing/box.ts';
import { createWitness } from '../../../testing/witness.ts';
import { toHex } from '../../crypto/bytes.ts';
import { coordinatorGenesis, openCoordinator } from './coordinator-state.ts';
import type { Coordinator, CustodyObject, WitnessAnswer } from './types.ts';

const key = (byte: number) => new Uint8Array(32).fill(byte);
const node = createNodeKey(key(7));
const WRITER = 'the writer';
const names = { subject: key(30), installation: key(31), witness: node.bytes };
/**
 * The generation also fills the snapshot hash, so each generation used here gives a different
 * digest.
 */
const session = (generation: number): readonly CustodyObject[] => [
  { type: 'session', session: key(41), generation: BigInt(generation), snapshotHash: key(generation) },
];

function enrolled() {
  const witness = createWitness(node);
  const { state, digest } = coordinatorGenesis(names);
  const ids = { subject: toHex(names.subject), installation: toHex(names.installation) };
  // The witness starts from the genesis digest, so the first read finds both sides at number 0 and
  // gives "active".
  witness.enrol({ ...ids, writer: WRITER, digest: toHex(digest) });
  const ask = (request: Uint8Array, writer = WRITER): WitnessAnswer => {
    const { status, body } = witness.answer(request, writer);
    // Any other status counts as a receipt here; judging its bytes is left to the coordinator.
    return status === 403 ? { type: 'refused' } : { type: 'receipt', receipt: body };
  };
  const coordinator = openCoordinator(state, [], null);
  // The order is fixed: `promote` throws unless the witness's last answer confirmed the staged
  // digest.
  const change = (generation: number, own = coordinator) => {
    expect(own.onAdvance(ask(own.stage(session(generation)).staged()))).toEqual({ type: 'promote' });
    return own.promote();
  };
  /** Opens the state as the next start of the program finds it. */
  const reopen = (active: number, staged?: number) =>
    openCoordinator(coordinator.state, active ? session(active) : [], staged ? session(staged) : null);
  return { witness, coordinator, subject: ids.subject, ask, change, reopen };
}

type World = ReturnType<typeof enrolled>;
const read = ({ ask }: World, coordinator: Coordinator) => coordinator.onRead(ask(coordinator.read()));
const OLD = { type: 'fenced', reason: 'older-state' };

test('a change counts once the witness has it, however it got there', () => {
  const world = enrolled();
  const { coordinator, ask, change, reopen } = world;
  expect(read(world, coordinator)).toEqual({ type: 'active' });
  expect(change(1).promoted()).toEqual([{ session: key(41), generation: 1n }]);
  // The check hashes the objects under the current number, so staging what is already active is
  // caught before a new number is used.
  expect(() => coordinator.stage(session(1))).toThrow(expect.objectContaining({ code: 'Unchanged' }));

  coordinator.stage(session(2)); // and the request is lost
  const later = reopen(1, 2);
  expect(read(world, later)).toEqual({ type: 'resend' });
  // Now the witness is at 2 and the stored state at 1 with that very digest staged, hence
  // "promote" after the restart.
  ask(later.resend()); // and the answer is lost
  const last = reopen(1, 2);
  expect(read(world, last)).toEqual({ type: 'promote' });
  last.promote();
  expect(read(world, last)).toEqual({ type: 'active' });
});

test('an installation with an older state is fenced for good, with a change of its own or without', () => {
  const world = enrolled();
  const { coordinator, change, reopen } = world;
  // Opened at number 0, before the change, so this copy stays behind when the witness moves to 1.
  const first = reopen(0);
  change(1);
  expect(read(world, first)).toEqual(OLD);
  // The reason is part of the written state, so the fence outlasts a restart.
  expect(openCoordinator(first.state, [], null).fenced).toBe('older-state');

  const old = reopen(1);
  change(2);
  // Both copies made a change number 2, but the witness holds the digest of generation 2, not of
  // 3.
  expect(old.onAdvance(world.ask(old.stage(session(3)).staged()))).toEqual(OLD);
  expect(read(world, coordinator)).toEqual({ type: 'active' });
});

test('a witness that went back to an older state hears what it has signed since', () => {
  const world = enrolled();
  const { witness, coordinator, ask, change } = world;
  const restore = witness.backUp();
  change(1);
  change(2);
  restore();
  // The witness is back at 0 while the state is at 2, so there is something to send although
  // nothing is staged: the receipt for number 2.
  expect(read(world, coordinator)).toEqual({ type: 'resend' });
  expect(coordinator.onAdvance(ask(coordinator.resend()))).toEqual({ type: 'active' });
  change(3);
});

test('nothing but an answer of this witness to this request says anything', () => {
  const world = enrolled();
  const { coordinator, ask } = world;
  const old = ask(coordinator.read());
  const wait = { type: 'wait' };
  // A second read replaces the remembered request, so the answer to the first no longer fits.
  coordinator.read();
  expect(coordinator.onRead(old)).toEqual(wait);
  const forged = (at: number): WitnessAnswer => {
    const answer = ask(coordinator.read());
    // Flips the lowest bit of one byte in an otherwise good receipt.
    if (answer.type === 'receipt') answer.receipt[at] = (answer.receipt[at] ?? 0) ^ 1;
    return answer;
  };
  // outcome, number, digest, request, subject, signature
  for (const at of [1, 9, 10, 42, 74, 169]) expect(coordinator.onRead(forged(at))).toEqual(wait);
  expect([coordinator.onRead({ type: 'unavailable' }), coordinator.refused]).toEqual([wait, false]);
  expect([coordinator.onRead(ask(coordinator.read(), 'another')), coordinator.refused]).toEqual([wait, true]);
  // None of the rejected answers left a fence behind, and a good receipt clears `refused`.
  expect(read(world, coordinator)).toEqual({ type: 'active' });
});

test('a state opens only with the objects to which it belongs', () => {
  const { coordinator, change, reopen } = enrolled();
  change(1);
  reopen(1);
  const malformed = expect.objectContaining({ code: 'CoordinatorMalformed' });
  // Nothing is staged yet: the active objects are missing, then of the wrong generation, then
  // joined by staged ones the state knows nothing of.
  for (const [active, staged] of [[0], [2], [1, 2]] as const) expect(() => reopen(active, staged)).toThrow(malformed);
  coordinator.stage(session(2));
  // With generation 2 staged, both lists must match: here the staged one is missing or wrong, then
  // the active one is wrong.
  for (const [active, staged] of [[1], [1, 3], [2, 2]] as const)
    expect(() => reopen(active, staged)).toThrow(malformed);
  for (const state of [new Uint8Array(), coordinator.state.slice(0, -1), coordinator.state.with(0, 2)]) {
    expect(() => openCoordinator(state, session(1), session(2))).toThrow(malformed);
  }
});

test('an installation that was given up waits until its witness has retired it', () => {
  const world = enrolled();
  const { witness, coordinator, change, subject, ask } = world;
  change(1);
  coordinator.installationReplaced();
  // Opens without its objects, because a replaced installation skips the digest check.
  const given = openCoordinator(coordinator.state, [], null);
  const look = () => given.onRetiringRead(ask(given.retiringRead() ?? new Uint8Array()));
  look();
  expect([given.fenced, given.retiring]).toEqual(['installation-replaced', true]);
  witness.retire(subject);
  look();
  expect([given.retiring, given.retiringRead()]).toEqual([false, null]);

  // The witness has no such subject and refuses. At number 0 with nothing staged, that counts as
  // retired.
  const stranger = openCoordinator(coordinatorGenesis({ ...names, subject: key(1) }).state, [], null);
  stranger.installationReplaced();
  stranger.onRetiringRead(ask(stranger.retiringRead() ?? new Uint8Array()));
  expect(stranger.retiring).toBe(false);
});
