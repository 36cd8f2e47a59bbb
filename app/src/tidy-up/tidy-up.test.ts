/*
 * Runs the tidy-up of a room against two fake relays and checks which events each is asked to
 * delete, which local steps run and in which order. setUp makes the relays, a fake clock and a
 * default run whose local steps write their names into `done`. A test fills the stores with keep,
 * bends a relay through isSilent, limits or lies, and then calls tidyUp. Relays, clock and `done`
 * last as long as one setUp, so a second tidyUp in the same test goes on from what the first one
 * left.
 */
import type { Event } from 'nostr-tools/core';
import { expect, test } from 'vitest';
import { buildDeliveryReceipt } from '../../../lib/chat/delivery-receipt.ts';
import { sealChatMessage } from '../../../lib/chat/envelope.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { createBoundedReader } from '../../../lib/deletion/bounded-reader.ts';
import { tidyUpDeletion } from '../../../lib/deletion/deletion-request.ts';
import { createDeletionWriter } from '../../../lib/deletion/deletion-writer.ts';
import { pause } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { type Filter, type NostrEvent, signEvent } from '../../../lib/nostr/event.ts';
import { RelayFailure } from '../../../lib/nostr/relay-client.ts';
import { createDeviceCredential } from '../../../lib/room/credentials/device-credential.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { deriveRoom } from '../../../lib/room/room-keys.ts';
import { EventStore } from '../../../testing/event-store.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { FileDeletionReport } from '../files/deleting/delete-files.ts';
import { type TidyUpRun, tidyUpRoom } from './run-tidy-up.ts';
import { tidyUpSummary } from './tidy-up-texts.ts';

/**
 * Fixed bytes give the same keys in each run. The cast is needed because map gives an array of
 * unknown length, which could not be taken apart into four certain values.
 */
const [deviceSk, linkSk, accountSk, benSk] = [1, 2, 3, 4].map((digit) => new Uint8Array(32).fill(digit)) as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const [GOOD, BAD] = ['wss://good.example/', 'wss://bad.example/'];
const { roomId, roomKey } = deriveRoom(new Uint8Array(32).fill(7));
const stream = { id: roomId, key: roomKey };
const INVITATION = 'ab'.repeat(32);
const HOUR = 3_600_000;

/** Relays that give at most 100 events at once, and do as they are told to with the rest. */
function setUp() {
  const clock = createFakeClock();
  // Events carry their time in seconds, while the clock counts in milliseconds.
  const now = () => clock.nowMs() / 1000;
  const open = (url: string) => ({
    url,
    store: new EventStore(now),
    isSilent: false,
    /** It refuses as many requests for coming too fast. */
    limits: 0,
    /** What it adds to each answer. */
    lies: [] as NostrEvent[],
    requests: [] as NostrEvent[],
  });
  const relays = { [GOOD]: open(GOOD), [BAD]: open(BAD) };
  // Gives the same object that the test holds as `good` or `bad`, so a switch turned there takes
  // effect at the next request.
  const at = (url: string) => relays[url] as ReturnType<typeof open>;
  const { signal } = createLife();
  const pool = {
    async query(url: string, filters: readonly Filter[]) {
      const { store, isSilent, lies } = at(url);
      if (isSilent) return { events: [], complete: false };
      // The cut comes after the search, so a long history takes several questions: 320 events need
      // at least four answers. Lies are added after the cut and pass no filter.
      const found = store.find(filters as unknown as Parameters<EventStore['find']>[0]).slice(0, 100);
      return { events: [...(found as NostrEvent[]), ...lies], complete: true };
    },
    async publishQuietly(url: string, event: NostrEvent) {
      const relay = at(url);
      if (relay.isSilent) throw new RelayFailure('connect-failed');
      // With limits at 2, two requests are refused and the third is taken. The count then goes on
      // below zero, which refuses nothing. Infinity stays Infinity when lowered, so such a relay
      // refuses until a test sets the number anew.
      if (relay.limits-- > 0) throw new RelayFailure('refused', 'rate-limited: too fast');
      // Only requests that were taken are listed here; refused ones leave no trace. Adding one to
      // the store also makes it act on the deletion, which is why tests can look at what is left.
      relay.requests.push(event);
      relay.store.add(event as Event);
    },
  };
  const done: string[] = [];
  const does = (what: string) => async () => void done.push(what);
  // Defaults for a run that nothing holds up. A test passes just what differs, and that wins
  // because it is spread last.
  const run: Omit<TidyUpRun, 'reader' | 'writer'> = {
    now,
    roomRelays: [GOOD, BAD],
    deviceKeys: [deviceSk],
    streams: [stream],
    isOver: false,
    leaveOtherTabs: async () => true,
    leaveHere: does('left'),
    settled: async () => {},
    eraseReadable: does('erased'),
    clearKeys: does('cleared'),
    isLastTry: false,
  };
  return {
    clock,
    done,
    does,
    good: at(GOOD),
    bad: at(BAD),
    now,
    keep(events: readonly NostrEvent[], ...where: ReturnType<typeof open>[]) {
      for (const event of events) for (const { store } of where) store.add(event as Event);
    },
    // Starts the run, moves the clock on by an hour and only then waits for the result. Awaiting
    // the run first would hang as soon as it pauses, since nobody would move the clock. Reader and
    // writer are made anew for each call, so a later run cannot lean on what they kept from an
    // earlier one.
    async tidyUp(more: Partial<TidyUpRun> = {}) {
      const needs = { pool, clock, signal };
      const tools = { reader: createBoundedReader(needs), writer: createDeletionWriter(needs) };
      const running = tidyUpRoom({ ...run, ...tools, ...more });
      await clock.pass(HOUR);
      return running;
    },
  };
}

