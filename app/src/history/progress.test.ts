/*
 * Checks that recovery windows move back through time without losing events. One table tests a
 * single step, and the other tests press repeatedly against a relay played by an array of seconds.
 * `press` takes the windows of the press before and returns the new ones, so each test carries the
 * progress along by itself.
 */
import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { importHistoryFromRelays } from './import.ts';
import {
  advanceRecoveryWindows,
  type RecoveryWindow,
  recoveryWindowRequest,
  recoveryWindows,
  skipRead,
  WINDOW_SECONDS,
} from './progress.ts';

const T = 1_767_225_600;
const DAY = 86_400;
const RELAY = 'wss://relay.example/';
const ANN = publicKeyOf(new Uint8Array(32).fill(1));
const begin: RecoveryWindow = { relay: RELAY, class: 'authored', until: T, read: [] };

// Without a cursor, a complete answer moves to the start of the request, 30 days back. A limited
// one whose cursor is still T moves to T - 1, so that a run cannot stand still on one second. The
// last three rows brought no usable answer and stay.
test.each([
  ['complete', undefined, T - WINDOW_SECONDS],
  ['complete', T - 500, T - 500],
  ['limited', T - 500, T - 500],
  ['limited', T, T - 1],
  ['timeout', undefined, T],
  ['closed', T - 500, T],
  ['unavailable', undefined, T],
] as const)('after a "%s" answer down to %s, a window stands at %s', (terminal, cursor, until) => {
  const request = recoveryWindowRequest(ANN, begin);
  // An undefined cursor spreads nothing, so the key is absent from the receipt.
  const receipt = { relay: RELAY, request, terminal, startedAt: T, ...(cursor && { cursor }) };
  expect(advanceRecoveryWindows([begin], [receipt])).toMatchObject([{ until }]);
});

/** One press, as a run does it, on a relay that gives so many events at once. */
async function press(windows: readonly RecoveryWindow[], seconds: readonly number[], now: number, most: number) {
  const found = new Set<number>();
  // `recoveryWindows` starts at `now` again and uses only the saved stretches, not the saved
  // `until`.
  let [window = begin] = recoveryWindows({ windows }, [RELAY], now).filter((each) => each.class === 'authored');
  for (let left = WINDOW_SECONDS; left > 0 && window.until > 0; ) {
    // The jump comes before the request, so `from.until` already lies behind what was read before.
    const from = skipRead(window);
    window = from;
    await importHistoryFromRelays({
      relays: [RELAY],
      requests: [recoveryWindowRequest(ANN, from, left)],
      now: () => now,
      // Both ends are inclusive and the newest come first. The answer says "complete" even when
      // `most` has cut it short.
      async read(_relay, { since = 0, until = 0, kinds: [kind = 0] = [] }) {
        const held = seconds.map((created_at, index) => ({ id: `${index}`, created_at, kind, pubkey: ANN, tags: [] }));
        const wanted = held.filter(({ created_at }) => created_at >= since && created_at <= until);
        const page = wanted.sort((a, b) => b.created_at - a.created_at).slice(0, most);
        return { events: page as unknown as NostrEvent[], terminal: 'complete' };
      },
      async take({ receipt, events }) {
        for (const event of events) found.add(event.created_at);
        window = advanceRecoveryWindows([window], [receipt])[0] ?? window;
        return true;
      },
    });
    // Counted from `from`, so jumped stretches use up none of the 30 days.
    left -= from.until - window.until;
  }
  return { found, windows: [window] };
}

test('nothing is missing, however often or seldom the person brings their history home', async () => {
  // A fixed seed gives the same numbers in every test run, so a failure can be repeated. The
  // products stay small enough to be exact in a double.
  let seed = 7;
  const random = () => {
    seed = (seed * 16_807) % 2_147_483_647;
    return seed / 2_147_483_647;
  };
  for (let run = 0; run < 40; run++) {
    const seconds = Array.from({ length: 400 }, () => T - Math.floor(random() * 200 * DAY));
    const most = 20 + Math.floor(random() * 200);
    const all = new Set<number>();
    let windows: readonly RecoveryWindow[] = [];
    // Starts in the middle of the 200 days, so there are events still to come as well as old ones.
    let now = T - 100 * DAY;
    for (let presses = 0; presses < 14; presses++) {
      // what is dated later is not there yet
      const held = seconds.filter((second) => second <= now);
      const pressed = await press(windows, held, now, most);
      for (const second of pressed.found) all.add(second);
      windows = pressed.windows;
      // Up to 40 days pass between presses, more than the 30 that one press reads. Gaps arise that
      // later presses have to fill.
      now = Math.min(T, now + Math.floor(random() * 40 * DAY));
    }
    expect(all).toEqual(new Set(seconds));
    // Stretches that touch are joined, so the list stays short however many presses there were.
    expect(windows[0]?.read.length).toBeLessThan(4);
  }
});

test('what is written after the clock was ahead comes home as well', async () => {
  // This leaves a stretch up to T + 18 days. At T + 10 days it ends in the future and is dropped,
  // otherwise the event at T + 5 days would be jumped over.
  const { windows } = await press([], [], T + 20 * DAY, 500);
  const { found } = await press(windows, [T + 5 * DAY], T + 10 * DAY, 500);
  expect(found).toEqual(new Set([T + 5 * DAY]));
});

test('a press begins with what is new, and then goes on where the last one ended', async () => {
  const first = await press([], [], T, 500);
  // The stretch ends two days before T, because wraps with such dates may still arrive.
  expect(first.windows).toMatchObject([{ until: T - 30 * DAY, read: [[T - 30 * DAY, T - 2 * DAY]] }]);
  // The second press reads 4 days down to T - 2 days, jumps to T - 30 days and spends the other 26
  // there, which reaches T - 40 days. The event at T - 3 days lies in the jumped stretch and is
  // not fetched.
  const seconds = [T + DAY, T - 3 * DAY, T - 40 * DAY];
  const { found } = await press(first.windows, seconds, T + 2 * DAY, 500);
  expect(found).toEqual(new Set([T + DAY, T - 40 * DAY]));
});
