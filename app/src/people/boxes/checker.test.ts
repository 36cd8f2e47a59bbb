/*
 * Runs the checker against an in-memory relay and a fake clock, to pin down which signed
 * statements about a box count. `setUp` builds one contact with one box, publishes the keeper's
 * claim and hands out helpers that sign and publish further events. The tests turn the box on, let
 * statements arrive and read the resulting sentence or endpoint. Records live in plain maps that
 * outlast a checker, so a second checker over the same maps plays a restart.
 */
import { expect, test } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { boxClaim, boxStatus, createNodeKey } from '../../../../testing/box.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import type { KeptMap } from '../../records/kept-map.ts';
import { type Contact, type ContactBox, createContactBook } from '../contact-book.ts';
import { type BoxCheck, createBoxChecker } from './checker.ts';

/**
 * Fixed keys keep the events repeatable. The fourth key belongs to nobody in the contact book and
 * signs what must not be believed.
 */
const [benSk, boxSk, stashSk, eveSk] = [1, 2, 3, 4].map((byte) => new Uint8Array(32).fill(byte)) as Uint8Array[] as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const [BEN, BOX, STASH] = [benSk, boxSk, stashSk].map(publicKeyOf) as [string, string, string];
const nodeKey = createNodeKey(new Uint8Array(32).fill(9));
const ENDPOINT = 'wss://box.example/drops';

/**
 * Without a status or name the spread adds nothing, so `boxClaim` falls back to its own defaults.
 * Any difference in these fields gives another event id.
 */
const claim = (now: number, status?: 'active' | 'retired', name?: string) =>
  boxClaim({ keeperSk: benSk, node: BOX, stash: STASH, now, ...(status && { status }), ...(name && { name }) });

/**
 * `all` is the very map that `set` changes, so a record put in beforehand or written later is seen
 * at once.
 */
const keptIn = <Value>(records: Map<string, Value>): KeptMap<Value> => ({
  opened: Promise.resolve(),
  all: records,
  // No change is ever announced from here; the checker has to follow by its own calls.
  onChange: () => () => {},
  async set(key, record) {
    if (record) records.set(key, record);
    else records.delete(key);
  },
});

/** Ann has Ben's card, which names his box. */
async function setUp() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const now = () => nowSeconds(clock);
  // The box below carries this claim's id, so this one event is what the contact card endorses.
  const endorsed = claim(now());
  const box: ContactBox = {
    p: BOX,
    claim: endorsed.id,
    card: nodeKey.signCard(now(), 1).card,
    nodeId: toHex(nodeKey.bytes),
    highestSerial: 1,
    cardExpiresAt: now() + 86_400,
  };
  // The contact holds for a week (604,800 seconds), far longer than any test lets pass. An expired
  // contact would stop the check altogether.
  const contact = {
    rz: BEN,
    eph: BEN,
    relays: [],
    boxes: [box],
    issued: now(),
    expires: now() + 604_800,
    readAt: now(),
  };
  const contacts = new Map<string, Contact>([[BEN, contact]]);
  const book = createContactBook(keptIn(contacts), clock);
  // Shared by every checker that `startAgain` makes; this is what a restart remembers.
  const kept = keptIn(new Map<string, BoxCheck>());
  /** With what was kept, and another relay. */
  const startAgain = (from = createMemoryRelay()) =>
    createBoxChecker(createLife(), {
      kept,
      book,
      clock,
      isBlocked: () => false,
      mayAsk: () => true,
      openPool: () => from.connect() as never,
    });
  const checker = startAgain(relay);
  // Ten milliseconds let the event reach the checker, yet are short enough that two statements in
  // a row can carry the same second.
  const say = async (event: NostrEvent) => {
    await relay.connect().publish(event);
    await clock.pass(10);
  };
  // The pinned card has serial 1 and the counter is raised before use, so the first status carries
  // a card with serial 2 and is newer than the pin.
  let serials = 1;
  const status = (more: readonly string[][] = [], secretKey = boxSk, serial = ++serials) =>
    boxStatus({ boxSk: secretKey, claim: endorsed, nodeKey, now: now(), serial, more });
  // The claim has to be on the relay before a box is turned on, or the checker would report that
  // it was not found.
  await say(endorsed);
  return { clock, box, checker, startAgain, endorsed, say, status, now };
}

