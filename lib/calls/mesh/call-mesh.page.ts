import { expect, test } from 'vitest';
import type { FakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { nowSeconds, systemClock } from '../../flow/clock.ts';
import { generateDeviceKeys } from '../../room/credentials/local-identity.ts';
import { ROOM_EVENT_KINDS } from '../../room/kinds.ts';
import { openSession } from '../../session/session-fixture.ts';
import { sealCallSignal } from '../signals/sealed-signal.ts';
import { createCallMesh } from './call-mesh.ts';

const CALL = 'a'.repeat(32);
const SLOTS = new Map([
  ['0', 'mic'],
  ['1', 'camera'],
  ['2', 'screen'],
  ['3', 'screen-audio'],
] as const);

test('a call connects those who are on it, and nobody else', async () => {
  const relay = createMemoryRelay();
  const world = { clock: systemClock as FakeClock, relay };
  const signals = () => relay.events.filter(({ kind }) => kind === ROOM_EVENT_KINDS.SIGNAL_WRAP).length;
  const enter = async (name: string) => {
    const { secretKey: deviceSk, pubkey: device } = generateDeviceKeys();
    const session = openSession(world, name, { device: { deviceSk } });
    await session.join();
    let connections = 0;
    const mesh = createCallMesh({
      ...{ session, device, deviceSk, transport: relay.connect(), clock: systemClock, random: Math.random },
      openConnection() {
        connections += 1;
        return new RTCPeerConnection({ bundlePolicy: 'max-bundle' });
      },
      onChange() {},
    });
    return {
      device,
      mesh,
      leave: () => session.leave(),
      offersTo(recipient: string) {
        const { roomId } = session;
        const offer = { type: 'offer', sdp: 'v=0', gen: 1, seq: 1, conn: 'c'.repeat(16), slots: SLOTS } as const;
        return relay
          .connect()
          .publish(sealCallSignal(offer, { roomId, deviceSk, recipient, now: nowSeconds(systemClock) }));
      },
      joins: () => session.calls.setCall({ id: CALL, since: nowSeconds(systemClock) }),
      goes: () => session.calls.setCall(null),
      get connections() {
        return connections;
      },
    };
  };
  const [ann, ben, cid] = [await enter('Ann'), await enter('Ben'), await enter('Cid')];
  ann.joins();
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect([signals(), ann.connections, ben.connections]).toEqual([0, 0, 0]);

  ben.joins();
  await expect
    .poll(() => [ann.mesh.stateOf(ben.device), ben.mesh.stateOf(ann.device)])
    .toEqual(['connected', 'connected']);
  expect(ann.mesh.received().map(({ role }) => role)).toContain('mic');
  // relays count what each address sends: an offer, an answer, and that both have come
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(signals()).toBeLessThanOrEqual(4);

  // Cid is in the room, and not on the call
  const before = ann.connections;
  await cid.offersTo(ann.device);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect([cid.connections, ann.connections, ann.mesh.stateOf(cid.device)]).toEqual([0, before, null]);

  ben.goes();
  await expect.poll(() => ann.mesh.stateOf(ben.device)).toBeNull();
  expect(ann.mesh.received()).toEqual([]);
  ben.joins();
  await expect.poll(() => ann.mesh.stateOf(ben.device)).toBe('connected');
  for (const { mesh, leave } of [ann, ben, cid]) {
    mesh.close();
    await leave();
  }
});
