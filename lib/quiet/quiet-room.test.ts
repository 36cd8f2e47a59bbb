/*
 * Plays whole rooms on a fake clock and checks two promises together: relays cannot tell when
 * someone writes, and members still read what was sent. Some tests look at the accepted wraps,
 * their slots and their keys, others at the texts that each person ends up with. The last test
 * plays the same random steps with and without messages and expects identical records from the
 * relay.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { seededRandom } from '../../testing/moody-relay.ts';
import { seeds } from '../../testing/seeds.ts';
import { nowSeconds } from '../flow/clock.ts';
import { signEvent, tagValue } from '../nostr/event.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveRoom } from '../room/room-keys.ts';
import { secret } from '../session/session-fixture.ts';
import { hourOf } from './drop-key-table.ts';
import { type DropKey, deadDropKey, deriveDropKey } from './drop-keys.ts';
import { GIFT_WRAP, openGiftWrap, sealGiftWrap } from './padded-wrap.ts';
import { createRoom, type QuietPerson } from './quiet-fixture.ts';

// Vitest hoists these mocks above the imports, so the fixture and the transport also use the quick
// functions. Both modules are replaced by the same file, which keeps keys and encryption matched.
vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.QUIET_FIRST_RUN, 5);
const STEPS = 15;

const MINUTE_MS = 60_000;
const SLOT_MS = 5 * MINUTE_MS;
const HOUR_MS = 60 * MINUTE_MS;

// warnings about wraps that a relay refused, and about keys that were left
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/**
 * Sorted, so that the tests do not depend on the order in which messages arrive.
 */
const textsOf = (person: QuietPerson) =>
  person
    .here()
    .chat.messages()
    .map(({ text }) => text)
    .toSorted();

test('in a day, relays see one wrap in each slot from each device, and every member reads every message', async () => {
  const { clock, relay, people, posted } = createRoom(['Ann', 'Ben']);
  const [ann] = people as [QuietPerson];
  for (const person of people) await person.comes();
  const words: string[] = [];
  for (let hour = 0; hour < 24; hour++) {
    // Ann changes the key before the words of this hour are written. Events that still waited
    // would be rejected by the change.
    if (hour === 12) await ann.here().rekey({});
    // From hour 15 on nobody writes, so the last nine hours must look the same with decoys alone.
    for (const person of hour < 15 ? people : []) {
      const text = `${person.name}, ${hour}`;
      words.push(text);
      void person.writes(text);
    }
    await clock.pass(HOUR_MS);
  }
  for (const person of people) expect(textsOf(person)).toEqual(words.toSorted());

  const wraps = relay.events.filter(({ kind }) => kind === GIFT_WRAP);
  // One length for all wraps means that messages and decoys cannot be told apart by size.
  expect(new Set(wraps.map(({ content }) => content.length)).size).toBe(1);
  // No key is used twice, neither by messages nor by decoys.
  expect(new Set(posted.map(({ to }) => to)).size).toBe(wraps.length);
  for (const index of people.keys()) {
    const slots = posted.filter(({ by }) => by === index).map(({ slot }) => slot);
    // Each slot must follow the one before, so a gap fails here just like a second wrap in one
    // slot.
    expect(slots).toEqual(slots.map((_, at) => (slots[0] ?? 0) + at));
    // A day has 24 * 12 = 288 slots, and at least 287 must be filled. This leaves room for one at
    // the edge.
    expect(slots.length).toBeGreaterThan(24 * 12 - 2);
  }
});

/** All keys to which a member can send in this hour and the next. */
function dropsOf(person: QuietPerson, now: number): readonly DropKey[] {
  // Derived from the room's first secret, so after a rekey these are still the keys of the
  // previous one.
  const material = deadDropKey(deriveRoom(secret).roomKey);
  return [hourOf(now), hourOf(now) + 1].flatMap((hour) =>
    Array.from({ length: 16 }, (_, counter) => deriveDropKey(material, hour, person.pubkey, counter)),
  );
}
/**
 * Takes the same arguments as dropsOf and keeps only the public keys, to compare with the tags of
 * wraps.
 */
const keysOf = (...whose: Parameters<typeof dropsOf>) => dropsOf(...whose).map(({ publicKey }) => publicKey);

test.each(['rubbish', 'what they have said before'])(
  'a member cannot silence another one by writing %s to their keys',
  async (what) => {
    const { clock, relay, people } = createRoom(['Ann', 'Ben', 'Mallory']);
    const [ann, ben] = people as [QuietPerson, QuietPerson];
    for (const person of [ann, ben]) await person.comes();
    void ben.writes('Hello');
    await clock.pass(2 * SLOT_MS);
    const now = nowSeconds(clock);
    const rubbish = signEvent({ kind: KINDS.CHAT, created_at: now, tags: [], content: '' }, new Uint8Array(32).fill(9));
    // Decoys go to random keys and match no drop, so the first wrap that can be opened is the one
    // with "Hello".
    const [said] = relay.events.flatMap((wrap) => {
      const drop = dropsOf(ben, now).find(({ publicKey }) => publicKey === tagValue(wrap, 'p'));
      return drop ? openGiftWrap(wrap, drop.secretKey) : [];
    });
    if (!said) throw new Error('Ben has said nothing.');
    // Covers 32 keys: 16 counters in each of two hours. Rubbish is signed by a key that is not
    // Ben's device, and a repeated event counts only at the first place where it was seen, so
    // neither may use up his counters.
    for (const key of keysOf(ben, now)) {
      await relay.connect().publish(sealGiftWrap(what === 'rubbish' ? rubbish : said, key, { now, bucket: 4096 }));
    }
    await clock.pass(1000);
    void ben.writes('I am still here');
    await clock.pass(2 * SLOT_MS);
    // "Hello" is listed once, although the relay got it again at 32 keys.
    expect(textsOf(ann)).toEqual(['Hello', 'I am still here']);
  },
);

