/*
 * Runs whole calls between devices that share one relay in memory, with the engine's own peer
 * connections, and checks who ends up connected with whom. A test lets sessions join the room,
 * builds meshes with the same device keys, and then puts the sessions on a call, which the meshes
 * follow. Signals travel sealed through the relay, so results are mostly polled; a fixed wait
 * stands where something must not happen. Older versions are played by a single negotiating peer
 * without a mesh. At the end meshes and peers close before their sessions leave.
 */
import { expect, test, vi } from 'vitest';
import type { FakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay, type MemoryRelay } from '../../../testing/memory-relay.ts';
import { nowSeconds, systemClock } from '../../flow/clock.ts';
import { generateDeviceKeys, localIdentity } from '../../room/credentials/local-identity.ts';
import { ROOM_EVENT_KINDS } from '../../room/kinds.ts';
import { deriveRoom } from '../../room/room-keys.ts';
import { sealRosterEntry } from '../../room/wire/roster-event.ts';
import type { AgentSelf } from '../../session/agent-self.ts';
import { callsAmong } from '../../session/people-view.ts';
import { openSession, secret } from '../../session/session-fixture.ts';
import type { LocalTrack } from '../peers/media-slots.ts';
import { createNegotiatingPeer } from '../peers/negotiating-peer.ts';
import { fastClock, leapingClock, openMedia } from '../peers/peer-fixture.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import { openCallSignal, sealCallSignal } from '../signals/sealed-signal.ts';
import { type CallMesh, type CallMeshNeeds, createCallMesh } from './call-mesh.ts';

const CALL = 'a'.repeat(32);
const POINT = { x: 0.5, y: 1 };
/** On a busy machine too, no device may give up meanwhile, or reach its limits within this time. */
const slowClock = fastClock(0.1);
/**
 * The slots that made-up offers claim to have. Their SDP is only a version line without any media
 * section, so such an offer can never lead to a working connection.
 */
const SLOTS = new Map([
  ['0', 'mic'],
  ['1', 'camera'],
  ['2', 'screen'],
  ['3', 'screen-audio'],
] as const);