/**
 * Events lie one second apart, the oldest first, so the array itself is the order in which they
 * should be deleted.
 */
const said = (count: number, from: number, by = deviceSk) =>
  Array.from({ length: count }, (_, index) =>
    signEvent({ kind: KINDS.CHAT, created_at: from + index, tags: [['d', roomId]], content: '' }, by),
  );
/**
 * The ids that deletion requests name, in the order in which they were sent. Duplicates stay, so
 * comparing with a plain list also shows that nothing was asked for twice.
 */
const named = (requests: readonly NostrEvent[]) =>
  requests.flatMap(({ tags }) => tags.filter(([name]) => name === 'e').map(([, id]) => id));

test('of a long chat everything is deleted, the oldest first, and only then the keys go', async () => {
  const { good, bad, now, keep, done, tidyUp } = setUp();
  // 320 is more than the 300 that one request may name here, so each relay needs at least two
  // requests.
  const own = said(320, now() - 5000);
  const bens = said(3, now() - 5000, benSk);
  keep([...own, ...bens], good, bad);
  bad.limits = 2;
  const { steps, localRetained } = await tidyUp();
  expect([localRetained, done]).toEqual([undefined, ['left', 'erased', 'cleared']]);
  for (const { requests, store } of [good, bad]) {
    // This holds for the relay that refused twice, too: its requests have to be repeated without a
    // gap and without a change of order.
    expect(named(requests)).toEqual(own.map(({ id }) => id));
    expect(Math.max(...requests.map((request) => named([request]).length))).toBeLessThanOrEqual(300);
    // Three are left because they are Ben's. The filter by kind is needed as the deletion requests
    // lie in the same store.
    expect([...store.events.values()].filter(({ kind }) => kind === KINDS.CHAT)).toHaveLength(3);
  }
  // Both relays hold the same 320 events, and the report counts each of them once.
  expect(steps.find(({ id }) => id === 'device')).toMatchObject({ found: 320, unfinished: [] });
});

test('a relay cannot have anything deleted that was not looked for', async () => {
  const { good, now, tidyUp, done } = setUp();
  const record = (kind: number, place: string) =>
    signEvent({ kind, created_at: now(), tags: [['d', place]], content: '' }, accountSk);
  const [profile, position, ofOtherRoom] = [record(0, 'read'), record(30078, 'read'), record(30078, 'other')];
  // The profile would pass ofRoom below, as its tag says 'read', but its kind 0 was not in the
  // filter. The third one fits the filter, yet ofRoom drops it. Only the position passes both.
  good.lies.push(profile, position, ofOtherRoom);
  const account: TidyUpRun['account'] = {
    relays: [GOOD],
    forgetBookmark: async () => true,
    readPositions: {
      filter: { kinds: [30078], authors: [publicKeyOf(accountSk)] },
      ofRoom: async (events) => events.filter(({ tags }) => tags[0]?.[1] === 'read'),
      request: async (events, at) => signEvent(tidyUpDeletion(events, at), accountSk),
    },
  };
  await tidyUp({ account });
  expect(named(good.requests)).toEqual([position.id]);
  expect(done.at(-1)).toBe('cleared');
});

