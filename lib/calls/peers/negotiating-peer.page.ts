import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { seededRandom } from '../../../testing/moody-relay.ts';
import type { Clock } from '../../flow/clock.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import type { LocalTrack } from './media-slots.ts';
import { createNegotiatingPeer } from './negotiating-peer.ts';
import { bytesOf, createPair, type End, fastClock, latest, openMedia } from './peer-fixture.ts';

const media = await openMedia();
afterAll(() => {
  for (const { track } of media) track.stop();
});

/** Two peers that try until they are connected. */
function createNegotiatingPair(clock: Clock, tracks: readonly LocalTrack[], random = Math.random) {
  const pair = createPair({ clock, random, tracks, create: createNegotiatingPeer });
  for (const end of [pair.ann, pair.ben]) end.failed = () => end.beginAnew(end.peer.generation);
  return pair;
}

const isTogether = ({ ann, ben }: { ann: End; ben: End }) =>
  [latest(ann), latest(ben)].every((each) => each.connectionState === 'connected' && each.signalingState === 'stable');

async function carriesBothWays({ ann, ben }: { ann: End; ben: End }): Promise<void> {
  for (const end of [ann, ben]) {
    for (const kind of ['audio', 'video']) {
      const before = await bytesOf(latest(end), kind);
      await expect.poll(() => bytesOf(latest(end), kind), { message: kind }).toBeGreaterThan(before);
    }
  }
}

test('two sides that offer at once agree on one offer, and on another one for each track', async () => {
  const pair = createNegotiatingPair(fastClock(1), media);
  const { ann, ben } = pair;
  for (const { peer } of [ann, ben]) peer.begin();
  await expect.poll(() => isTogether(pair)).toBe(true);
  await carriesBothWays(pair);
  // the room says by these ids what each track is
  expect([...ben.seen.keys()].toSorted()).toEqual(media.map(({ track }) => track.id).toSorted());

  ann.peer.send(media.filter(({ role }) => role === 'mic'));
  await expect.poll(() => ann.sent.findLast(({ type }) => type === 'offer')?.seq).toBeGreaterThan(1);
  ann.peer.send(media);
  await carriesBothWays(pair);
  expect([ann.connections.length, ben.connections.length]).toEqual([1, 1]);

  // text on a shared screen has to stay sharp
  const canvas = Object.assign(document.createElement('canvas'), { width: 1920, height: 1080 });
  canvas.getContext('2d')?.fillRect(0, 0, 10, 10);
  const [screen] = canvas.captureStream(5).getTracks() as [MediaStreamTrack];
  ann.peer.send([...media, { role: 'screen', track: screen }]);
  const rateOf = () =>
    latest(ann)
      .getSenders()
      .find(({ track }) => track === screen)
      ?.getParameters().encodings[0]?.maxBitrate;
  await expect.poll(rateOf).toBe(4_500_000);
  for (const { peer } of [ann, ben]) peer.close();
});

test('a side that sends nothing hears the other one, also after that one has started anew', async () => {
  const pair = createNegotiatingPair(fastClock(1), []);
  const { ann, ben } = pair;
  for (const { peer } of [ann, ben]) peer.begin();
  await expect.poll(() => isTogether(pair)).toBe(true);
  const ofBefore = [...ann.sent].find(({ type }) => type === 'offer') as CallSignal;
  ann.beginAnew();
  ann.peer.send(media);
  await expect.poll(() => bytesOf(latest(ben), 'video')).toBeGreaterThan(0);
  expect(ben.connections).toHaveLength(2);
  // a late copy of the previous state
  ben.peer.handleSignal(ofBefore);
  const bytes = await bytesOf(latest(ben), 'video');
  await expect.poll(() => bytesOf(latest(ben), 'video')).toBeGreaterThan(bytes);
  expect(ben.connections).toHaveLength(2);
  for (const { peer } of [ann, ben]) peer.close();
});

test('a side that has started anew is seen on the last connection until the next one works', async () => {
  const pair = createNegotiatingPair(fastClock(1), media);
  const { ann, ben, line } = pair;
  for (const { peer } of [ann, ben]) peer.begin();
  await expect.poll(() => isTogether(pair)).toBe(true);
  // an earlier version keeps its connection open as well
  Object.assign(ben.peer, { close() {} });
  const [before] = ann.connections;
  const seen = [...ann.seen.values()];
  line.delays = 100;
  ben.beginAnew();
  await expect.poll(() => ann.connections.length).toBe(2);
  expect([before?.connectionState, [...ann.seen.values()]]).toEqual(['connected', seen]);
  await expect.poll(() => before?.connectionState).toBe('closed');
  expect(isTogether(pair)).toBe(true);
  await expect.poll(() => [...ann.seen.values()].some((track) => seen.includes(track))).toBe(false);
  for (const { peer } of [ann, ben]) peer.close();
  for (const connection of ben.connections) connection.close();
});

test.each([1, 2, 3, 4, 5])('two sides connect over relays that lose, double and delay signals (%i)', async (seed) => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue(); // of signals that came too late
  onTestFinished(() => warned.mockRestore());
  const random = seededRandom(seed);
  const clock = fastClock(10);
  const pair = createNegotiatingPair(clock, media, random);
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

/** Firefox and Safari cannot leave extensions out of an offer. */
function withoutExtensionControl(): void {
  const { prototype } = RTCRtpTransceiver;
  const name = 'setHeaderExtensionsToNegotiate';
  const control = Object.getOwnPropertyDescriptor(prototype, name) as PropertyDescriptor;
  Reflect.deleteProperty(prototype, name);
  onTestFinished(() => void Object.defineProperty(prototype, name, control));
}

test.each([
  ['camera', 'mic', 'can leave extensions out'],
  ['camera', 'mic', 'cannot'],
  ['mic', 'camera', 'can leave extensions out'],
  ['mic', 'camera', 'cannot'],
])('a %s and a %s that are offered at once both arrive, in an engine that %s', async (here, there, engine) => {
  if (engine === 'cannot') withoutExtensionControl();
  const pair = createNegotiatingPair(fastClock(1), []);
  const { ann, ben } = pair;
  ann.peer.send(media.filter(({ role }) => role === here));
  ben.peer.send(media.filter(({ role }) => role === there));
  for (const { peer } of [ann, ben]) peer.begin();
  const kindOf = (role: string) => (role === 'mic' ? 'audio' : 'video');
  await expect.poll(() => bytesOf(latest(ann), kindOf(there))).toBeGreaterThan(0);
  await expect.poll(() => bytesOf(latest(ben), kindOf(here))).toBeGreaterThan(0);
  expect([ann.connections.length, ben.connections.length]).toEqual([engine === 'cannot' ? 2 : 1, 1]);
  for (const { peer } of [ann, ben]) peer.close();
});
