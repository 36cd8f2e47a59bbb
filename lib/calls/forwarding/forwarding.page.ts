/*
 * Runs calls through a forwarder in a real browser, with real peer connections and media but a
 * fake clock and an in-memory relay. The setup builds a small forwarder out of a negotiating peer:
 * it answers Ann's signals and sends her Ben's camera, sealed as Ben would seal it. It returns
 * only once Ann has given up the direct way to Ben and is trying the forwarder. The tests then
 * poll her mesh, and check that she falls back to relays when the forwarder is silent, no longer
 * allowed, or reported as not working.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { generateDeviceKeys } from '../../room/credentials/local-identity.ts';
import { ROOM_EVENT_KINDS } from '../../room/kinds.ts';
import { openSession } from '../../session/session-fixture.ts';
import { type CallMeshNeeds, createCallMesh } from '../mesh/call-mesh.ts';
import type { CallPeer } from '../peers/call-peer.ts';
import { createNegotiatingPeer } from '../peers/negotiating-peer.ts';
import { openMedia } from '../peers/peer-fixture.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import { openCallSignal, sealCallSignal } from '../signals/sealed-signal.ts';
import { createFrameProtection } from './frame-protection.ts';

const openWorker = () => new Worker(new URL('./frame-worker-start.ts', import.meta.url), { type: 'module' });

/** Ann is on a call with Cid, and with Ben, who cannot be reached directly. Dan is in the room, and names a forwarder. */
async function setUp({ answers = true } = {}) {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const enter = async (name: string) => {
    const { secretKey: deviceSk, pubkey: device } = generateDeviceKeys();
    const session = openSession({ clock, relay }, name, { device: { deviceSk } });
    await session.join();
    onTestFinished(() => session.leave());
    return { session, device, deviceSk, transport: relay.connect() };
  };
  const [ann, ben, cid] = [await enter('Ann'), await enter('Ben'), await enter('Cid')];
  const forwarder = generateDeviceKeys();
  // The first set is what Ann publishes, the second is Ben's camera, which the forwarder sends in
  // his place.
  const [media, camera] = [await openMedia(), (await openMedia()).filter(({ role }) => role === 'camera')];
  const dan = await enter('Dan');
  await dan.session.descriptors.offer({ forwarders: [{ url: 'wss://one.example/', pubkey: forwarder.pubkey }] });
  // Ann gives a forwarded track only to a device that announces its trackId, so Ben has to
  // advertise the ids of the very tracks that the forwarder sends.
  const adverts = camera.map(({ role, track }) => ({ role, trackId: track.id }));
  ben.session.calls.advertise(adverts, new Map());

  const { roomId } = ann.session;
  // The secret key decides who the sender is, so the same function speaks to Ann for the forwarder
  // and for Ben.
  const say = (signal: CallSignal, deviceSk: Uint8Array) =>
    void relay
      .connect()
      .publish(sealCallSignal(signal, { roomId, deviceSk, recipient: ann.device, now: nowSeconds(clock) }));

  // forwards the media that Ben has sealed
  const protection = createFrameProtection(openWorker);
  // The keys come from Ben's session, so Ann can open these media as his.
  ben.session.calls.followKey(protection.rekey);
  const connections: RTCPeerConnection[] = [];
  let passing: CallPeer | null = null;
  const context = { device: forwarder.pubkey, clock, random: Math.random, allowRelays() {} };
  const openPassing = () =>
    createNegotiatingPeer(context, {
      remoteDevice: ann.device,
      tracks: camera,
      generation: 0,
      tier: 'turn',
      // Seen from the forwarder, Ann is an ordinary remote device, and these callbacks have
      // nothing to do here.
      hasDetour: () => false,
      onTrack() {},
      onConnected() {},
      onRelays() {},
      onFailed() {},
      openConnection() {
        connections.push(new RTCPeerConnection({ bundlePolicy: 'max-bundle' }));
        return connections.at(-1) as RTCPeerConnection;
      },
      // with the room's key it could see what Ann has sealed, and nothing else
      seal: ({ sender, receiver }) =>
        protection.protectSender(sender, ben.device) && protection.protectReceiver(receiver, ann.device),
      transmit: (signal) => say(signal, forwarder.secretKey),
    });
  relay.connect().subscribe([{ kinds: [ROOM_EVENT_KINDS.SIGNAL_WRAP], '#p': [forwarder.pubkey] }], (event) => {
    const opening = { roomId, deviceSk: forwarder.secretKey, now: nowSeconds(clock) };
    const said = openCallSignal(event, opening);
    // With answers set to false the forwarder hears Ann's offer but stays silent, as one that is
    // down would.
    if (said?.from !== ann.device || !answers) return;
    // The peer is created at Ann's first signal, and the same one handles those that follow.
    passing ??= openPassing();
    passing.handleSignal(said.signal);
  });

  // The participants method below reads both of these at each call, so a test can change who is in
  // the room after the mesh was created.
  let hasProgram = false;
  let isBlocked = (_participant: string) => false;
  const session: CallMeshNeeds['session'] = {
    ...ann.session,
    participants() {
      const here = ann.session.participants().filter(({ participant }) => !isBlocked(participant));
      return hasProgram
        ? [...here, { ...here[0], participant: 'b'.repeat(64), agent: true } as (typeof here)[0]]
        : here;
    },
  };
  const connecting = {
    clock,
    random: Math.random,
    allowRelays() {},
    onChange() {},
    openConnection: () => new RTCPeerConnection({ bundlePolicy: 'max-bundle' }),
  };
  const mesh = createCallMesh({ ...ann, session, ...connecting });
  // Ben gets no mesh. Nothing answers Ann's direct offers to him, which is what makes him
  // unreachable.
  const cidsMesh = createCallMesh({ ...cid, ...connecting });
  /** Time passes slowly compared with that of the engine, which has much to do. */
  async function later(device = ben.device) {
    // Each poll also moves the fake clock on by 50 ms, so that timers keep running while the
    // browser works.
    await clock.pass(50);
    return mesh.stateOf(device);
  }
  const call = { id: 'a'.repeat(32), since: nowSeconds(clock) };
  for (const each of [ann, cid]) each.session.calls.setCall(call);
  // Cid has to be connected before Ben joins the call, because the large steps of the clock below
  // would leave the browser no time to connect them.
  await expect.poll(() => later(cid.device)).toBe('connected');
  ben.session.calls.setCall(call);
  // The direct way must still be tried after 9,999 ms, and be given up by 11,000 ms.
  await clock.pass(9999);
  expect(mesh.stateOf(ben.device)).toBe('connecting');
  await clock.pass(1001);
  expect(mesh.stateOf(ben.device)).toBe('forwarding');
  onTestFinished(() => {
    for (const each of [mesh, cidsMesh]) each.close();
    passing?.close();
    protection.close();
    for (const { track } of [...media, ...camera]) track.stop();
  });
  return {
    clock,
    later,
    state: () => mesh.stateOf(ben.device),
    stateOfCid: () => mesh.stateOf(cid.device),
    seen: () => mesh.received().filter(({ device }) => device === ben.device),
    benSays: (signal: CallSignal) => say(signal, ben.deviceSk),
    publish: () => mesh.publish(media),
    async changeCamera() {
      mesh.publish(media.filter(({ role }) => role === 'mic'));
      await clock.pass(100);
      // A clone has an id of its own, so the camera counts as a new track, while the microphone
      // stays the same. The pause before it makes the removal and the addition two separate
      // changes.
      mesh.publish(media.map(({ role, track }) => ({ role, track: role === 'mic' ? track : track.clone() })));
      await clock.pass(100);
    },
    places: () =>
      connections
        .at(-1)
        ?.getTransceivers()
        .map(({ mid }) => mid) ?? [],
    async sealedPictures() {
      // The forwarder decodes a frame only after opening it with Ann's key, so a growing count
      // shows that her pictures arrive and were sealed as hers.
      const stats = [...((await connections.at(-1)?.getStats())?.values() ?? [])];
      return stats.find(({ type, kind }) => type === 'inbound-rtp' && kind === 'video')?.framesDecoded ?? 0;
    },
    blockDan() {
      isBlocked = (participant) => participant === dan.session.participant;
      // Changing the flag tells the mesh nothing by itself. Publishing again gives it a reason to
      // look at the participants.
      mesh.publish(media);
    },
    programComes() {
      hasProgram = true;
      mesh.publish(media);
    },
  };
}