test('a silent relay keeps the keys here and nothing else, until it answers or is no longer waited for', async () => {
  const { good, bad, now, keep, done, tidyUp } = setUp();
  keep(said(3, now() - 100), good, bad);
  bad.isSilent = true;
  const paused = await tidyUp();
  expect(paused.localRetained).toContain('Cleanup can be resumed.');
  const remaining = [`This device’s events (history could not be checked completely): ${BAD}`];
  expect(tidyUpSummary(paused)).toMatchObject({ heading: 'Tidy-up paused', remaining });
  // The relay that answers is finished at once, and the local steps run up to the keys. These stay
  // because a later run still needs them to sign requests for the silent relay.
  expect([named(good.requests).length, done]).toEqual([3, ['left', 'erased']]);
  // The relay is still silent here. The last try alone makes the difference, and nothing is
  // retained.
  expect((await tidyUp({ isLastTry: true })).localRetained).toBeUndefined();

  // it asks for one pause after the other
  bad.isSilent = false;
  // It answers questions again but refuses each request as too fast, however long the run waits,
  // so the keys have to stay once more.
  bad.limits = Number.POSITIVE_INFINITY;
  // The last try above has already written 'cleared'. Emptying the list lets the final check count
  // only what the next two runs do.
  done.length = 0;
  expect((await tidyUp()).localRetained).toBeDefined();
  bad.limits = 0;
  expect(tidyUpSummary(await tidyUp()).heading).toBe('Tidied up');
  expect([named(bad.requests).length, done.filter((each) => each === 'cleared')]).toEqual([3, ['cleared']]);
});

test('while another window stays in the room, nothing is done', async () => {
  const { good, now, keep, done, does, tidyUp } = setUp();
  keep(said(1, now()), good);
  // endRoom is passed along to show that not even this step is reached when another tab stays:
  // 'ended' would turn up in `done`.
  const refused = await tidyUp({ leaveOtherTabs: async () => false, endRoom: does('ended') });
  expect(tidyUpSummary(refused)).toMatchObject({
    heading: 'Nothing was deleted',
    text: expect.stringContaining('Leave the room there or close that tab, then try again.'),
  });
  expect([done, good.requests]).toEqual([[], []]);
});

test('what was still on its way to a slow relay is deleted there, too', async () => {
  const { clock, good, bad, now, keep, tidyUp } = setUp();
  const [own] = said(1, now()) as [NostrEvent];
  keep([own], good);
  // some relays take an event also when they were asked before to delete it
  const arrived = pause(clock, 10_000).then(() => void bad.store.events.set(own.id, own as Event));
  // The bad relay gets its copy ten seconds into the run, just before this promise resolves. A run
  // that looked there only before that moment would leave the message behind.
  await tidyUp({ settled: () => arrived });
  expect([good, bad].map(({ store }) => store.find([{ kinds: [KINDS.CHAT] }]))).toEqual([[], []]);
});

test('files that are still there keep the keys here', async () => {
  const { done, tidyUp } = setUp();
  const files = (change: Partial<FileDeletionReport>) => async () => ({
    found: 2,
    deleted: 2,
    refused: 0,
    pending: 0,
    details: [],
    ...change,
  });
  const fails = async () => {
    throw new Error('The journal is damaged');
  };
  // One file still pending, one refused, and a step that throws all have the same outcome: the
  // keys are retained, and the run itself does not fail.
  for (const deleteFiles of [files({ deleted: 1, pending: 1 }), files({ deleted: 1, refused: 1 }), fails]) {
    expect((await tidyUp({ deleteFiles })).localRetained).toContain('upload records were retained');
  }
  expect(done).not.toContain('cleared');
  expect((await tidyUp({ deleteFiles: files({}) })).localRetained).toBeUndefined();
});