test('a call connects the devices that are on it, and no others', async () => {
  const relay = createMemoryRelay();
  const world = { clock: systemClock as FakeClock, relay };
  // Counts the signals of all devices on the relay, also those that a test seals by hand. It is
  // therefore read only before Cid sends his own.
  const signals = () => relay.events.filter(({ kind }) => kind === ROOM_EVENT_KINDS.SIGNAL_WRAP).length;
  const enter = async (name: string) => {
    const { secretKey: deviceSk, pubkey: device } = generateDeviceKeys();
    const session = openSession(world, name, { device: { deviceSk } });
    await session.join();
    // Counts every connection this device has ever opened. It does not go down when one closes, so
    // later checks compare it with an earlier reading.
    let connections = 0;
    const mesh = createCallMesh({
      session,
      device,
      deviceSk,
      transport: relay.connect(),
      clock: slowClock,
      random: Math.random,
      openConnection() {
        connections += 1;
        return new RTCPeerConnection({ bundlePolicy: 'max-bundle' });
      },
      allowRelays() {},
      onChange() {},
    });
    return {
      device,
      mesh,
      participant: session.participant,
      leave: () => session.leave(),
      // Sends a signal with this device's real key but past its mesh, so that a device can say
      // what its own mesh would not send while it is off the call.
      tells(recipient: string, signal: CallSignal) {
        const { roomId } = session;
        const sealing = { roomId, deviceSk, recipient, now: nowSeconds(systemClock) };
        return relay.connect().publish(sealCallSignal(signal, sealing));
      },
      joins: () => session.calls.setCall({ id: CALL, since: nowSeconds(systemClock) }),
      goes: () => session.calls.setCall(null),
      // This has to be a getter: a plain property would keep the 0 from the moment when the device
      // entered.
      get connections() {
        return connections;
      },
    };
  };
  const [ann, ben, cid] = [await enter('Ann'), await enter('Ben'), await enter('Cid')];
  ann.joins();
  // Ann is alone on the call, though all three are in the room. Nothing may happen, and a poll
  // would succeed at once, so the test gives a mistaken connection time to show itself.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect([signals(), ann.connections, ben.connections]).toEqual([0, 0, 0]);

  ben.joins();
  await expect
    .poll(() => [ann.mesh.stateOf(ben.device), ben.mesh.stateOf(ann.device)])
    .toEqual(['connected', 'connected']);
  // Nobody has published a track in this test. The microphone is there as soon as the connection
  // is, because its place belongs to the connection and not to a track.
  expect(ann.mesh.received().map(({ role }) => role)).toContain('mic');
  // relays limit each address: there are an offer, an answer, and two confirmations
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(signals()).toBeLessThanOrEqual(4);

  // Cid is in the room, and not on the call
  const before = ann.connections;
  const seen: unknown[] = [];
  ann.mesh.onAnnotation((annotation, participant) => seen.push([annotation.strokeId, participant]));
  await cid.tells(ann.device, { type: 'offer', sdp: 'v=0', gen: 1, seq: 1, conn: 'c'.repeat(16), slots: SLOTS });
  const stroke = (strokeId: string) => ({ op: 'stroke', shareId: 'screen', strokeId, points: [POINT, POINT] }) as const;
  await cid.tells(ann.device, { type: 'annotation', annotation: stroke('of Cid') });
  // The result is 1 because Ann is the only device that Ben is connected with.
  expect(ben.mesh.publishAnnotation(stroke('of Ben'))).toBe(1);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect([cid.connections, ann.connections, ann.mesh.stateOf(cid.device)]).toEqual([0, before, null]);
  // Cid's stroke was sent before Ben's, so a list with Ben's alone also shows that Cid's was
  // dropped.
  await expect.poll(() => seen).toEqual([['of Ben', ben.participant]]);

  ben.goes();
  await expect.poll(() => ann.mesh.stateOf(ben.device)).toBeNull();
  // Read without a poll: what was received from Ben has to be gone by the time his state is null.
  expect(ann.mesh.received()).toEqual([]);
  ben.joins();
  await expect.poll(() => ann.mesh.stateOf(ben.device)).toBe('connected');
  for (const { mesh, leave } of [ann, ben, cid]) {
    mesh.close();
    await leave();
  }
});

/**
 * Spread into the needs of a mesh. What a test writes after the spread wins, such as its own clock
 * or an openConnection that counts.
 */
const connections = {
  clock: systemClock,
  random: Math.random,
  allowRelays() {},
  openConnection: () => new RTCPeerConnection({ bundlePolicy: 'max-bundle' }),
};

/**
 * Enters the room with a new device each time. Without a key the person is new as well, and
 * passing undefined has the same effect; two calls with the same key give two devices of one
 * person. The result can be spread straight into the needs of a mesh.
 */
async function enterRoom(
  relay: MemoryRelay,
  name: string,
  personSk = generateDeviceKeys().secretKey,
  agent?: AgentSelf,
) {
  const { secretKey: deviceSk, pubkey: device } = generateDeviceKeys();
  const person = { identity: localIdentity(personSk), agent };
  const session = openSession({ clock: systemClock as FakeClock, relay }, name, { device: { deviceSk }, person });
  await session.join();
  return { session, device, deviceSk, transport: relay.connect() };
}

type Entered = Awaited<ReturnType<typeof enterRoom>>;