test('messages that wait during a removal never leave under the previous key', async () => {
  const { clock, relay, people, posted } = createRoom(['Ann', 'Ben', 'Mallory']);
  const [ann, ben, mallory] = people as [QuietPerson, QuietPerson, QuietPerson];
  for (const person of [ann, ben]) await person.comes();
  // Only gift wraps are refused, so the events that change the key still get through.
  relay.refuse = ({ kind }) => (kind === GIFT_WRAP ? { error: new Error('away') } : null);
  const sent = ben.writes('Not for Mallory');
  // Handles the rejection early. It comes during the rekey, before the expectation below is
  // attached, and would otherwise count as unhandled.
  sent.catch(() => {});
  // the wrap has been made by then, and is tried again until the slot is over
  await clock.pass(2 * SLOT_MS - 20_000);
  await ann.here().rekey({ removed: [mallory.pubkey] });
  await clock.pass(1000);
  await expect(sent).rejects.toThrow('changed its key');
  relay.refuse = () => null;
  await clock.pass(3 * SLOT_MS);
  // Wraps must go on leaving after the change, or the empty list below would prove nothing.
  expect(posted.length).toBeGreaterThan(4);
  expect(posted.filter(({ to = '' }) => keysOf(ben, nowSeconds(clock)).includes(to))).toEqual([]);
});

test('two computers of one person never send to the same key', async () => {
  const { clock, people, posted } = createRoom(['Ann', 'Ben', 'Ben']);
  const [, ...computers] = people;
  for (const person of people) await person.comes();
  await clock.pass(SLOT_MS);
  // The fixture opens both computers with `isPaired: false`, so both choose from counters 0 to 7.
  // Each has to leave out what the other has already used, and 40 messages keep both drawing.
  for (let word = 0; word < 20; word++) for (const computer of computers) void computer.writes(`Word ${word}`);
  await clock.pass(2 * HOUR_MS);
  expect(new Set(posted.map(({ to }) => to)).size).toBe(posted.length);
});

/** Returns what relays saw of the room. */
async function play(seed: number, withWords: boolean): Promise<readonly string[]> {
  // Every step draws the person, the act and the pause from this generator, and writing draws
  // nothing more. So a seed gives the same steps with and without words.
  const random = seededRandom(seed);
  const { clock, relay, people, seen, posted } = createRoom(['Ann', 'Ben', 'Cem']);
  const [ann] = people as [QuietPerson];
  const arrived: string[] = [];
  for (let step = 0; step < STEPS; step++) {
    const person = people[Math.floor(random() * people.length)] as QuietPerson;
    const act = random();
    // The conditions fall through in order. For example, 0.22 is a rekey while Ann is here, but
    // makes the relay refuse wraps while she is away. Only Ann can change the key, as the first
    // person.
    if (act < 0.15) await (person.isHere ? person.goes() : person.comes());
    else if (act < 0.2) await person.dies().then(person.comes);
    else if (act < 0.25 && ann.isHere) await ann.here().rekey({});
    else if (act < 0.35) relay.refuse = ({ kind }) => (kind === GIFT_WRAP ? { error: new Error('away') } : null);
    else if (act < 0.45) relay.refuse = () => null;
    else if (withWords && person.isHere) {
      const text = `${person.name}, ${step}`;
      const noted = () => void arrived.push(text);
      // A message may fail when its writer leaves or the key changes. Only those that resolved
      // count as arrived.
      person.writes(text).then(noted, () => {});
    }
    // Up to 20 minutes, so a step may cross several slots or stay within one.
    await clock.pass(random() * 20 * MINUTE_MS);
  }
  // The relay accepts again and everyone returns, with an hour to catch up, before the results are
  // compared.
  relay.refuse = () => null;
  for (const person of people) await person.comes();
  await clock.pass(HOUR_MS);
  // Other texts may be present too. What must not happen is that an arrived one is missing for
  // someone.
  for (const person of people) expect(textsOf(person)).toEqual(expect.arrayContaining(arrived));
  expect(new Set(posted.map(({ to }) => to)).size).toBe(posted.length);
  // A device sends one wrap in a slot at most, even when it died and came back within that slot.
  expect(new Set(posted.map(({ by, slot }) => `${by} ${slot}`)).size).toBe(posted.length);
  return seen;
}

test('relays see the same whether members send messages or not', async () => {
  for (const run of SEEDS) {
    // The records hold times in milliseconds, connections, shapes and filters, so a wrap that
    // moves by a moment already fails. The label names the seed that repeats the run.
    expect(await play(run, true), `run ${run}`).toEqual(await play(run, false));
  }
});