test('a member who cannot be reached directly is seen through a forwarder, which can see nothing itself', async () => {
  const { state, stateOfCid, later, seen, publish, changeCamera, places, sealedPictures, programComes } = await setUp();
  await expect.poll(() => later()).toBe('forwarded');
  // The forwarder serves only the device without a direct way, so the connection to Cid must stay
  // as it was.
  expect(stateOfCid()).toBe('connected');
  expect(seen().map(({ role }) => role)).toEqual(['camera']);
  const video = document.createElement('video');
  video.srcObject = new MediaStream([seen()[0]?.track as MediaStreamTrack]);
  video.muted = true;
  await video.play();
  // The picture has a size only if frames were decoded, so Ann has opened what was sealed as
  // Ben's.
  expect(video.videoWidth).toBeGreaterThan(0);

  // Until here Ann has only received. From now on she sends as well, over the same forwarder.
  publish();
  await expect.poll(sealedPictures).toBeGreaterThan(5);
  // a description that grows with each change would soon be too long for relays
  for (let change = 0; change < 3; change++) {
    const before = places();
    await changeCamera();
    // New mids show that the change was negotiated. The equal count below shows that the old
    // places were used again instead of new ones being added.
    await expect.poll(places).not.toEqual(before);
    await expect.poll(sealedPictures).toBeGreaterThan(5);
    expect(places()).toHaveLength(before.length);
  }

  // programs hear no member without permission, there neither
  programComes();
  // Ann has tracks of her own and a program is present, so the forwarder is given up at once, and
  // Ben's forwarded camera goes with it.
  expect([state(), seen()]).toEqual(['relaying', []]);
});

test('a device leaves the forwarder when the member who named it is blocked', async () => {
  const { later, state, blockDan } = await setUp();
  await expect.poll(() => later()).toBe('forwarded');
  // Dan's descriptor is still there, but it no longer counts once he is missing from the
  // participants.
  blockDan();
  expect(state()).toBe('relaying');
});

test('a device that does not connect to the forwarder is reached over relays', async () => {
  const silent = await setUp({ answers: false });
  await silent.clock.pass(8000);
  expect(silent.state()).toBe('relaying');

  const { later, state, benSays } = await setUp();
  await expect.poll(() => later()).toBe('forwarded');
  // An offer from Ben himself with the tier 'turn' says that the forwarder did not work for him.
  // Only type and tier matter to the forwarded peer, so the description need not be usable.
  benSays({ type: 'offer', sdp: 'v=0', gen: 9, seq: 1, conn: 'c'.repeat(16), tier: 'turn' });
  await expect.poll(state).toBe('relaying');
});
