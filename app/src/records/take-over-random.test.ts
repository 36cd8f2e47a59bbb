/*
 * Plays a random history on a device for each seed and compares the end state with the facts that
 * the history has noted. Shared use comes first, then either earlier personas or the preparation
 * for Ann, then a few openings in the present form. `run` may cut a takeover off between two
 * writes and repeat it on the same storage, so half-moved records are part of what gets checked.
 */
import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { seeds } from '../../../testing/seeds.ts';
import {
  ANN,
  BEN,
  createHistory,
  forAll,
  type History,
  playEarlierPersonas,
  playShared,
  present,
  ROOMS,
  type Who,
} from './earlier-device-fixture.ts';
import { keptParticipantKey } from './participant-key.ts';
import { loadSavedRoom } from './saved-room.ts';
import type { PersonStore } from './stores.ts';
import { openAccountRecords, prepareOwnRecords } from './take-over-rooms.ts';

/** How many runs there are. Many more by hand: TAKE_OVER_RUNS=20000 */
const SEEDS = seeds();

/** Does the work. Half of the time the program ends somewhere in the middle, and is started again. */
function run<T>({ random, storage }: History, work: (storage: KeyValueStore) => T): T {
  let left = random() < 0.5 ? random() * 20 : Number.POSITIVE_INFINITY;
  const orEnd = (change: () => void) => {
    // The check comes before the change, so the write that ends the program never happens. With
    // `left` at 3.4, four writes pass (3.4, 2.4, 1.4, 0.4) and the fifth throws, as does each one
    // after it.
    if (left-- <= 0) throw new Error('The program has ended.');
    change();
  };
  try {
    return work({
      ...storage,
      set: (key, text) => orEnd(() => storage.set(key, text)),
      remove: (key) => orEnd(() => storage.remove(key)),
    });
  } catch (error) {
    expect((error as Error).message).toBe('The program has ended.');
    // The second attempt gets the plain storage, with whatever the first one had already written
    // or removed.
    return work(storage);
  }
}

function playPresent(history: History): void {
  const { random, pick, storage, visit, put } = history;
  for (let start = 0; start < 5; start++) {
    const [who, roomId] = [pick([ANN, BEN]), pick(ROOMS)];
    run(history, (kept) => openAccountRecords(kept, who));
    if (random() < 0.5) visit(present(who), who, roomId, true);
    // a window that was open before goes on with a room that has moved
    const holders = storage.keys().filter((key) => key.endsWith(`quendle.room.${roomId}`));
    // True only if this person is the sole holder: two names joined by a comma never equal one.
    // With several holders, the takeover could not tell whose the record below is.
    const isAlone = holders.join() === present(who)(`quendle.room.${roomId}`);
    if (isAlone && random() < 0.5) put(forAll, who, `quendle.pending.${roomId}`, true);
  }
}

function check({ facts, shared, visitor, storage }: History, seed: number): void {
  const own = [ANN, BEN].map((pubkey) => [pubkey, openAccountRecords(storage, pubkey)] as const);
  const stores: readonly (readonly [Who, PersonStore])[] = [...own, [null, shared]];
  // The texts are read after both accounts are open, since opening one may also hand records to
  // the other.
  const found = stores.map(([who, store]) => ({ who, texts: store.keys().map(store.get).join() }));
  for (const { who, key, text, isPrivate } of facts()) {
    const finders = found.filter(({ texts }) => texts.includes(text)).map((each) => each.who);
    expect(finders, `${seed}: ${key}`).toContain(who);
    // A fact that is not private may turn up with others too, as long as its owner has it.
    if (isPrivate) expect(finders, `${seed}: ${key}`).toEqual([who]);
  }
  for (const roomId of ROOMS) {
    for (const [who, store] of stores) {
      if (loadSavedRoom(store, roomId)?.joinedAs !== visitor) continue;
      const key = keptParticipantKey(store, roomId);
      expect(key && publicKeyOf(key), `${seed}: ${who} in ${roomId}`).toBe(visitor);
    }
    // These three names carry no person, so once the room has left the shared list nothing there
    // would tell whose they are.
    if (loadSavedRoom(shared, roomId)) continue;
    const names = ['pending', 'uploads.v1', 'room-name.v1'].map((kind) => `quendle.${kind}.${roomId}`);
    expect(names.map(shared.get), `${seed}: what lies in nobody’s list`).toEqual([null, null, null]);
  }
}

test(
  'whatever a device has been through, each person finds what is theirs, and nothing of another one',
  () => {
    for (const seed of SEEDS) {
      const history = createHistory(seed);
      playShared(history);
      if (history.random() < 0.6) playEarlierPersonas(history);
      else run(history, (storage) => prepareOwnRecords(storage, ANN));
      playPresent(history);
      check(history, seed);
    }
  },
  30_000 + SEEDS.length * 50,
);
