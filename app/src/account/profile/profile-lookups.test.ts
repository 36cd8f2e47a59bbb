/*
 * Drives ProfileLookups, and in the last test PublicProfileLookup, with a relay pool and a clock
 * that the test moves by hand. While no batch is running, `want` subscribes before it returns: the
 * fake pool notes the authors in `asked` and puts a new `answer` in place, which delivers events
 * and then the end of stored ones. The queue closes a batch in a microtask and starts the next
 * from a timer, so tests that need a later batch or a delayed change must await `clock.pass`. The
 * events carry real signatures because remembered and cached ones are verified.
 */
import { expect, test } from 'vitest';
import type { Filter, NostrEvent } from '../../../../lib/nostr/event.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { type CachedProfile, type ProfileLookupNeeds, ProfileLookups } from './profile-lookups.ts';
import type { ProfilePool } from './profile-queue.ts';
import { PublicProfileLookup } from './public-profile-lookup.ts';

const clock = createFakeClock();
const NOW = clock.nowMs() / 1000;
const [ANN, BOB] = [1, 2].map((digit) => new Uint8Array(32).fill(digit)) as [Uint8Array, Uint8Array];
/**
 * A string goes in as it is, so that broken JSON can be signed too; an object is serialised first.
 */
const profile = (content: object | string, { at = NOW, by = ANN, kind = 0 } = {}) =>
  signEvent(
    { kind, created_at: at, tags: [], content: typeof content === 'string' ? content : JSON.stringify(content) },
    by,
  );
const ann = profile({ name: 'Ann' }).pubkey;

/** A relay pool that answers by hand. */
function setUp(needs: Partial<ProfileLookupNeeds> = {}) {
  // `NOW` was read from a different fake clock, so the times in these tests hold only if both
  // clocks start at the same moment.
  const clock = createFakeClock();
  const asked: string[][] = [];
  let changes = 0;
  // Does nothing until the first subscription replaces it, and then belongs to the latest one.
  let answer: (events: readonly NostrEvent[], isAnswer?: boolean) => void = () => {};
  let readEvidence: 'confirmed' | undefined;
  const pool = {
    health: () => [{ url: 'wss://a.example/', read: true, write: true, state: 'connected', readEvidence }],
    subscribe([filter]: readonly Filter[], onEvent: (event: NostrEvent) => void, onStoredEnd: () => void) {
      asked.push([...(filter?.authors ?? [])]);
      let open = true;
      answer = (events, isAnswer = true) => {
        for (const event of events) if (open) onEvent(event);
        // Set before the end is signalled, because the queue reads `health` inside that very call
        // to decide whether the batch was answered or must be retried.
        readEvidence = isAnswer ? 'confirmed' : undefined;
        onStoredEnd();
      };
      return () => {
        // Events sent after this are dropped, as the queue unsubscribes once a batch is over.
        open = false;
      };
    },
    close() {},
  } as unknown as ProfilePool;
  const all: ProfileLookupNeeds = {
    clock,
    openPool: () => pool,
    checkAddress: async () => true,
    onChange: () => changes++,
    ...needs,
  };
  return {
    clock,
    asked,
    all,
    lookups: new ProfileLookups(all),
    // Wrapped, not passed directly: the variable is reassigned at every subscription, and a bare
    // reference would stay with the empty function.
    answer: (...events: NostrEvent[]) => answer(events),
    stayAway: () => answer([], false),
    changes: () => changes,
  };
}

// Of two events from the same second the smaller id wins. So `larger` is taken, `Old` is refused,
// `smaller` replaces `larger`, and `larger` is refused when it comes again. `Soon` is 61 seconds
// ahead, one more than the 60 allowed. That leaves two changes.
test('the newest profile holds, whatever order they come in', () => {
  const { lookups, answer, changes } = setUp();
  lookups.want([ann]);
  const twins = [profile({ name: 'One' }), profile({ name: 'Two' })].sort((a, b) => (a.id < b.id ? -1 : 1));
  const [smaller, larger] = twins as [NostrEvent, NostrEvent];
  answer(
    larger,
    profile({ name: 'Old' }, { at: NOW - 1 }),
    smaller,
    larger,
    profile({ name: 'Soon' }, { at: NOW + 61 }),
  );
  expect(lookups.get(ann)?.name).toBe(JSON.parse(smaller.content).name);
  expect(changes()).toBe(2);
});

test.each<[string, object | string, object | null]>([
  ['the display name comes first', { display_name: ' Ann  Lee ', name: 'ann' }, { name: 'Ann Lee', picture: null }],
  ['a blank one does not count', { display_name: ' \u200b ', name: 'ann' }, { name: 'ann' }],
  ['a long name is cut', { name: 'x'.repeat(40) }, { name: 'x'.repeat(32) }],
  [
    'a picture is an address of the web',
    { picture: ' HTTPS://a.example/a.png ' },
    { picture: 'HTTPS://a.example/a.png' },
  ],
  ['and no other address', { picture: 'javascript:alert(1)' }, { name: null, picture: null }],
  ['a list says nothing', '["Ann"]', null],
  ['half a text says nothing', '{"name":', null],
])('%s', (_, content, shown) => {
  const { lookups } = setUp();
  lookups.remember(profile(content));
  // Only the fields a row names are compared, so a row can leave out those it is not about.
  if (shown) expect(lookups.get(ann)).toMatchObject(shown);
  else expect(lookups.get(ann)).toBeNull();
});

