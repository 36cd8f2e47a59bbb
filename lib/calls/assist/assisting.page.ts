/*
 * Runs a whole call of three in a browser, with real peer connections and media but a fake clock
 * and a relay in memory. Ann and Ben are kept from connecting directly, so their media must go
 * through Cem. The test follows the call through forwarding, a second meeting and the end of Cem's
 * help. Along the way it compares the frame keys that the page used, to show that Cem carries
 * frames which it cannot open.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { generateDeviceKeys } from '../../room/credentials/local-identity.ts';
import { deriveMediaKey } from '../../room/room-keys.ts';
import { openSession } from '../../session/session-fixture.ts';
import type { FrameTransformOptions } from '../forwarding/frame-worker.ts';
import { createCallMesh } from '../mesh/call-mesh.ts';
import { openMedia } from '../peers/peer-fixture.ts';
import { createAssisting } from './assisting.ts';

const OFFER = {
  reachability: 'public',
  capacity: { uplinkBps: 10_000_000, peers: 2, perPeerBps: 500_000 },
  relaying: 0,
  maxRelayed: 3,
};

/** Every key with which this page seals or opens frames. */
function watchKeys(): readonly FrameTransformOptions[] {
  const seen: FrameTransformOptions[] = [];
  const { RTCRtpScriptTransform: Before } = globalThis;
  // Replaces the global class for the length of the test. This has to happen before a mesh creates
  // its transforms, or their keys go unrecorded.
  globalThis.RTCRtpScriptTransform = class extends Before {
    constructor(worker: Worker, options: FrameTransformOptions, handedOver?: Transferable[]) {
      // Copies the key, so that the record does not change with the buffer that is handed on.
      if ('key' in options) seen.push({ ...options, key: options.key.slice() });
      super(worker, options, handedOver);
    }
  };
  onTestFinished(() => {
    globalThis.RTCRtpScriptTransform = Before;
  });
  return seen;
}

