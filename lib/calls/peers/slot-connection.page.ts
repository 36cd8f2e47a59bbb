import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import type { Clock } from '../../flow/clock.ts';
import type { TrackRole } from '../../room/wire/roster-entry.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import type { CallPeer } from './call-peer.ts';
import type { LocalTrack } from './media-slots.ts';
import { fastClock, openMedia } from './peer-fixture.ts';
import type { RouteTier } from './route-tier.ts';
import { createSlotConnection } from './slot-connection.ts';

let media: readonly LocalTrack[] = [];

beforeAll(async () => {
  media = await openMedia();
});
afterAll(() => {
  for (const { track } of media) track.stop();
});

type End = {
  peer: CallPeer;
  readonly connections: RTCPeerConnection[];
  readonly sent: CallSignal[];
  readonly seen: Map<string, MediaStreamTrack>;
  /** What the far side pretends to send. */
  announced: ReadonlySet<TrackRole>;
  /** The connection cannot be mended. */
  failed: () => void;
  silent: () => void;
};

/** With relays a connection has longer to open, which a busy engine needs while time passes fast. */
function createPair(clock: Clock, random = Math.random, tier: RouteTier = 'turn') {
  const line = { loses: 0, doubles: 0, delays: 1 };
  const create = (name: string): End => ({
    peer: open(name),
    connections: [],
    sent: [],
    seen: new Map(),
    announced: new Set(),
    failed() {},
    silent() {},
  });
  const ends: Record<string, End> = {};

  function open(name: string, generation = 0): CallPeer {
    const far = name === 'ann' ? 'ben' : 'ann';
    const carry = (signal: CallSignal) =>
      clock.later(() => ends[far]?.peer.handleSignal(signal), random() * line.delays);
    return createSlotConnection({
      localDevice: name,
      remoteDevice: far,
      generation,
      tracks: media,
      clock,
      random,
      tier,
      allowRelays() {},
      hasDetour: () => false,
      onRelays() {},
      openConnection() {
        const connection = new RTCPeerConnection({ bundlePolicy: 'max-bundle' });
        ends[name]?.connections.push(connection);
        return connection;
      },
      transmit(signal) {
        ends[name]?.sent.push(signal);
        if (random() >= line.loses) carry(signal);
        if (random() < line.doubles) carry(signal);
      },
      onTrack: (received) => void ends[name]?.seen.set('role' in received ? received.role : '', received.track),
      announced: () => ends[name]?.announced ?? new Set(),
      onConnected() {},
      onSilent: () => ends[name]?.silent(),
      onFailed: () => ends[name]?.failed(),
    });
  }

  const [ann, ben] = [create('ann'), create('ben')];
  Object.assign(ends, { ann, ben });
  return { ann, ben, open, line };
}

const latest = ({ connections }: End) => connections.at(-1) as RTCPeerConnection;
const ufragOf = (description: RTCSessionDescription | null) => /ice-ufrag:(\S+)/.exec(description?.sdp ?? '')?.[1];

/** Both ends of one connection, with nothing left to agree upon. */
function areTogether(one: RTCPeerConnection, other: RTCPeerConnection): boolean {
  const agree = (here: RTCPeerConnection, there: RTCPeerConnection) =>
    here.connectionState === 'connected' &&
    here.signalingState === 'stable' &&
    ufragOf(here.localDescription) === ufragOf(there.remoteDescription);
  return agree(one, other) && agree(other, one);
}

/** Pretends for a while that the line is down, as far as this end can tell. */
function drop(clock: Clock, connection: RTCPeerConnection): void {
  const changed = () => connection.dispatchEvent(new Event('connectionstatechange'));
  Object.defineProperty(connection, 'connectionState', { configurable: true, get: () => 'disconnected' });
  changed();
  clock.later(() => {
    Reflect.deleteProperty(connection, 'connectionState');
    changed();
  }, 4000);
}

async function bytesOf(connection: RTCPeerConnection, kind: string): Promise<number> {
  const stats = [...(await connection.getStats()).values()];
  const inbound = stats.filter((each) => each.type === 'inbound-rtp' && each.kind === kind);
  return inbound.reduce((sum, { bytesReceived }) => sum + bytesReceived, 0);
}

test('two devices that begin at once are soon together, and change what they send without another word', async () => {
  const { ann, ben } = createPair(fastClock(1));
  ann.peer.begin();
  ben.peer.begin();
  await expect.poll(() => areTogether(latest(ann), latest(ben))).toBe(true);
  expect([ann.peer.generation, ben.peer.generation]).toEqual([1, 1]);
  expect([...ann.seen.keys()].toSorted()).toEqual(['camera', 'mic', 'screen', 'screen-audio']);
  for (const kind of ['audio', 'video']) await expect.poll(() => bytesOf(latest(ben), kind)).toBeGreaterThan(0);

  const offers = () => [...ann.sent, ...ben.sent].filter(({ type }) => type === 'offer').length;
  const before = offers();
  ann.peer.send([]);
  await expect.poll(() => bytesOf(latest(ben), 'video')).toBeGreaterThan(0);
  ann.peer.send(media);
  const bytes = await bytesOf(latest(ben), 'video');
  await expect.poll(() => bytesOf(latest(ben), 'video')).toBeGreaterThan(bytes);
  expect(offers()).toBe(before);

  // Ben says twice that Ann's camera does not arrive
  const camera = latest(ann).getSenders()[1] as RTCRtpSender;
  const replaced = vi.spyOn(camera, 'replaceTrack');
  const answer = () => ben.sent.findLast((signal) => signal.peerConn);
  await expect.poll(answer).toBeTruthy();
  const { gen, conn, peerConn } = answer() as CallSignal;
  for (const rx of [{ camera: 'dead' }, { camera: 'dead' }] as const) {
    ann.peer.handleSignal({ type: 'health', gen, conn, peerConn, rx });
  }
  await expect.poll(() => replaced.mock.calls.length).toBe(2);
  await expect.poll(() => camera.track?.id).toBe(media.find(({ role }) => role === 'camera')?.track.id);
  ann.peer.close();
  ben.peer.close();
});