/** How an older version connects with a device: it describes its one connection anew for each track. */
function createOlderPeer({ session, device, deviceSk, transport }: Entered, recipient: string, tracks: LocalTrack[]) {
  const { roomId } = session;
  const context = { device, clock: systemClock, random: Math.random, allowRelays() {} };
  const peer = createNegotiatingPeer(context, {
    openConnection: connections.openConnection,
    remoteDevice: recipient,
    tracks,
    generation: 0,
    tier: 'direct',
    transmit(signal) {
      void transport.publish(sealCallSignal(signal, { roomId, deviceSk, recipient, now: nowSeconds(systemClock) }));
    },
    hasDetour: () => false,
    onTrack() {},
    onConnected() {},
    onRelays() {},
    onFailed() {},
  });
  // The relay passes on only the wraps addressed to this device. Opening one can yield nothing,
  // and then the peer is not told.
  const stopHearing = transport.subscribe([{ kinds: [ROOM_EVENT_KINDS.SIGNAL_WRAP], '#p': [device] }], (event) => {
    const said = openCallSignal(event, { roomId, deviceSk, now: nowSeconds(systemClock) });
    if (said) peer.handleSignal(said.signal);
  });
  return {
    begin: peer.begin,
    // Hearing stops first, so that no late signal reaches a peer that is already closed.
    close() {
      stopHearing();
      peer.close();
    },
  };
}

test('a device with an older version is connected in that version’s way, whatever its roster entry says', async () => {
  const relay = createMemoryRelay();
  const tracks = [...(await openMedia())];
  const [ann, old] = [await enterRoom(relay, 'Ann'), await enterRoom(relay, 'Old')];
  const mesh = createCallMesh({ ...ann, ...connections, onChange() {} });
  const peer = createOlderPeer(old, ann.device, tracks);
  // The roster entry is written by a session of the present version, while the peer beside it
  // negotiates in the older way. The mesh cannot go by the entry alone and has to learn the truth
  // from the signals.
  old.session.calls.advertise(
    tracks.map(({ role, track }) => ({ role, trackId: track.id })),
    new Map(),
  );
  for (const { session } of [ann, old]) session.calls.setCall({ id: CALL, since: nowSeconds(systemClock) });
  peer.begin();
  await expect.poll(() => mesh.stateOf(old.device)).toBe('connected');
  // Sorted, because the two tracks may arrive in either order.
  await expect
    .poll(() =>
      mesh
        .received()
        .map(({ role }) => role)
        .toSorted(),
    )
    .toEqual(['camera', 'mic']);
  peer.close();
  mesh.close();
  for (const { track } of tracks) track.stop();
  for (const { session } of [ann, old]) await session.leave();
});

test('a device with an older version that has given up on another one connects as soon as that one joins the call', async () => {
  const relay = createMemoryRelay();
  const tracks = [...(await openMedia())];
  const [ann, old] = [await enterRoom(relay, 'Ann'), await enterRoom(relay, 'Old')];
  const { session, device, deviceSk } = old;
  const { roomId, roomKey } = deriveRoom(secret);
  const now = nowSeconds(systemClock);
  // Written by hand instead of through the session, because an older version names no call profile
  // in its entry. Ann's session is expected to read such a device as profile 1.
  const onCall = {
    participant: session.participant,
    device,
    sid: '0'.repeat(8),
    updatedAt: now,
    tracks: [],
    claims: new Map(),
    call: { id: CALL, since: now },
    credential: await session.ensureCredential(),
  };
  await old.transport.publish(sealRosterEntry(onCall, { epoch: { id: roomId, key: roomKey }, deviceSk }));

  await expect.poll(() => session.participants().length).toBe(2);
  // it calls every device in the room, and after a few minutes tries again only every ten
  const peers = new Map<string, ReturnType<typeof createOlderPeer> | 'given up'>([[ann.device, 'given up']]);
  // Plays the older version's bookkeeping. A device that is missing from the list loses its entry,
  // and that is the only way to clear the mark of having given up. As long as Ann's device stays
  // listed, has() is true and no peer begins for it.
  session.onChange((participants) => {
    const devices = participants.flatMap((person) => person.devices).filter((each) => each !== device);
    for (const gone of [...peers.keys()].filter((each) => !devices.includes(each))) peers.delete(gone);
    for (const each of devices) {
      if (peers.has(each)) continue;
      const peer = createOlderPeer(old, each, tracks);
      peers.set(each, peer);
      peer.begin();
    }
  });
  await expect.poll(() => ann.session.participants()[1]?.call?.devices[0]?.callProfile).toBe(1);
  const mesh = createCallMesh({ ...ann, ...connections, onChange() {} });
  // Old forgets that it gave up only when Ann's device has been gone from its list for a moment.
  // This step has to bring that about before she goes on the call; setting the call alone would
  // leave the mark in place.
  await ann.session.calls.comeAnew(CALL);
  ann.session.calls.setCall({ id: CALL, since: now });
  await expect.poll(() => mesh.stateOf(device)).toBe('connected');
  mesh.close();
  // The mark is a plain string among the peers and has nothing to close.
  for (const peer of peers.values()) if (peer !== 'given up') peer.close();
  for (const { track } of tracks) track.stop();
  for (const each of [ann, old]) await each.session.leave();
});

