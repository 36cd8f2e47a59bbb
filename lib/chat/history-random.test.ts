/*
 * Runs a seeded random life of one conversation on a fake clock: four people write, keys change,
 * and relays go away. The fourth person reads in separate visits, between which the disk may be
 * damaged, lost or set back. On the last visit and about six in ten others, two logs open for the
 * reader, one on the disk and one on a copy. What the second shows after one second must also
 * stand in the first once it has settled. `keys` and `past` carry the key changes into the next
 * `open`, and `events` traces a missing text to its relays.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAbsentRelays } from '../../testing/absent-relays.ts';
import { createFakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { seededRandom } from '../../testing/moody-relay.ts';
import { seeds } from '../../testing/seeds.ts';
import { createSlowDisk } from '../../testing/slow-disk.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { PastScope } from '../room/epochs/past-epochs.ts';
import type { ArchivePort } from './archive-port.ts';
import { type ConversationLog, createConversationLog } from './conversation-log.ts';
import { clockAhead, createWriter, DAY, epoch as firstKey, keysOf, roomId, texts } from './conversation-log-fixture.ts';
import { sealChatMessage } from './envelope.ts';

// Vitest moves these calls above the imports, so the log and the fixture load the replacements
// too. Both modules get the same one, so that keys and encryption fit together.
vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const VISITS = 9;
const HOUR_MS = 3_600_000;
/** The time before the reader asks for older messages. */
const FIRST_ANSWER_MS = 1000;
const SETTLED_MS = 30_000;
/** A log holds some more. Its exact end depends on how many of them are invalid. */
const MOST_COMPARED = 300;
/** The largest difference between two clocks. */
const MOST_APART_SECONDS = 600;
/** For this long, a member who has not received a new key may write under the old one. */
const LATE_SECONDS = 250;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test.each(seeds(process.env.HISTORY_FIRST_RUN, 30))(
  'a returning reader finds all messages that a request for everything would have found (%i)',
  async (seed) => {
    // The disk and the pools draw from this sequence too, so a seed repeats its whole run. One
    // draw more or less changes everything after it.
    const random = seededRandom(seed);
    const happens = (chance: number) => random() < chance;
    const clock = createFakeClock(undefined, settleQuickly);
    const { relays, connect, bring } = createAbsentRelays(clock);
    const disk = createSlowDisk(clock, random);
    const people = ['Ann', 'Ben', 'Cat', 'Dan'].map((name, index) => ({
      ...createWriter(clock, index + 2, name, 400 * DAY),
      ahead: (random() - 0.5) * MOST_APART_SECONDS,
    }));
    type Somebody = (typeof people)[number];
    const reader = people[3] as Somebody;
    // The index is 0 to 2, so the reader is never chosen. With a chance of 0 the result is null.
    const oneOf = (chance: number) => (happens(chance) ? people[Math.floor(random() * 3)]?.credential.pubkey : null);
    const events = new Map<string, NostrEvent>();
    let keys = firstKey;
    let past: readonly PastScope[] = [];
    let here: ConversationLog | null = null;
    let [unknown, blocked] = [oneOf(0), oneOf(0)];

    /** Sends the message at once, or within a day when there is a connection again. */
    function write({ credential, deviceSk, ahead }: Somebody): void {
      const sentAt = nowSeconds(clock) + Math.round(ahead);
      const text = `${events.size}`;
      const message = {
        id: text,
        text,
        sentAt,
        credential,
        participant: credential.pubkey,
        device: publicKeyOf(deviceSk),
      };
      const [left] = past;
      // Compares the writer's own clock with the true time of the change. One whose clock is 300
      // seconds behind may thus use the old key until 550 seconds after it.
      const hasNotHeard = left !== undefined && sentAt < left.leftAt + LATE_SECONDS && happens(0.5);
      const event = sealChatMessage(message, { stream: hasNotHeard ? left : keys, deviceSk });
      events.set(text, event);
      const to = relays.filter(() => happens(0.6));
      const late = happens(0.3) ? random() * 23.9 * HOUR_MS : 0;
      // If the draw chose no relay, the first one gets the event, so that no message is lost to
      // everybody.
      clock.later(() => bring(event, to.length > 0 ? to : relays.slice(0, 1)), late);
    }

    async function live(hours: number): Promise<void> {
      const end = clock.nowMs() + hours * HOUR_MS;
      // Busy times have a message every 5 to 25 seconds, so thirty hours would bring about 7200.
      // The chance of 0.005 ends them after about 200 on average, and keys change less often per
      // message.
      const isBusy = happens(0.2);
      while (clock.nowMs() < end) {
        write(people[Math.floor(random() * people.length)] as Somebody);
        await clock.pass(isBusy ? 5000 + random() * 20_000 : random() * 3 * HOUR_MS);
        if (happens(0.05)) relays[0]?.cut();
        if (isBusy && happens(0.005)) return;
        if (!happens(isBusy ? 0.002 : 0.04)) continue;
        // `past` grows before the new keys are made, because its length numbers them: 11, 12 and
        // so on, none twice.
        past = [{ ...keys, leftAt: nowSeconds(clock) }, ...past];
        keys = keysOf(10 + past.length);
        here?.rekey(keys, past);
      }
    }

    function open(archive: ArchivePort, own: Clock) {
      const pool = connect(random);
      const log = createConversationLog({
        transport: pool,
        clock: own,
        archive,
        roomId,
        epoch: keys,
        past,
        reader: reader.credential.pubkey,
        isMember: (participant) => participant !== unknown,
        isBlocked: (participant) => participant === blocked,
      });
      const close = () => {
        log.close();
        pool.close();
      };
      return { log, close };
    }

    /** Whether only relays have it that were away when this device last looked. */
    function isForAnotherDay(text: string): boolean {
      const { id } = events.get(text) as NostrEvent;
      const holders = relays.filter(({ isAway, arrivals }) => !isAway && arrivals.has(id));
      return holders.every(({ missedAt, arrivals }) => missedAt >= (arrivals.get(id) ?? 0));
    }

    for (let visit = 1; visit <= VISITS; visit++) {
      await live(random() * (happens(0.3) ? 150 : 30));
      const isLast = visit === VISITS;
      for (const relay of relays) relay.isAway = !isLast && happens(0.2);
      unknown = oneOf(0.3);
      blocked = isLast ? null : oneOf(0.1);
      const own = clockAhead(clock, (random() - 0.5) * (happens(0.1) ? 6 * DAY : MOST_APART_SECONDS));
      const undo = disk.remember();
      if (happens(0.08)) (happens(0.6) ? disk.damage : disk.lose)();
      // Copied after any damage and before the first log opens, so that both logs start from the
      // same state.
      const copy = disk.copy();
      const mine = open(disk.port, own);
      // Such a visit ends within 1.5 seconds and compares nothing. Later visits have to cope with
      // what it left in the archive.
      if (!isLast && happens(0.4)) {
        await clock.pass(random() * 1500);
      } else {
        const whole = open(copy, own);
        await clock.pass(FIRST_ANSWER_MS);
        const found = texts(whole.log).slice(-MOST_COMPARED);
        whole.close();
        await clock.pass(SETTLED_MS);
        const missing = () => found.filter((text) => !texts(mine.log).includes(text));
        // Until the last visit, a text is excused if no present relay has it, or if those that do
        // received it before the end of a visit they missed.
        expect(missing().filter((text) => !isForAnotherDay(text))).toEqual([]);
        if (isLast) await Promise.all([disk.askAll(), clock.pass(SETTLED_MS)]);
        if (isLast) expect(missing()).toEqual([]);
        else if (happens(0.3)) {
          // Key changes in `live` now reach the open log. It is unset before the log closes, so
          // that no later change is told to a closed one.
          here = mine.log;
          await live(random() * 30);
          here = null;
        }
      }
      // Set at the end of the visit, because events that arrived at an absent relay during it were
      // missed as well.
      for (const relay of relays) if (relay.isAway) relay.missedAt = clock.nowMs();
      mine.close();
      disk.crash();
      if (happens(0.1)) undo();
    }
  },
);
