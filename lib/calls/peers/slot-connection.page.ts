/*
 * Runs pairs of peers against the real engine, with signals carried by a line that can lose,
 * double and delay them. Most tests speed up the clock of the peers while the engine keeps its own
 * pace, so they poll for a state instead of expecting it at a fixed time. Both ends count as
 * together only when their descriptions match, not merely when each is connected. The last tests
 * mix in an earlier version of the peer and random trouble.
 */
import { afterAll, expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import type { Clock } from '../../flow/clock.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import type { CallContext, CallPeerNeeds } from './call-peer.ts';
import { createEarlierPeer } from './earlier-peer-fixture.ts';
import { bytesOf, createPair, fastClock, latest, openMedia } from './peer-fixture.ts';
import { createSlotConnection } from './slot-connection.ts';

/**
 * Opened once and shared by all tests. Closing a peer must therefore leave these tracks running,
 * and they are stopped only after the last test.
 */
const media = await openMedia();
afterAll(() => {
  for (const { track } of media) track.stop();
});

/** Announces no tracks of the far side. */
const create = (context: CallContext, needs: CallPeerNeeds) =>
  createSlotConnection(context, { ...needs, announced: () => new Set(), onSilent() {} });

/**
 * The engine picks a new ufrag whenever it looks for a new path, so the same value means the same
 * path negotiation.
 */
const ufragOf = (description: RTCSessionDescription | null) => /ice-ufrag:(\S+)/.exec(description?.sdp ?? '')?.[1];

/** Whether both ends are on one connection and have nothing left to negotiate. */
function areTogether(one: RTCPeerConnection, other: RTCPeerConnection): boolean {
  // An end can be connected and stable while the other already describes a new path. Comparing
  // what one end says of itself with what the other has heard, in both directions, rules that out.
  const agree = (here: RTCPeerConnection, there: RTCPeerConnection) =>
    here.connectionState === 'connected' &&
    here.signalingState === 'stable' &&
    ufragOf(here.localDescription) === ufragOf(there.remoteDescription);
  return agree(one, other) && agree(other, one);
}

/** Pretends for a while that the connection is down, as far as this end can tell. */
function drop(clock: Clock, connection: RTCPeerConnection): void {
  const changed = () => connection.dispatchEvent(new Event('connectionstatechange'));
  // Hides the engine's own getter behind a property of this one object. It has to be configurable,
  // or it could be neither deleted later nor defined again by a second drop in the meantime.
  Object.defineProperty(connection, 'connectionState', { configurable: true, get: () => 'disconnected' });
  changed();
  // Counted on the test's clock: with one ten times as fast, the 4000 ms last 400 ms. Media keeps
  // flowing meanwhile, since only the reported state changes.
  clock.later(() => {
    Reflect.deleteProperty(connection, 'connectionState');
    changed();
  }, 4000);
}

test('two devices that begin at once are soon connected, and change their tracks without another signal', async () => {
  const { ann, ben } = createPair({ clock: fastClock(1), tracks: media, create });
  ann.peer.begin();
  ben.peer.begin();
  await expect.poll(() => areTogether(latest(ann), latest(ben))).toBe(true);
  // A peer that starts from 0 opens its first connection as number 2. Both stay there because Ann,
  // the polite side by name, adopts Ben's offer of the same number instead of opening a third.
  expect([ann.peer.generation, ben.peer.generation]).toEqual([2, 2]);
  // The screen roles appear although nobody shares a screen, since a connection has a place for
  // each role from the start.
  expect([...ann.seen.keys()].toSorted()).toEqual(['camera', 'mic', 'screen', 'screen-audio']);
  for (const kind of ['audio', 'video']) await expect.poll(() => bytesOf(latest(ben), kind)).toBeGreaterThan(0);

  const offers = () => [...ann.sent, ...ben.sent].filter(({ type }) => type === 'offer').length;
  const before = offers();
  ann.peer.send([]);
  await expect.poll(() => bytesOf(latest(ben), 'video')).toBeGreaterThan(0);
  ann.peer.send(media);
  // The count is a total since the connection began, so only growth beyond this value shows that
  // video is arriving now.
  const bytes = await bytesOf(latest(ben), 'video');
  await expect.poll(() => bytesOf(latest(ben), 'video')).toBeGreaterThan(bytes);
  expect(offers()).toBe(before);

  // Ben reports twice that Ann's camera does not arrive
  const camera = latest(ann).getSenders()[1] as RTCRtpSender;
  const replaced = vi.spyOn(camera, 'replaceTrack');
  // A signal with `peerConn` names both connections. The made-up reports copy its ids, because Ann
  // would not pass on a report that belongs to no connection she has.
  const answer = () => ben.sent.findLast((signal) => signal.peerConn);
  await expect.poll(answer).toBeTruthy();
  const { gen, conn, peerConn } = answer() as CallSignal;
  for (const rx of [{ camera: 'dead' }, { camera: 'dead' }] as const) {
    ann.peer.handleSignal({ type: 'health', gen, conn, peerConn, rx });
  }
  await expect.poll(() => replaced.mock.calls.length).toBe(2);
  // The sender must end up with the camera track again, not empty.
  await expect.poll(() => camera.track?.id).toBe(media.find(({ role }) => role === 'camera')?.track.id);
  ann.peer.close();
  ben.peer.close();
});

test('after a disconnection, both sides look for a new path at once and agree on one, for the same connection', async () => {
  const clock = fastClock(10);
  const { ann, ben } = createPair({ clock, tracks: media, create });
  for (const { peer } of [ann, ben]) peer.begin();
  await expect.poll(() => areTogether(latest(ann), latest(ben))).toBe(true);
  const before = ufragOf(latest(ann).localDescription);
  for (const end of [ann, ben]) drop(clock, latest(end));
  await expect.poll(() => ufragOf(latest(ann).localDescription)).not.toBe(before);
  await expect.poll(() => areTogether(latest(ann), latest(ben))).toBe(true);
  // Still 2, so the new path was found within the same connection and no other was opened.
  expect([ann.peer.generation, ben.peer.generation]).toEqual([2, 2]);
  for (const { peer } of [ann, ben]) peer.close();
});

test('a connection that carries no media is opened anew, and given up when that does not help', async () => {
  const onSilent = vi.fn();
  const { ann, ben } = createPair({
    clock: fastClock(20),
    tracks: [],
    // Only Ann is told to expect a microphone, which Ben never sends. The pair starts on relays by
    // default, so giving up cannot switch to them and goes straight to `onSilent`.
    create: (context, needs) =>
      context.device === 'ann'
        ? createSlotConnection(context, { ...needs, announced: () => new Set(['mic']), onSilent })
        : create(context, needs),
  });
  for (const { peer } of [ann, ben]) peer.begin();
  await expect.poll(() => onSilent).toHaveBeenCalled();
  expect(ann.peer.generation).toBeGreaterThan(2);
  expect(ann.sent.filter(({ restart }) => restart)).not.toEqual([]);
  for (const { peer } of [ann, ben]) peer.close();
});

test('without a direct path, relays are tried after ten seconds, and given up after twenty more', async () => {
  const clock = createFakeClock();
  const { ann, ben, line } = createPair({ clock, tier: 'direct', tracks: media, create });
  // Every signal is lost, so no answer can come and only the time limits decide.
  line.loses = 1;
  ann.failed = vi.fn();
  ann.peer.begin();
  await clock.pass(9999);
  expect(ann.peer.tier).toBe('direct');
  await clock.pass(1);
  // The direct limit of 10,000 ms is reached exactly here. Ann moves to relays with a new
  // connection, so her number goes from 2 to 3, and the 20,000 ms for relays start.
  expect([ann.peer.tier, ann.peer.generation]).toEqual(['turn', 3]);
  await clock.pass(19_999);
  expect(ann.failed).not.toHaveBeenCalled();
  await clock.pass(1);
  expect(ann.failed).toHaveBeenCalledOnce();
  for (const { peer } of [ann, ben]) peer.close();
});

type CreatePeer = typeof create;

/** A device with the present version, and one with another. */
const withEarlier =
  (present: string, createEarlier: CreatePeer): CreatePeer =>
  (context, needs) =>
    context.device === present ? create(context, needs) : createEarlier(context, needs);

/** A device that has called without an answer for a while repeats its call so rarely that the test would not wait for it. */
const RARELY_MS = 5000;

/** Never reaches the time at which it would repeat its call rarely. */
const createEarlierAtOnce: CreatePeer = (context, needs) => {
  const { clock } = context;
  // Drops every timer of 5000 ms or more that the earlier peer sets on this clock, whatever it is
  // for. The returned function does nothing because there is no timer to stop.
  const later: Clock['later'] = (run, milliseconds) =>
    milliseconds < RARELY_MS ? clock.later(run, milliseconds) : () => {};
  return createEarlierPeer({ ...context, clock: { ...clock, later } }, needs);
};

// Both orders are needed because the names decide who is polite: Ann is, Ben is not.
test.each([
  ['ann', 'ben'],
  ['ben', 'ann'],
] as const)('an earlier version hears %s at once, whatever it has tried before', async (present, other) => {
  const clock = fastClock(4);
  const pair = createPair({
    clock,
    // A constant makes each signal take half a millisecond, and lets `line.loses` switch between
    // losing all at 1 and none at 0.
    random: () => 0.5,
    tracks: media,
    create: withEarlier(present, createEarlierAtOnce),
  });
  const { [present]: own, [other]: far, line } = pair;
  const wait = (milliseconds: number) => new Promise<void>((resolve) => void clock.later(resolve, milliseconds));
  const expectTogether = () => expect.poll(() => areTogether(latest(own), latest(far)), { interval: 20 }).toBe(true);
  // it calls every device in the room, more and more rarely
  line.loses = 1;
  far.peer.begin();
  await wait(7300);
  line.loses = 0;
  own.peer.begin();
  await expectTogether();

  // The new peer counts on from the number its predecessor reached, unlike the restarts below,
  // which begin from 0.
  own.beginAnew(own.peer.generation);
  await expectTogether();
  await wait(1500);
  far.beginAnew(); // its program was restarted, and counts from one
  await expectTogether();
  own.beginAnew();
  await expectTogether();
  for (const { peer } of [own, far]) peer.close();
});

/**
 * The remainder of the seed picks the pair: 3 gives two present versions, 1 gives Ann the present
 * one and Ben the earlier, 2 the reverse.
 */
const VERSIONS = [create, ...['ann', 'ben'].map((present) => withEarlier(present, createEarlierPeer))];
const SEEDS = Number(import.meta.env.VITE_SEEDS ?? 8);
/**
 * To repeat a single seed, set VITE_FIRST to it and VITE_SEEDS to 1.
 */
const FIRST = Number(import.meta.env.VITE_FIRST ?? 1);

test.each(Array.from({ length: SEEDS }, (_, index) => FIRST + index))(
  'whatever relays and connections do, two devices that stay on a call find each other (%i)',
  async (seed) => {
    // The line, the peers and the steps below all draw from this one source. Real timing can
    // change the order of the draws, so a seed repeats a run only roughly.
    const random = seededRandom(seed);
    const clock = fastClock(10);
    const wait = (milliseconds: number) => new Promise<void>((resolve) => void clock.later(resolve, milliseconds));
    const version = VERSIONS[seed % VERSIONS.length] as CreatePeer;
    const { ann, ben, line } = createPair({ clock, random, tracks: media, create: version });
    for (const end of [ann, ben]) {
      // A peer that has failed does not recover by itself, so the test starts another after 5
      // seconds, with the number it had reached.
      end.failed = () => void clock.later(() => end.beginAnew(end.peer.generation), 5000);
    }
    // Loss and doubling are drawn separately, so a lost signal can still arrive as its double: 0.3
    // × 0.8, or 24 percent, never arrive. Delays of up to 3 seconds let later signals overtake
    // earlier ones.
    Object.assign(line, { loses: 0.3, doubles: 0.2, delays: 3000 });
    ann.peer.begin();
    if (random() < 0.5) await wait(random() * 3000);
    ben.peer.begin();
    for (let step = 0; step < 8; step++) {
      await wait(random() * 8000);
      const end = random() < 0.5 ? ann : ben;
      const chance = random();
      // The limits add up: 30 percent drop both ends, 20 one end, 15 change the tracks, 15 restart
      // a program, and the remaining 20 report a reconnection.
      if (chance < 0.3) for (const each of [ann, ben]) drop(clock, latest(each));
      else if (chance < 0.5) drop(clock, latest(end));
      else if (chance < 0.65) end.peer.send(random() < 0.5 ? [] : media);
      else if (chance < 0.8)
        end.beginAnew(); // its program has restarted
      else end.peer.reconnected();
    }
    Object.assign(line, { loses: 0, doubles: 0, delays: 100 });
    // A step may have left an end without tracks, and then the wait for more video below would
    // never finish.
    for (const { peer } of [ann, ben]) peer.send(media);
    await expect.poll(() => areTogether(latest(ann), latest(ben))).toBe(true);
    const bytes = await bytesOf(latest(ben), 'video');
    await expect.poll(() => bytesOf(latest(ben), 'video')).toBeGreaterThan(bytes);
    for (const { peer } of [ann, ben]) peer.close();
  },
);
