/*
 * Checks the second copy once with a scripted full disk and then with random histories of windows,
 * restarts, lost storage and forgetting. `play` keeps a model beside the code under test: `engine`
 * numbers the changes by place, `copies` is the fake database, and `copied` holds the change
 * behind each copy. At each opening, `keptOf` predicts the records from that model before
 * `bringBack` runs, and the storage must then agree. Random choices come from one seeded source,
 * so a failing seed, named in the message, replays the same history.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { seededRandom } from '../../testing/moody-relay.ts';
import { seeds } from '../../testing/seeds.ts';
import {
  FORGETTING,
  forgetRecords,
  IS_FORGETTING,
  isForgottenAlready,
  type KeptRecords,
  markForgetting,
} from './forget-records.ts';
import { createKeyValueStore, type KeyValueStore } from './key-value-store.ts';
import { type Change, createLateStorage } from './late-storage-fixture.ts';
import { type Copy, type CopyDatabase, createSecondCopy, LAST_FORGETTING } from './second-copy.ts';

const STEPS = 60;
/** Names of records that are not sealed. */
const NAMES = ['room', 'draft', 'pending', 'name'];
const [LAST_NUMBER, MARK] = ['quendle-copy.last-number', 'quendle-copy.complete'];

test('a full disk rejects no change, is reported once, and gets the latest changes later', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const clock = createFakeClock();
  const written: string[] = [];
  let isFull = true;
  const copy = createSecondCopy({
    clock,
    storage: createLateStorage().storage,
    isCopied: () => true,
    mayGo: () => false,
    isFirst: async () => true,
    database: {
      read: async () => new Map(),
      async write(changes) {
        if (isFull) throw new Error('The disk is full.');
        // this change comes while the others are being written
        if (written.length === 0) copy.changed('room', 'three');
        // Reached only when the disk has space, so `written` lists successful batches and no
        // failed attempts.
        written.push([...changes].map(([name, { text }]) => `${name}: ${text}`).join());
      },
      forget: async () => {},
      replaceAll: async () => {},
    },
  });
  const heard: boolean[] = [];
  copy.follow((isStuck) => heard.push(isStuck));
  copy.changed('room', 'one');
  // The writer tries again every 2000 ms, so this minute covers many failures, of which one is
  // logged and told to the listener.
  await clock.pass(60_000);
  copy.changed('room', 'two');
  copy.changed('draft', null);
  await clock.pass(60_000);
  expect([heard, log.mock.calls.length]).toEqual([[true], 1]);
  // A removal that is not yet on the disk loses no contents, so 'draft' with null gives false
  // while 'room' gives true.
  const wouldLose = () => ['room', 'draft'].map((name) => copy.wouldLose((each) => each === name));
  expect(wouldLose()).toEqual([true, false]);

  isFull = false;
  await clock.pass(2000);
  expect(heard).toEqual([true, false]);
  expect(wouldLose()).toEqual([false, false]);
  // 'two' took the place of 'one' in the waiting map, so 'one' is not written. 'three' arrived
  // during the first write; it is a different object from the one written, so it stays waiting and
  // gets a second batch.
  expect(written).toEqual(['room: two,draft: null', 'room: three']);
  log.mockRestore();
});

test('after any history, each start finds the latest version from both stores, and no removed record', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  for (const seed of seeds()) await play(seed);
  log.mockRestore();
});

/**
 * Lets pending promise callbacks run for twelve turns without moving the clock, so a writer that
 * pauses on a full disk stays paused.
 */
const settle = async () => {
  for (let turn = 0; turn < 12; turn++) await null;
};