test('two devices that mistake each other’s version finally agree', async () => {
  const relay = createMemoryRelay();
  const [ann, ben] = [await enterRoom(relay, 'Ann'), await enterRoom(relay, 'Ben')];
  const { session } = ben;
  const misled: CallMeshNeeds['session'] = {
    ...session,
    calls: session.calls,
    // Only Ben's view is changed: he takes everyone on a call for profile 1, while Ann sees the
    // real profiles. The two meshes thus start out in different ways, and neither can tell from
    // the roster that the other does.
    participants: () =>
      session.participants().map((each) => {
        const devices = each.call?.devices.map((on) => ({ ...on, callProfile: 1 as const })) ?? [];
        // Someone who is on no call keeps that empty value, so the changed view does not put them
        // on one.
        return { ...each, call: each.call && { ...each.call, devices } };
      }),
  };
  const meshes = [
    createCallMesh({ ...ann, ...connections, onChange() {} }),
    createCallMesh({ ...ben, session: misled, ...connections, onChange() {} }),
  ] as const;
  for (const each of [ann, ben]) each.session.calls.setCall({ id: CALL, since: nowSeconds(systemClock) });
  const areTogether = () => [meshes[0].stateOf(ben.device), meshes[1].stateOf(ann.device)];
  await expect.poll(areTogether).toEqual(['connected', 'connected']);
  // A connection that one side is about to replace would pass the poll above. After a second both
  // must still be connected.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(areTogether()).toEqual(['connected', 'connected']);
  for (const mesh of meshes) mesh.close();
  for (const each of [ann, ben]) await each.session.leave();
});

