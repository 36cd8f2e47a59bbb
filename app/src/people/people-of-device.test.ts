import { expect, test } from 'vitest';
import { signContactCard } from '../../../lib/contact-cards/contact-card.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import { createLargeRecordStore, type LargeRecords } from '../../../lib/storage/large-records.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createKeptMap } from '../records/kept-map.ts';
import type { Reader } from '../records/records.ts';
import { createBlockedPeople, readBlock } from './blocks.ts';
import { createContactBook, readContact } from './contact-book.ts';
import { createVerifiedPeople, readVerified } from './verified.ts';

/**
 * Secret keys of 32 equal bytes (1, 2 and 3), so the public keys are the same in every run.
 */
const [annSk, benSk, catSk] = [1, 2, 3].map((byte) => new Uint8Array(32).fill(byte)) as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const [ANN, BEN, CAT] = [annSk, benSk, catSk].map(publicKeyOf) as [string, string, string];
/**
 * Part of the store's name, so that no test finds the records of another.
 */
let devices = 0;

/** One account on a device with several windows. */
function setUp() {
  const clock = createFakeClock();
  const store = createLargeRecordStore(`people-${devices++}`);
  const windows = new Set<() => void>();
  async function open<Record>(kind: string, read: Reader<Record>) {
    // Does nothing until the kept map adds its listener. The set holds own, which looks hear up at
    // each call and so reaches the listener that came later.
    let hear = () => {};
    const own = () => hear();
    windows.add(own);
    const kept = createKeptMap({
      records: store.of(ANN, kind),
      read,
      channel: {
        postMessage() {
          // As with a real BroadcastChannel, the window that sends does not hear itself.
          for (const each of windows) if (each !== own) each();
        },
        addEventListener: (_type: string, listener: unknown) => {
          hear = listener as () => void;
        },
      },
    });
    // Tests begin with a map that has read its records.
    await kept.opened;
    return kept;
  }
  return { clock, open, store };
}

test('a person who is blocked in one window is blocked in all, and after a restart', async () => {
  const { clock, open, store } = setUp();
  const [one, other] = [await open('blocks', readBlock), await open('blocks', readBlock)];
  const [blocks, there] = [one, other].map((kept) => createBlockedPeople(ANN, kept, clock)) as [
    ReturnType<typeof createBlockedPeople>,
    ReturnType<typeof createBlockedPeople>,
  ];
  await expect(blocks.block(ANN)).rejects.toThrow('You cannot block yourself.');
  await blocks.block(BEN);
  // A second apart, so that the order of the list can be told: CAT was blocked later and is
  // expected first.
  await clock.pass(1000);
  await blocks.block(CAT);
  // The other window learns of it through the channel and reads in its own time, hence the
  // polling.
  await expect.poll(() => there.list.map(({ pubkey }) => pubkey)).toEqual([CAT, BEN]);
  await there.unblock(CAT);
  await expect.poll(() => blocks.has(CAT)).toBe(false);

  // Written past the kept maps, so the open windows hear nothing of it. These 1999 and BEN make
  // 2000 records, and the window opened next has to read them all, as after a restart.
  await store
    .of(ANN, 'blocks')
    .write(new Map(Array.from({ length: 1999 }, (_, index) => [`${index}`, '{"blockedAt":1}'])));
  const again = createBlockedPeople(ANN, await open('blocks', readBlock), clock);
  expect(again.has(BEN)).toBe(true);
  // With 2000 people the list is full. Blocking BEN once more still works below, since he is on it
  // already and adds nobody.
  await expect(again.block(CAT)).rejects.toThrow('Unblock somebody first.');
  await again.block(BEN);
});

test('a check holds for a key, and warns of another one under its name', async () => {
  const { clock, open } = setUp();
  const verified = createVerifiedPeople(await open('verified', readVerified), clock);
  // The spaces and the capital letter must not matter: "ben" is recognised below as the same name.
  await verified.save(BEN, ' Ben ');
  const verifiedAt = nowSeconds(clock);
  // The check hangs on the key, so BEN stays verified under another name. CAT under BEN's name
  // gets the warning, with the key that was expected, and under a name of her own she is merely
  // unknown.
  expect(verified.statusOf(BEN, 'Benjamin')).toEqual({ status: 'verified', verifiedAt });
  expect(verified.statusOf(CAT, 'ben')).toEqual({ status: 'key-changed', verifiedAt, expected: BEN });
  expect(verified.statusOf(CAT, 'Cat')).toEqual({ status: 'unknown' });
});

test('the newest card of a contact counts', async () => {
  const { clock, open } = setUp();
  const book = createContactBook(await open('cards', readContact), clock);
  // Signed by BEN with the time of the call, so a card made after the clock has moved is the newer
  // one. It lasts 604,800 seconds, which is seven days.
  const card = (name: string) =>
    signContactCard(
      { p: BEN, rz: CAT, ephemeralSecret: catSk, name, relays: [], lifeSeconds: 604_800, now: nowSeconds(clock) },
      async (event) => signEvent(event, benSk),
    );
  const old = await card('Ben');
  await clock.pass(5000);
  // The newer card is stored first, out of a link that carries it after the "#". The older one
  // comes afterwards: it is accepted, yet the name stays Benny.
  expect(await book.storeContactCard(`https://quendle.example/j/#${await card('Benny')}`)).toMatchObject({
    isReplaced: false,
  });
  expect(await book.storeContactCard(old)).toMatchObject({ ok: true, contact: { name: 'Benny' } });
  // Text that is no card gives a result with words to show and does not reject.
  expect(await book.storeContactCard('nothing')).toMatchObject({
    step: 1,
    words: expect.stringContaining('does not decode'),
  });
  expect(book.list.map(({ pubkey, name }) => [pubkey, name])).toEqual([[BEN, 'Benny']]);
  await book.forget(BEN);
  expect(book.find(BEN)).toBeNull();
});

test('a person who is blocked while the list of blocked people is still being read stays blocked', async () => {
  // Holds the resolver of every read, so the test chooses when each one ends and what it found.
  const reads: ((records: ReadonlyMap<string, string>) => void)[] = [];
  const kept = createKeptMap({
    records: {
      all: () => new Promise((resolve) => reads.push(resolve)),
      write: async () => {},
    } as unknown as LargeRecords,
    read: readBlock,
    channel: { postMessage() {}, addEventListener() {} },
  });
  // Set while the first read is still under way. That read then ends with an empty map, as the
  // records were before the block, and must not take BEN away again.
  await kept.set(BEN, { blockedAt: 1 });
  reads[0]?.(new Map());
  // The map has to read a second time before it counts as opened, and this read finds the block.
  await expect.poll(() => reads.length).toBe(2);
  reads[1]?.(new Map([[BEN, '{"blockedAt":1}']]));
  await kept.opened;
  expect([...kept.all.keys()]).toEqual([BEN]);
});