// 100 people make batches of 48, 48 and 4. The second `want` adds nobody, since the first has
// claimed them all. An empty answer still counts as an answer, so nobody is retried in the minute
// that follows.
test('a long list of people is asked for in batches, each person once', async () => {
  const { lookups, clock, asked, answer } = setUp();
  const people = Array.from({ length: 100 }, (_, index) => index.toString(16).padStart(64, '0'));
  lookups.want(people);
  lookups.want(people);
  for (const length of [48, 48, 4]) {
    expect(asked.at(-1)).toHaveLength(length);
    answer();
    await clock.pass(999);
    // At 999 ms the queue is still waiting; the next millisecond completes the pause of 1,000 and
    // lets the following batch go.
    expect(asked.at(-1)).toHaveLength(length);
    await clock.pass(1);
  }
  await clock.pass(60_000);
  expect(asked.flat()).toEqual(people);
});

// The first failure is retried after 1,000 ms and the second after 5,000. The third has no pause
// left, so Ann moves to the unanswered and the last minute brings no request.
test('when no relay answers people are asked for three times, and again once the network is back', async () => {
  const { lookups, clock, asked, answer, stayAway } = setUp();
  lookups.want([ann]);
  for (const pause of [1_000, 5_000, 60_000]) {
    stayAway();
    await clock.pass(pause);
  }
  expect(asked).toEqual([[ann], [ann], [ann]]);
  // Has no effect, as Ann is still claimed; the fourth request comes from `askAgain` alone.
  lookups.want([ann]);
  lookups.askAgain();
  expect(asked).toHaveLength(4);
  answer(profile({ name: 'Ann' }));
  await clock.pass(60_000);
  // Ann was answered, so nobody is left to ask about and the count stays at four.
  lookups.askAgain();
  expect(lookups.get(ann)?.name).toBe('Ann');
  expect(asked).toHaveLength(4);
});

// The forged event is newer than Ann's real one and would replace it, were its signature not
// checked. Ann's fresh copy takes her off the list, while Bob's older one shows but is still asked
// about.
test('a profile that was kept shows at once, and a fresh one spares the relays', async () => {
  const kept: CachedProfile[] = [
    { event: profile({ name: 'Ann' }), fresh: true },
    { event: profile({ name: 'Bob' }, { by: BOB }), fresh: false },
    { event: { ...profile({ name: 'Forged' }, { at: NOW + 1 }), sig: '0'.repeat(128) }, fresh: true },
  ];
  const learnt: string[] = [];
  const cache = { read: () => kept, keep: (event: NostrEvent) => void learnt.push(event.content) };
  const { lookups, clock, asked, answer, changes } = setUp({ cache });
  const bob = kept[1]?.event.pubkey ?? '';
  lookups.want([ann, bob]);
  expect([lookups.get(ann)?.name, lookups.get(bob)?.name]).toEqual(['Ann', 'Bob']);
  // No change is reported yet: `want` puts that off to a microtask, because its caller may be in
  // the middle of drawing.
  expect([asked, changes()]).toEqual([[[bob]], 0]);
  await clock.pass(0);
  expect(changes()).toBe(1);
  answer(profile({ name: 'Bobby' }, { by: BOB, at: NOW + 1 }));
  // Only what the relay sent is kept; profiles read from the cache are not written back to it.
  expect(learnt).toEqual(['{"name":"Bobby"}']);
});

test('an address shows once its domain has confirmed it for the profile that stands', async () => {
  const confirm: ((isTheirs: boolean) => void)[] = [];
  const checkAddress = () => new Promise<boolean>((resolve) => confirm.push(resolve));
  const { lookups, clock } = setUp({ checkAddress });
  lookups.remember(profile({ nip05: 'ann@a.example' }));
  expect(confirm).toHaveLength(0);
  // Switching checks on starts one for the profile already known, which fills `confirm[0]`; the
  // newer profile below fills `confirm[1]`.
  lookups.setNip05Automatic(true);
  lookups.remember(profile({ nip05: 'ann@b.example' }, { at: NOW + 1 }));
  // This yes is for the profile that has been replaced meanwhile, so it must not put an address on
  // the new one.
  confirm[0]?.(true);
  await clock.pass(0);
  expect(lookups.get(ann)?.nip05).toBeNull();
  confirm[1]?.(true);
  await clock.pass(0);
  expect(lookups.get(ann)?.nip05).toBe('ann@b.example');
});

test('paused, nothing is shown or asked for; switched off, everything is forgotten', () => {
  const { lookups, asked, answer } = setUp();
  lookups.want([ann]);
  answer(profile({ name: 'Ann' }));
  lookups.pause();
  lookups.want([ann]);
  expect([lookups.get(ann), asked.length]).toEqual([null, 1]);
  lookups.resume();
  expect(lookups.get(ann)?.name).toBe('Ann');
  // Switching off clears the known profiles, the claims and the busy mark. That is why Ann can be
  // wanted again and is asked for at once, without the pause between batches.
  lookups.setEnabled(false);
  lookups.setEnabled(true);
  expect(lookups.get(ann)).toBeNull();
  lookups.want([ann]);
  expect(asked).toHaveLength(2);
});

test('one person is followed at a time', () => {
  // Takes the needs and not the ready `lookups`, because PublicProfileLookup makes its own
  // ProfileLookups for the person selected.
  const { all, asked, answer } = setUp();
  const own = new PublicProfileLookup(all);
  own.select(ann);
  answer(profile({ name: 'Ann' }));
  own.select(ann);
  expect(own.get(ann)?.name).toBe('Ann');
  own.select(null);
  expect([own.get(ann), asked]).toEqual([null, [[ann]]]);
});