test('a member cannot use up the engine’s connections', async () => {
  const relay = createMemoryRelay();
  const [ann, ben, eve] = [await enterRoom(relay, 'Ann'), await enterRoom(relay, 'Ben'), await enterRoom(relay, 'Eve')];
  // Opens real connections and counts them, those with Ben included.
  const openConnection = vi.fn(connections.openConnection);
  const mesh = createCallMesh({ ...ann, ...connections, clock: slowClock, openConnection, onChange() {} });
  const ofBen = createCallMesh({ ...ben, ...connections, clock: slowClock, onChange() {} });
  // Eve has to be on the call, since signals of someone outside it lead to no connection at all.
  // She has no mesh, so nothing but the offers below comes from her device.
  for (const { session } of [ann, ben, eve]) session.calls.setCall({ id: CALL, since: nowSeconds(systemClock) });
  await expect.poll(() => mesh.stateOf(ben.device)).toBe('connected');

  const sealing = { roomId: ann.session.roomId, deviceSk: eve.deviceSk, recipient: ann.device };
  // Each offer has a higher generation and a new connection id, so none can be dismissed as a
  // repetition. Generation 26, for example, gives 1a with fourteen zeros before it.
  for (let gen = 1; gen <= 100; gen++) {
    const offer = {
      type: 'offer',
      sdp: 'v=0',
      gen,
      seq: 1,
      conn: gen.toString(16).padStart(16, '0'),
      slots: SLOTS,
    } as const;
    await eve.transport.publish(sealCallSignal(offer, { ...sealing, now: nowSeconds(systemClock) }));
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  // The limit covers the connection with Ben and whatever was tried with Eve, so a hundred offers
  // must not cost one connection each.
  expect(openConnection.mock.calls.length).toBeLessThan(30);
  expect(mesh.stateOf(ben.device)).toBe('connected');
  for (const each of [mesh, ofBen]) each.close();
  for (const { session } of [ann, ben, eve]) await session.leave();
});

test('a member who begins another call interrupts no one who follows there, and is soon alone when no one does', async () => {
  const relay = createMemoryRelay();
  const [ann, ben] = [await enterRoom(relay, 'Ann'), await enterRoom(relay, 'Ben')];
  const openConnection = vi.fn(connections.openConnection);
  const clock = leapingClock();
  const mesh = createCallMesh({ ...ann, ...connections, clock, openConnection, onChange() {} });
  const ofBen = createCallMesh({ ...ben, ...connections, clock, onChange() {} });
  const goes = ({ session }: typeof ann, id: string) => session.calls.setCall({ id, since: nowSeconds(systemClock) });
  for (const each of [ann, ben]) goes(each, CALL);
  await expect.poll(() => [mesh.stateOf(ben.device), ofBen.stateOf(ann.device)]).toEqual(['connected', 'connected']);
  const { length } = openConnection.mock.calls;
  // Ann moves first, and for 200 ms the two are on different calls before Ben follows. The
  // connection has to outlast that gap on both sides, three times over.
  for (const id of ['b', 'c', 'd']) {
    for (const each of [ann, ben]) {
      goes(each, id.repeat(32));
      await new Promise((resolve) => setTimeout(resolve, 200));
      expect([mesh.stateOf(ben.device), ofBen.stateOf(ann.device)]).toEqual(['connected', 'connected']);
    }
  }
  // Being connected at each check would also fit a quick reconnection. The unchanged count shows
  // that Ann kept the one she had.
  expect(openConnection).toHaveBeenCalledTimes(length);
  goes(ann, CALL);
  // Each poll moves the clock of both meshes on, so the time they allow for following passes
  // without a real wait. Ben stays on the last call, and so no one follows Ann back.
  async function statesLater() {
    await clock.leap(5);
    return [mesh.stateOf(ben.device), ofBen.stateOf(ann.device)];
  }
  await expect.poll(statesLater).toEqual([null, null]);
  for (const each of [mesh, ofBen]) each.close();
  for (const { session } of [ann, ben]) await session.leave();
});

test('a person is not cut off when their other device begins a call before it learns of theirs', async () => {
  const relay = createMemoryRelay();
  const { secretKey: annSk } = generateDeviceKeys();
  // The same key makes these two devices of one person. The phone gets no mesh, as only its roster
  // entry matters here.
  const [laptop, phone] = [await enterRoom(relay, 'Ann', annSk), await enterRoom(relay, 'Ann', annSk)];
  const ben = await enterRoom(relay, 'Ben');
  const clock = leapingClock();
  const meshes = [laptop, ben].map((each) => createCallMesh({ ...each, ...connections, clock, onChange() {} }));
  const [, ofBen] = meshes as [CallMesh, CallMesh];
  // Read once, so that the starts of the calls differ by exactly the seconds added below and each
  // later call of the phone is clearly the newer one.
  const now = nowSeconds(systemClock);
  const goes = ({ session }: typeof ben, id: string, since = now) => session.calls.setCall({ id, since });
  for (const each of [laptop, ben]) goes(each, CALL);
  await expect.poll(() => ofBen.stateOf(laptop.device)).toBe('connected');

  /** The phone goes on a call, and Ben hears of it. */
  async function phoneGoes(id: string, since: number): Promise<void> {
    goes(phone, id, since);
    const callOfAnn = () => ben.session.participants().find(({ devices }) => devices.includes(phone.device))?.call;
    // Ben sees one call for Ann, the one begun last. On the first call it lists laptop and phone,
    // so 2 devices; on another it lists the phone alone, and the laptop seems to have left.
    await expect.poll(() => [callOfAnn()?.id, callOfAnn()?.devices.length]).toEqual([id, id === CALL ? 2 : 1]);
  }
  for (const [id, since] of [
    ['b'.repeat(32), now + 1],
    [CALL, now + 2],
  ] as const) {
    await phoneGoes(id, since);
    // The first leap passes while the laptop seems to be away, the second after the phone has come
    // back to its call. Together they make 30, more than the 25 that end the connection below, so
    // the time away must not add up across a return.
    await clock.leap(15);
    expect(ofBen.stateOf(laptop.device)).toBe('connected');
  }

  // a member who stays away may have left, and must not hear the call for ever
  await phoneGoes('c'.repeat(32), now + 3);
  await clock.leap(20);
  expect(ofBen.stateOf(laptop.device)).toBe('connected');
  // This brings the absence to 25, after 20 was still tolerated. The limit therefore lies between
  // the two.
  await clock.leap(5);
  expect(ofBen.stateOf(laptop.device)).toBeNull();
  for (const mesh of meshes) mesh.close();
  for (const { session } of [laptop, phone, ben]) await session.leave();
});

test('an agent in the room hears the people who allow it, as long as they do, and does not keep a call open', async () => {
  const relay = createMemoryRelay();
  const tracks = [...(await openMedia())];
  const people = [await enterRoom(relay, 'Ann'), await enterRoom(relay, 'Ben'), await enterRoom(relay, 'Cid')];
  const [ann] = people as [Entered];
  const robin = await enterRoom(relay, 'Robin', undefined, {});
  // The order below looks into this set whenever it is asked, so emptying it later withdraws the
  // permission.
  const letting = new Set([ann.device]);
  const meshes = people.map((person) => {
    const order = { agentsHear: () => letting.has(person.device), isSpeaker: () => false, writers: () => [] };
    const mesh = createCallMesh({ ...person, ...connections, order, onChange() {} });
    mesh.publish(tracks);
    return mesh;
  });
  // Robin has one older peer for each person and gives them no tracks: it only listens.
  const ears = people.map(({ device }) => createOlderPeer(robin, device, []));
  for (const { begin } of ears) begin();
  const now = nowSeconds(systemClock);
  for (const { session } of [...people, robin]) session.calls.setCall({ id: CALL, since: now });

  const heardFrom = () => meshes.map((mesh) => mesh.stateOf(robin.device));
  await expect.poll(heardFrom).toEqual(['connected', null, null]);
  letting.clear();
  // Emptying the set notifies no one. The mesh has to be told to look again, and it drops Robin at
  // once, as the check without a poll shows.
  meshes[0]?.follow();
  expect(heardFrom()).toEqual([null, null, null]);

  const callHeardOf = () => callsAmong(robin.session.participants()).map(({ participants }) => participants.length);
  // Four are on the call, but Robin as an agent is not counted.
  await expect.poll(callHeardOf).toEqual([3]);
  for (const { session } of people) session.calls.setCall(null);
  // Robin never leaves the call itself, and still the list is empty once the three people have
  // gone.
  await expect.poll(callHeardOf).toEqual([]);
  for (const each of [...meshes, ...ears]) each.close();
  for (const { track } of tracks) track.stop();
  for (const { session } of [...people, robin]) await session.leave();
});