test('a box that was turned on proves where messages can be left, for three hours', async () => {
  const { clock, box, checker, say, status } = await setUp();
  expect(checker.messageOf(box)).toBe('Box status is not being checked.');
  await checker.setOn(BEN, box, true);
  // Gives the relay time to answer. Until then the text would still say that the box is being
  // checked.
  await clock.pass(10);
  expect(checker.messageOf(box)).toBe('No current signed box status was found.');
  // Names the right claim and endpoint but is signed with a stranger's key, so it must change
  // nothing.
  await say(status([['drops', 'on', ENDPOINT]], eveSk));
  expect(checker.isVerifiedBox(ENDPOINT)).toBe(false);
  await say(status([['drops', 'on', ENDPOINT]]));
  expect([checker.messageOf(box), checker.isVerifiedBox(ENDPOINT)]).toEqual([
    `Verified message endpoint: ${ENDPOINT}`,
    true,
  ]);
  // 10,800,000 ms are 10,800 seconds, the whole life of a status. At that age it fails the time
  // check, and the regular look at all checks has replaced the text by then.
  await clock.pass(10_800_000);
  expect([checker.isVerifiedBox(ENDPOINT), checker.messageOf(box)]).toEqual([
    false,
    'Box status is not trusted: status is stale or has invalid time/content.',
  ]);
  await checker.setOn(BEN, box, false);
  expect(checker.messageOf(box)).toBe('Box status is not being checked.');
});

test('what contradicts itself, or its keeper, proves nothing', async () => {
  const { clock, box, checker, say, status, now } = await setUp();
  await checker.setOn(BEN, box, true);
  // This status and the next are of one second with different ids, so neither may win.
  await say(status([['drops', 'on', ENDPOINT]]));
  await say(status([['drops', 'off']]));
  expect(checker.messageOf(box)).toBe('Conflicting box status; waiting for a newer statement.');
  // Moves to a later second, so that the next status is newer and ends the conflict.
  await clock.pass(2000);
  await say(status([['drops', 'on', 'http://box.example']]));
  expect(checker.messageOf(box)).toBe('Box status is not trusted: drops endpoint.');
  await clock.pass(2000);
  // The status before it is still there, but a retirement is judged ahead of whatever the box
  // itself says.
  await say(claim(now(), 'retired'));
  expect([checker.messageOf(box), checker.isVerifiedBox(ENDPOINT)]).toEqual([
    'This box’s keeper retired its claim.',
    false,
  ]);
});

test('of two claims of one second neither counts, also after a restart, until the keeper says more', async () => {
  const { clock, box, checker, startAgain, endorsed, say, status, now } = await setUp();
  const conflict = 'Conflicting keeper claims; waiting for a newer statement.';
  await checker.setOn(BEN, box, true);
  await say(status());
  // Same second as the endorsed claim but with a name, hence another id: a rival and not a
  // repetition.
  await say(claim(endorsed.created_at, 'active', 'cellar'));
  expect(checker.messageOf(box)).toBe(conflict);

  // The new relay never gets the rival claim. If the conflict shows up again, it can only come
  // from the kept record.
  const relay = createMemoryRelay();
  const again = startAgain(relay);
  for (const event of [endorsed, status()]) await relay.connect().publish(event);
  await clock.pass(2000);
  expect(again.messageOf(box)).toBe(conflict);
  // A newer claim ends the conflict, but its id is not the one on the contact card, so the box
  // still isn't verified.
  await relay.connect().publish(claim(now()));
  await clock.pass(10);
  expect(again.messageOf(box)).toBe('The box’s claim changed. Ask for a current contact card.');
});

test('no older card of a box counts than the newest that was heard, also once it was turned off and on', async () => {
  const { clock, box, checker, say, status } = await setUp();
  await checker.setOn(BEN, box, true);
  // Serial 5 is above the pinned 1, so the checker passes this card on to the contact book.
  await say(status([], boxSk, 5));
  expect(checker.messageOf(box)).toBe('The box’s drop tier is off.');
  // Turning off deletes the kept record with its last status. The serial survives because it
  // stands in the contact book.
  await checker.setOn(BEN, box, false);
  await checker.setOn(BEN, box, true);
  await clock.pass(2000);
  // The status is newer, but its card has serial 4 after 5 was heard. The `box` passed in still
  // says 1, so this also shows that the book's entry is the one that counts.
  await say(status([], boxSk, 4));
  expect(checker.messageOf(box)).toMatch(/^Box status is not trusted: Tovrel card: .*serial/);
});
