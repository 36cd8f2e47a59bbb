import { afterAll, beforeAll, expect, test } from 'vitest';
import { seededRandom } from '../../../testing/moody-relay.ts';
import type { Clock } from '../../flow/clock.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import type { CallPeer } from './call-peer.ts';
import type { LocalTrack } from './media-slots.ts';
import { createNegotiatingPeer } from './negotiating-peer.ts';
import { fastClock, openMedia } from './peer-fixture.ts';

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
  readonly seen: string[];
};

function createPair(clock: Clock, tracks: readonly LocalTrack[], random = Math.random) {
  const line = { loses: 0, doubles: 0, delays: 1 };
  const ends: Record<string, End> = {};
  function open(name: string, generation = 0): CallPeer {
    const far = name === 'ann' ? 'ben' : 'ann';
    const carry = (signal: CallSignal) =>
      clock.later(() => ends[far]?.peer.handleSignal(signal), random() * line.delays);
    return createNegotiatingPeer({
      localDevice: name,
      remoteDevice: far,
      generation,
      tracks,
      clock,
      random,
      tier: 'turn',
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
      onTrack: (received) => void ends[name]?.seen.push('trackId' in received ? received.trackId : ''),
      allowRelays() {},
      hasDetour: () => false,
      onConnected() {},
      onRelays() {},
      onFailed() {
        const end = ends[name];
        if (!end) return;
        end.peer.close();
        end.peer = open(name, end.peer.generation);
        end.peer.begin();
      },
    });
  }
  const create = (name: string): End => ({ peer: open(name), connections: [], sent: [], seen: [] });
  const [ann, ben] = [create('ann'), create('ben')];
  Object.assign(ends, { ann, ben });
  return { ann, ben, open, line };
}

const latest = ({ connections }: End) => connections.at(-1) as RTCPeerConnection;
const isTogether = ({ ann, ben }: { ann: End; ben: End }) =>
  [latest(ann), latest(ben)].every((each) => each.connectionState === 'connected' && each.signalingState === 'stable');

async function bytesOf(end: End, kind: string): Promise<number> {
  const stats = [...(await latest(end).getStats()).values()];
  const inbound = stats.filter((each) => each.type === 'inbound-rtp' && each.kind === kind);
  return inbound.reduce((sum, { bytesReceived }) => sum + bytesReceived, 0);
}

async function carriesBothWays(pair: { ann: End; ben: End }): Promise<void> {
  for (const end of [pair.ann, pair.ben]) {
    for (const kind of ['audio', 'video']) {
      const before = await bytesOf(end, kind);
      await expect.poll(() => bytesOf(end, kind), { message: kind }).toBeGreaterThan(before);
    }
  }
}

test('two that offer at once agree on one offer, and on another one for each track', async () => {
  const pair = createPair(fastClock(1), media);
  const { ann, ben } = pair;
  for (const { peer } of [ann, ben]) peer.begin();
  await expect.poll(() => isTogether(pair)).toBe(true);
  await carriesBothWays(pair);
  // by these the room says what each track is
  expect(ben.seen.toSorted()).toEqual(media.map(({ track }) => track.id).toSorted());

  ann.peer.send(media.filter(({ role }) => role === 'mic'));
  await expect.poll(() => ann.sent.findLast(({ type }) => type === 'offer')?.seq).toBeGreaterThan(1);
  ann.peer.send(media);
  await carriesBothWays(pair);
  expect([ann.connections.length, ben.connections.length]).toEqual([1, 1]);
  for (const { peer } of [ann, ben]) peer.close();
});

test('whoever sends nothing hears the other one, also after that one has begun anew', async () => {
  const pair = createPair(fastClock(1), []);
  const { ann, ben, open } = pair;
  for (const { peer } of [ann, ben]) peer.begin();
  await expect.poll(() => isTogether(pair)).toBe(true);
  ann.peer.close();
  ann.peer = open('ann');
  ann.peer.begin();
  ann.peer.send(media);
  await expect.poll(() => bytesOf(ben, 'video')).toBeGreaterThan(0);
  expect(ben.connections).toHaveLength(2);
  for (const { peer } of [ann, ben]) peer.close();
});

test.each([1, 2, 3, 4, 5])('over relays that lose, double and delay, they come together (%i)', async (seed) => {
  const random = seededRandom(seed);
  const clock = fastClock(10);
  const pair = createPair(clock, media, random);
  const { ann, ben, line } = pair;
  Object.assign(line, { loses: 0.3, doubles: 0.2, delays: 2000 });
  for (const { peer } of [ann, ben]) peer.begin();
  for (let step = 0; step < 4; step++) {
    await new Promise<void>((resolve) => void clock.later(resolve, random() * 6000));
    const { peer } = random() < 0.5 ? ann : ben;
    peer.send(random() < 0.5 ? [] : media);
  }
  for (const { peer } of [ann, ben]) peer.send(media);
  Object.assign(line, { loses: 0, doubles: 0, delays: 100 });
  await expect.poll(() => isTogether(pair)).toBe(true);
  await carriesBothWays(pair);
  for (const { peer } of [ann, ben]) peer.close();
});