test('two people who cannot reach each other see and hear each other through a third one, who can do neither', async () => {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const media = await openMedia();
  const keys = watchKeys();
  // Filled once all three have entered, as their device keys do not exist before. Connections look
  // it up when they open, so it must be complete before the call begins.
  const apart = new Set<string>();
  let isWilling = true;

  async function enter(name: string) {
    const { secretKey: deviceSk, pubkey: device } = generateDeviceKeys();
    const session = openSession({ clock, relay }, name, { device: { deviceSk } });
    await session.join();
    const carried: RTCPeerConnection[] = [];
    const mesh = createCallMesh({
      session,
      device,
      deviceSk,
      clock,
      transport: relay.connect(),
      random: Math.random,
      allowRelays() {},
      onChange() {},
      // The pair is kept apart except on the "assist" tier, which leads through the helper.
      // Connections opened without a target device are collected, so that the test can read their
      // statistics.
      openConnection(tier, to = '') {
        const isApart = tier !== 'assist' && apart.has(device) && apart.has(to);
        // without a relay, this connection finds no address
        const connection = new RTCPeerConnection({
          bundlePolicy: 'max-bundle',
          iceTransportPolicy: isApart ? 'relay' : 'all',
        });
        if (!to) carried.push(connection);
        return connection;
      },
      openAssisting: (context, needs) =>
        createAssisting(context, needs, {
          isOffering: () => name === 'Cem',
          // Shared by all three devices and read afresh at each call, so the test can withdraw the
          // help later.
          isWanted: () => isWilling,
          onHelp() {},
        }),
    });
    mesh.publish(media);
    const adverts = media.map(({ role, track }) => ({ role, trackId: track.id }));
    session.calls.advertise(adverts, new Map());
    onTestFinished(async () => {
      mesh.close();
      await session.leave();
    });
    return { session, device, mesh, carried };
  }

  const [ann, ben, cem] = [await enter('Ann'), await enter('Ben'), await enter('Cem')];
  for (const { device } of [ann, ben]) apart.add(device);
  cem.session.calls.offerHelp(OFFER);
  // Uses the same call id each time on purpose: the second meeting must get new frame keys all the
  // same.
  function meet(): void {
    for (const { session } of [ann, ben, cem]) session.calls.setCall({ id: 'a'.repeat(32), since: nowSeconds(clock) });
  }
  meet();

  /** Time passes slowly compared with that of the engine, which has much to do. */
  async function later() {
    await clock.pass(50);
    return [ann.mesh.stateOf(ben.device), ben.mesh.stateOf(ann.device)];
  }
  const isWithCem = ({ mesh }: typeof ann) => mesh.stateOf(cem.device) === 'connected';
  // Both must be connected with Cem before the clock jumps ahead, since the real engine needs its
  // own time for that.
  await expect.poll(async () => (await later()) && [ann, ben].every(isWithCem)).toBe(true);
  await clock.pass(10_000);
  await expect.poll(later).toEqual(['forwarded', 'forwarded']);
  expect(ann.mesh.helperOf(ben.device)).toBe(cem.device);

  const seen = ann.mesh.received().filter(({ device }) => device === ben.device);
  const video = document.createElement('video');
  video.srcObject = new MediaStream(seen.filter(({ role }) => role === 'camera').map(({ track }) => track));
  video.muted = true;
  await video.play();
  // The full camera width shows that Ben's frames were opened and decoded on Ann's side, not
  // merely delivered.
  expect(video.videoWidth).toBe(320);

  // every member can derive the keys of connections to a forwarder
  const lastKey = (wanted: FrameTransformOptions['direction']) =>
    keys.findLast(({ direction, device }) => direction === wanted && device === ann.device);
  const [sealing, opening] = [lastKey('encrypt'), lastKey('decrypt')];
  expect(sealing?.key).toEqual(opening?.key);
  let ofRoom = new Uint8Array();
  // The callback gets the room's key at once, and the returned function is called right away to
  // stop following.
  cem.session.calls.followKey((key) => {
    ofRoom = deriveMediaKey(key, ann.device) as typeof ofRoom;
  })();
  // Cem is a member and can derive this media key from the room's key. If the frames were sealed
  // with it, Cem could open them.
  expect(sealing?.key).not.toEqual(ofRoom);
  async function widths(): Promise<readonly number[]> {
    const stats = await Promise.all(cem.carried.map((connection) => connection.getStats()));
    const inbound = stats.flatMap((report) => [...report.values()].filter(({ type }) => type === 'inbound-rtp'));
    // Reports without a frame width, such as those for sound, drop out.
    return inbound.flatMap(({ frameWidth }) => frameWidth ?? []);
  }
  // Cem's engine can open only frames that it has made itself
  expect(await widths()).toEqual([32, 32]);

  // frames that Cem may have kept do not open in the next meeting, though the member who begins a call chooses its id
  for (const { session } of [ann, ben, cem]) session.calls.setCall(null);
  // Both states must be gone before the next meeting, or the poll after it could pass on what is
  // left of the first.
  await expect.poll(later).toEqual([null, null]);
  meet();
  await expect.poll(async () => (await later()) && [ann, ben].every(isWithCem)).toBe(true);
  await clock.pass(10_000);
  await expect.poll(later).toEqual(['forwarded', 'forwarded']);
  expect(lastKey('encrypt')?.key).toEqual(lastKey('decrypt')?.key);
  // The call id is the same as before, so a key that rested on the id alone would fail here.
  expect(lastKey('encrypt')?.key).not.toEqual(sealing?.key);

  isWilling = false;
  // Changing the flag tells nobody, so the mesh has to look again. Ann and Ben then lose the
  // forwarding and end up as "relaying".
  cem.mesh.follow();
  await expect.poll(later).toEqual(['relaying', 'relaying']);
  for (const { track } of media) track.stop();
});
