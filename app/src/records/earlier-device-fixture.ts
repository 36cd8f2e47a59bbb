import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { participantKey } from './participant-key.ts';
import { loadSavedRoom } from './saved-room.ts';
import { createSharedStore } from './stores.ts';

/** For tests: a device on which earlier versions of the program have run. */

const SECRETS = [3, 4].map((digit) => new Uint8Array(32).fill(digit));
export const [ANN, BEN] = SECRETS.map(publicKeyOf) as [string, string];
const PASSES = new Map(
  SECRETS.map((key) => [publicKeyOf(key), signEvent({ kind: 20460, created_at: 1, tags: [], content: '' }, key)]),
);
export const ROOMS = ['1', '2', '3', '4'].map((digit) => digit.repeat(64));

/** The account as which a person acts, or null for a visitor. */
export type Who = string | null;

/** Where a version of the program keeps a record. */
type Layout = (name: string) => string;

/** The beginning of the names of a persona's own records. */
const behind = (pubkey: string) => `quendle.account.${pubkey}.`;
export const forAll: Layout = (name) => name;
/** The records that each persona had for themselves in versions that knew personas, but had no table. */
const EARLIER_OWN = /^quendle\.(room|device|own-credential|pending)\./;
const earlier =
  (who: Who): Layout =>
  (name) =>
    who !== null && EARLIER_OWN.test(name) ? behind(who) + name : name;
export const present =
  (who: Who): Layout =>
  (name) =>
    who === null ? name : behind(who) + name;

/** A text that its writer must find again, and that no other persona may find when it is private. */
type Fact = {
  readonly who: Who;
  readonly key: string;
  readonly name: string;
  readonly text: string;
  readonly isPrivate: boolean;
};

/** Plays what happens on a device, and remembers what was written there on the way. */
export function createHistory(seed: number) {
  const random = seededRandom(seed);
  const pick = <T>(values: readonly T[]): T => values[Math.floor(random() * values.length)] as T;
  const storage = createMemoryStore();
  const shared = createSharedStore(storage);
  const visitor = publicKeyOf(participantKey(shared, null, 1));
  const seats = new Map<string, string>();
  let facts: Fact[] = [];
  let count = 0;

  function put(layout: Layout, who: Who, name: string, isPrivate: boolean): void {
    const [key, text] = [layout(name), `${name.split('.')[1]} ${++count}.`];
    const before = storage.get(key);
    const isList = /pending|uploads/.test(name);
    // a device speaks with one key in a room
    if (name.startsWith('quendle.device.') && before !== null) return;
    const isReplaced = (fact: Fact) => fact.key === key || (fact.who === who && fact.name === name);
    if (!isList) facts = facts.filter((fact) => !isReplaced(fact));
    storage.set(key, isList ? JSON.stringify([...JSON.parse(before ?? '[]'), text]) : text);
    facts.push({ who, key, name, text, isPrivate });
  }

  return {
    random,
    pick,
    storage,
    shared,
    visitor,
    facts: () => facts,
    put,
    /** A person is in the room for a while, and writes something there. */
    visit(layout: Layout, who: Who, roomId: string, isDivided = false): void {
      // only earlier versions let personas go in with the visitor's key
      const isByName = layout !== forAll && !isDivided && random() < 0.5;
      const seat = seats.get(`${who} ${roomId}`) ?? (isByName ? visitor : (who ?? visitor));
      seats.set(`${who} ${roomId}`, seat);
      const room = { link: 'link', openedAt: ++count, joinedAs: seat };
      storage.set(layout(`quendle.room.${roomId}`), JSON.stringify(room));
      const pass = PASSES.get(seat);
      if (pass) storage.set(layout(`quendle.own-credential.${roomId}`), JSON.stringify(pass));
      for (const kind of ['device', 'pending']) put(layout, who, `quendle.${kind}.${roomId}`, true);
      for (const kind of ['room-name.v1', 'room-logo.v1', 'uploads.v1']) {
        put(layout, who, `quendle.${kind}.${roomId}`, isDivided);
      }
      // the last part comes from the device's key for the room: what a visitor wrote lies sealed beside it
      put(layout, who, `quendle.draft.v1.${roomId}.${seat}.${who?.slice(0, 32) ?? 'visitor'}`, seat !== visitor);
    },
  };
}
export type History = ReturnType<typeof createHistory>;

/** Plays a device on which all people share one list. Each room has one person. */
export function playShared({ pick, visit, storage }: History): void {
  for (const roomId of ROOMS) {
    const who = pick([ANN, BEN, null, undefined]);
    if (who === undefined) storage.set(`quendle.room.${roomId}`, '{"link":"link","openedAt":1}');
    else visit(forAll, who, roomId);
  }
}

/** Moves the records as earlier versions did when a persona came, as far as they got. */
function takeOverEarlier({ storage, shared, visitor }: History, pubkey: string, isFirst: boolean, records = 99): void {
  for (const roomId of ROOMS) {
    const room = loadSavedRoom(shared, roomId);
    const own = `${behind(pubkey)}quendle.room.${roomId}`;
    if (isFirst && room && (room.joinedAs ?? visitor) === visitor && storage.get(own) === null) {
      storage.set(own, JSON.stringify({ ...room, joinedAs: undefined }));
    }
    const isTheirs = room?.joinedAs === pubkey;
    for (const kind of isTheirs ? ['device', 'own-credential', 'pending', 'room'] : []) {
      const name = `quendle.${kind}.${roomId}`;
      const text = storage.get(name);
      if (text === null || records-- <= 0) continue;
      if (storage.get(behind(pubkey) + name) === null) storage.set(behind(pubkey) + name, text);
      storage.remove(name);
    }
  }
}

export function playEarlierPersonas(history: History): void {
  const { random, pick, shared, visit } = history;
  for (let step = 0; step < 6; step++) {
    const [who, roomId] = [pick([ANN, ANN, BEN, null]), pick(ROOMS)];
    const holder = loadSavedRoom(shared, roomId)?.joinedAs;
    if (who !== null) {
      takeOverEarlier(history, who, step === 0);
      visit(earlier(who), who, roomId);
    } else if (holder !== ANN && holder !== BEN) visit(forAll, null, roomId);
  }
  if (random() < 0.5) takeOverEarlier(history, BEN, false, Math.floor(random() * 6));
}