test('when the line drops, both look for a new way at once and agree on one, over the connection that stands', async () => {
  const clock = fastClock(10);
  const { ann, ben } = createPair(clock);
  for (const { peer } of [ann, ben]) peer.begin();
  await expect.poll(() => areTogether(latest(ann), latest(ben))).toBe(true);
  const before = ufragOf(latest(ann).localDescription);
  for (const end of [ann, ben]) drop(clock, latest(end));
  await expect.poll(() => ufragOf(latest(ann).localDescription)).not.toBe(before);
  await expect.poll(() => areTogether(latest(ann), latest(ben))).toBe(true);
  expect([ann.peer.generation, ben.peer.generation]).toEqual([1, 1]);
  for (const { peer } of [ann, ben]) peer.close();
});

test('a connection that stands and carries nothing is opened anew, and given up when that does not help', async () => {
  const { ann, ben } = createPair(fastClock(20));
  ann.silent = vi.fn();
  ann.announced = new Set(['mic']);
  for (const { peer } of [ann, ben]) peer.send([]);
  for (const { peer } of [ann, ben]) peer.begin();
  await expect.poll(() => ann.silent).toHaveBeenCalled();
  expect(ann.peer.generation).toBeGreaterThan(1);
  expect(ann.sent.filter(({ restart }) => restart)).not.toEqual([]);
  for (const { peer } of [ann, ben]) peer.close();
});

test('when there is no direct way, relays are tried after ten seconds, and given up after twenty more', async () => {
  const clock = createFakeClock();
  const { ann, ben, line } = createPair(clock, Math.random, 'direct');
  line.loses = 1;
  ann.failed = vi.fn();
  ann.peer.begin();
  await clock.pass(9999);
  expect(ann.peer.tier).toBe('direct');
  await clock.pass(1);
  expect([ann.peer.tier, ann.peer.generation]).toEqual(['turn', 2]);
  await clock.pass(19_999);
  expect(ann.failed).not.toHaveBeenCalled();
  await clock.pass(1);
  expect(ann.failed).toHaveBeenCalledOnce();
  for (const { peer } of [ann, ben]) peer.close();
});

const SEEDS = Number(import.meta.env.VITE_SEEDS ?? 8);
const FIRST = Number(import.meta.env.VITE_FIRST ?? 1);

test.each(Array.from({ length: SEEDS }, (_, index) => FIRST + index))(
  'whatever relays and lines do, two devices that stay on a call find each other (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const clock = fastClock(10);
    const wait = (milliseconds: number) => new Promise<void>((resolve) => void clock.later(resolve, milliseconds));
    const { ann, ben, open, line } = createPair(clock, random);
    const begin = (name: string, end: End, generation: number) => {
      end.peer.close();
      end.peer = open(name, generation);
      end.peer.begin();
    };
    ann.failed = () => void clock.later(() => begin('ann', ann, ann.peer.generation), 5000);
    ben.failed = () => void clock.later(() => begin('ben', ben, ben.peer.generation), 5000);
    Object.assign(line, { loses: 0.3, doubles: 0.2, delays: 3000 });
    ann.peer.begin();
    if (random() < 0.5) await wait(random() * 3000);
    ben.peer.begin();
    for (let step = 0; step < 8; step++) {
      await wait(random() * 8000);
      const [name, end] = random() < 0.5 ? (['ann', ann] as const) : (['ben', ben] as const);
      const chance = random();
      if (chance < 0.3) for (const each of [ann, ben]) drop(clock, latest(each));
      else if (chance < 0.5) drop(clock, latest(end));
      else if (chance < 0.65) end.peer.send(random() < 0.5 ? [] : media);
      else if (chance < 0.8)
        begin(name, end, 0); // its program has started anew
      else end.peer.reconnected();
    }
    Object.assign(line, { loses: 0, doubles: 0, delays: 100 });
    for (const { peer } of [ann, ben]) peer.send(media);
    try {
      await expect.poll(() => areTogether(latest(ann), latest(ben)), { timeout: 8000 }).toBe(true);
    } catch (error) {
      const show = (end: End) => ({
        n: end.connections.length,
        gen: end.peer.generation,
        conns: end.connections
          .slice(-3)
          .map((c) => [c.connectionState, c.signalingState, ufragOf(c.localDescription), ufragOf(c.remoteDescription)]),
        sent: end.sent
          .slice(-25)
          .map(({ sdp, slots, candidate, candidates, ...rest }) =>
            JSON.stringify({ ...rest, s: !!slots, uf: sdp && /ice-ufrag:(\S+)/.exec(sdp)?.[1] }),
          ),
      });
      console.log(JSON.stringify({ seed, ann: show(ann), ben: show(ben) }, null, 1));
      throw error;
    }
    const bytes = await bytesOf(latest(ben), 'video');
    await expect.poll(() => bytesOf(latest(ben), 'video')).toBeGreaterThan(bytes);
    for (const { peer } of [ann, ben]) peer.close();
  },
);