async function play(seed: number): Promise<void> {
  const random = seededRandom(seed);
  const pick = <T>(values: readonly T[]) => values[Math.floor(random() * values.length)] as T;
  const clock = createFakeClock(1_000_000, settle);
  let step = 0;
  let putBack = 0;
  const [hasOneWindow, clockIsPutBack] = [random() < 0.3, random() < 0.3];

  const engine = createLateStorage();
  const get = (name: string) => engine.storage().getItem(name);
  const copies = new Map<string, Copy>();
  /** The last change of each record that reached the copy. */
  const copied = new Map<string, Change | undefined>();
  const changes = new Map<string, Change | undefined>();
  // The database receives just a name, text and number, so this key leads back to the engine's
  // change, which has the place that the model compares.
  const keyOf = (name: string, { text, number }: Copy) => `${name} ${number} ${text}`;
  /** The place of the last change before this browser forgot everything. */
  let forgotten = 0;
  let isFull = false;
  let windows: { readonly device: KeyValueStore; close(): void }[] = [];

  /** By the number that the copy of this change will have, if there is one. */
  const note = (name: string) =>
    changes.set(keyOf(name, { text: get(name), number: Number(get(LAST_NUMBER)) }), engine.changeOf(name));

  /** The latest version in either store. Without the mark, a record that was removed from storage looks like a lost one. */
  function keptOf(name: string): string | null {
    // Changes up to the place of the last forgetting count as if they had not happened.
    const isKept = (change?: Change) => (change && change.place > forgotten ? change : undefined);
    const [seen, held] = [isKept(engine.changeOf(name)), copied.get(name)];
    const found = seen?.text === null && get(MARK) === null ? undefined : seen;
    // The higher place wins, whatever the numbers say. With storage at place 8 and the copy at
    // place 5, the text in storage is expected, even if it is null.
    return ((found?.place ?? 0) > (held?.place ?? 0) ? found : held)?.text ?? null;
  }

  // `step` moves the time on by 1 ms per step, and each setback takes 5000 ms away: at step 10
  // after one setback, the clock is 4990 ms behind.
  const wrongClock = { ...clock, nowMs: () => clock.nowMs() + step - putBack };

  /** Connects a page to the database. Once `isOpen` returns false, the page can change nothing there. */
  function connect(isOpen: () => boolean): CopyDatabase {
    async function change(run: () => void): Promise<void> {
      await null;
      // A promise that does not settle stops the closed page's code at this point. A rejection
      // would instead let its error handling run on.
      if (!isOpen()) return new Promise(() => {});
      if (isFull) throw new Error('The disk is full.');
      run();
    }
    const update = (each: ReadonlyMap<string, Copy>, run: (name: string, copy: Copy) => void) =>
      change(() => {
        // An equal number must pass too: `forget` hands back the very copy that is stored, with
        // the same number.
        for (const [name, copy] of each) if ((copies.get(name)?.number ?? 0) <= copy.number) run(name, copy);
      });
    return {
      read: async () => new Map(copies),
      write: (written) =>
        update(written, (name, each) => {
          copies.set(name, each);
          copied.set(name, changes.get(keyOf(name, each)));
        }),
      forget: (removed) => update(removed, (name) => copies.delete(name)),
      replaceAll: (next) =>
        change(() => {
          for (const each of [copies, copied]) each.clear();
          for (const [name, each] of next) copies.set(name, each);
          if (next.has(LAST_FORGETTING)) forgotten = engine.place;
        }),
    };
  }

  async function open(isFirst: boolean): Promise<void> {
    let isOpen = true;
    const copy = createSecondCopy({
      storage: engine.storage,
      clock: wrongClock,
      // Removing the forgetting mark goes to the copy, but setting it does not.
      isCopied: (name, text) => NAMES.includes(name) || (name === FORGETTING && text === null),
      mayGo: () => false,
      isFirst: async () => isFirst,
      database: connect(() => isOpen),
    });
    const window = {
      device: createKeyValueStore(engine.storage, null, copy.changed),
      close() {
        isOpen = false;
        windows = windows.filter((each) => each !== window);
      },
    };
    windows.push(window);

    // Must be worked out first, because `bringBack` changes the storage and may write the mark
    // that `keptOf` looks at.
    const kept = NAMES.map(keptOf);
    await copy.bringBack();
    // the page stops here
    if (isMarked()) return;
    expect(NAMES.map(get), `history ${seed}`).toEqual(kept);
    // `bringBack` may have queued records under the current last number. They are noted before
    // that write lands, so that it finds their changes.
    NAMES.forEach(note);
    await settle();
    const inCopy = NAMES.map((name) => copies.get(name)?.text ?? null);
    if (!isFull) expect(inCopy, `the copy in history ${seed}`).toEqual(kept);
  }

  function change(): void {
    const [{ device }, name] = [pick(windows), pick(NAMES)];
    if (random() < 0.7) device.set(name, `${name} ${random()}`);
    else device.remove(name);
    note(name);
  }

  async function openAnother(): Promise<void> {
    if (hasOneWindow) return;
    // a record that only other windows have in memory cannot come back to an emptied storage
    if (get(MARK) === null) {
      // Gives windows that are stuck on a full disk one full pause of 2000 ms, after which they
      // write what they still hold.
      isFull = false;
      await clock.pass(2000);
    }
    await open(false);
  }

  const isMarked = () => get(FORGETTING) === IS_FORGETTING;

  /** Starts a page in the only way that real pages use. */
  async function start(isFirst: boolean): Promise<void> {
    // `close` assigns a new array to `windows`, so this loop goes on over the old one and skips no
    // window.
    for (const window of windows) window.close();
    if (!isMarked()) await open(isFirst);
    // Asked again because `bringBack` can bring the mark back from the copy or leave it in place.
    // Forgetting is then finished before a page opens for good.
    if (!isMarked()) return;
    for (const window of windows) window.close();
    isFull = false;
    await finishForgetting(() => true);
    await open(false);
  }

  async function finishForgetting(isAlive: () => boolean): Promise<void> {
    const records: KeptRecords = { storage: engine.storage, database: connect(isAlive), clock: wrongClock };
    if (await isForgottenAlready(records)) engine.storage().clear();
    else await forgetRecords(records, async () => isAlive() || new Promise(() => {}));
  }

  async function restart(): Promise<void> {
    for (const window of windows) window.close();
    engine.startAgain(clockIsPutBack || random() < 0.8);
    await start(true);
  }

  /** The engine may be killed at any moment of this. */
  async function forget(): Promise<void> {
    isFull = false;
    const [{ device }, latest] = [pick(windows), engine.place];
    // From 0 to 39 turns. At 0, the forgetting is cut off before its first change to the database.
    let turnsLeft = Math.floor(random() * 40);
    const isAlive = () => turnsLeft > 0;
    const records: KeptRecords = { storage: engine.storage, database: connect(() => true), clock: wrongClock };
    await markForgetting(records, () => device.set(FORGETTING, IS_FORGETTING));
    // In a fifth of the cases the mark is taken away again, and the windows go on as before.
    if (random() < 0.2) {
      device.remove(FORGETTING);
      await settle();
      return;
    }
    for (const window of windows) window.close();
    // Not awaited, because it may hang for good once the turns are used up. The loop below counts
    // them down while it runs.
    void finishForgetting(isAlive);
    for (; turnsLeft > 0; turnsLeft--) await null;
    engine.save(random());
    await restart();
    // However early the cut came, the restart must have completed the forgetting, so it covers at
    // least the changes made before it was asked for.
    expect(forgotten, `history ${seed}`).toBeGreaterThanOrEqual(latest);
  }

  /** Numbers depend on the clock, or on those that a window sees or remembers. The test never takes both away at once. */
  const steps: readonly (readonly [share: number, run: () => unknown])[] = [
    [60, change],
    [10, () => engine.save(random())],
    [5, () => clock.pass(Math.floor(random() * 5000))],
    [5, () => (isFull = !isFull)],
    [2, () => (putBack += clockIsPutBack ? 5000 : 0)],
    [2, () => engine.loseAll(random() < 0.5 || (clockIsPutBack && !hasOneWindow))],
    [4, openAnother],
    [4, () => windows.length > 1 && pick(windows).close()],
    [2, () => engine.save(1)],
    [4, restart],
    [2, () => start(false)],
    [1, forget],
  ];
  // Each step is in the deck as often as its share says: 60 of the 101 entries are changes, and
  // one is `forget`.
  const deck = steps.flatMap(([share, run]) => Array<() => unknown>(share).fill(run));

  // Steps pick from the open windows, so one must exist before the loop. The closing step leaves
  // the last one open.
  await open(true);
  for (; step < STEPS; step++) {
    await pick(deck)();
    // In about three of ten steps, the next one starts while writes are still under way.
    if (random() < 0.7) await settle();
  }
}