test('a room whose link cannot be deleted now is not ended first', async () => {
  const { good, bad, now, keep, done, does, tidyUp } = setUp();
  const tags = [['d', INVITATION]];
  const invitation = signEvent({ kind: KINDS.GROUP_INVITATION, created_at: now(), tags, content: '' }, linkSk);
  // Both have the same key, kind, time and tags. Just the content tells them apart, so the run has
  // to read it to know which one must stay.
  const [replaced, ended] = ['{"v":1}', '{"v":1,"ended":true}'].map((content) =>
    signEvent({ kind: KINDS.INVITATION_RETIREMENT, created_at: now(), tags, content }, linkSk),
  ) as [NostrEvent, NostrEvent];
  keep([invitation, replaced, ended], good, bad);
  bad.isSilent = true;
  const inviter = { sk: linkSk, invitationId: INVITATION };
  const withEnd = { inviter, endRoom: does('ended') };
  // The silent relay is noticed before anything is changed: no step is reported, no local step has
  // run, and the good relay was asked for nothing.
  expect(await tidyUp(withEnd)).toMatchObject({ steps: [], refused: expect.stringContaining('nothing was deleted') });
  expect([done, good.requests]).toEqual([[], []]);

  // people were told that this one is deleted
  await tidyUp({ inviter, isOver: true });
  // With isOver the run goes ahead although one relay is still silent. The retirements are not
  // named, only the invitation.
  expect(named(good.requests)).toEqual([invitation.id]);

  bad.isSilent = false;
  done.length = 0;
  await tidyUp(withEnd);
  // The end of the room comes before leaving, and the keys go last.
  expect(done).toEqual(['ended', 'left', 'erased', 'cleared']);
  // devices that were away learn from it that the room is over
  expect(good.store.find([{ authors: [publicKeyOf(linkSk)], kinds: [KINDS.INVITATION_RETIREMENT] }])).toEqual([ended]);
});

test('a device deletes its confirmations and hidden messages, each with the key that signed it', async () => {
  const { good, now, keep, tidyUp } = setUp();
  // The device key serves as the identity, too, so one secret key is enough to make a whole
  // participant.
  const credentialOf = (sk: Uint8Array) => {
    const identity = localIdentity(sk);
    return createDeviceCredential({
      identity,
      devicePubkey: publicKeyOf(sk),
      expiresAt: now() + 1000,
      now: now(),
      roomId,
    });
  };
  const receiptBy = async (sk: Uint8Array, index: number) => {
    const credential = await credentialOf(sk);
    return buildDeliveryReceipt(['m1'], { roomId, stream, deviceSk: sk, credential, createdAt: now(), index });
  };
  const hiddenBy = async (sk: Uint8Array) => {
    const [credential, pubkey] = [await credentialOf(sk), publicKeyOf(sk)];
    const message = {
      id: 'm1',
      participant: pubkey,
      device: pubkey,
      credential,
      text: 'Hi',
      sentAt: now() - 10_000_000,
    };
    return sealChatMessage(message, { stream, deviceSk: sk, envelope: 2, roomId });
  };
  // The first two confirm the same message from the same device and differ by their index, so a
  // run that stops after the first index would miss one.
  const [first, second, bens] = await Promise.all([
    receiptBy(deviceSk, 0),
    receiptBy(deviceSk, 1),
    receiptBy(benSk, 0),
  ]);
  const [hidden, bensHidden] = await Promise.all([hiddenBy(deviceSk), hiddenBy(benSk)]);
  keep([first, second, bens, hidden, bensHidden], good);
  await tidyUp({ hiddenIn: [stream] });
  // Sorted on both sides, because the order between confirmations and hidden messages does not
  // matter here.
  expect(named(good.requests).toSorted()).toEqual([first.id, second.id, hidden.id].toSorted());
  // Kind 5 are the deletion requests themselves. What Ben signed lies in the same stream and must
  // survive.
  expect([...good.store.events.values()].filter(({ kind }) => kind !== 5)).toEqual([bens, bensHidden]);
});
