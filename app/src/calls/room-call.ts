import type { createCallMesh } from '../../../lib/calls/mesh/call-mesh.ts';
import { randomBytes, toHex, wipe } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { type RoomCall as CallInRoom, callsAmong } from '../../../lib/session/people-view.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { roomDeviceKey } from '../records/device-records.ts';
import { createCallSound } from './call-sound.ts';
import { type CallAction, callAction, type DeviceWord, deviceProblem } from './call-words.ts';
import type { CallConnections } from './connections/call-connections.ts';
import { localDevices } from './devices/open-device.ts';
import { holdCall } from './one-window.ts';
import { joinOwnCall, type OwnCall } from './own-call.ts';
import type { WindowPublicRelays } from './public-relays/window-public-relays.ts';
import type { WindowCall } from './window-call.ts';

/** The room's call, as this device has a part in it. */
export type RoomCall = {
  /** The one that the room offers: there may be others for a moment. */
  readonly main: CallInRoom | null;
  /** What a press of the call button does: leave the call that this window is on, in whichever room, before any other. */
  readonly action: CallAction;
  press(): void;
  /** This device is on it. */
  readonly own: OwnCall | null;
  readonly isStarting: boolean;
  /** Why a device did not start. */
  readonly problem: string | null;
  /** Somebody who cannot be reached directly may be reached nevertheless. */
  readonly hasRelay: boolean;
  leave(): void;
  toggleMic(): Promise<void>;
  toggleCamera(): Promise<void>;
  /** Plays the call here, and no longer on the person's other device. */
  takeSound(): void;
  onChange(listener: () => void): () => void;
};

/** Whoever has just come may not have heard yet that a call is on. */
const HEARD_AFTER_MS = 2500;

type CreateMesh = typeof createCallMesh;

/** What only those need who are on a call. */
const loadCalls = () =>
  Promise.all([import('../../../lib/calls/mesh/call-mesh.ts'), import('./connections/call-connections.ts')]);

export function createRoomCall(room: OpenRoom, windowCall: WindowCall, publicRelays: WindowPublicRelays): RoomCall {
  const { session, transport, person, page, access } = room;
  const { clock, random, window, stage, store, network, stunServers } = page;
  const changes = createListeners();
  const enteredAt = clock.steadyMs();
  let joined: { readonly own: OwnCall; readonly life: Life; readonly connections: CallConnections } | null = null;
  let isStarting = false;
  let problem: string | null = null;

  const mainCall = () => callsAmong(session.participants())[0] ?? null;

  /** Resolves when a call is heard of, or would have been. */
  function callHeard(): Promise<void> {
    return new Promise((resolve) => {
      const stopWaiting = clock.later(done, Math.max(0, enteredAt + HEARD_AFTER_MS - clock.steadyMs()));
      const stopListening = session.onChange(() => mainCall() && done());
      function done(): void {
        stopWaiting();
        stopListening();
        resolve();
      }
      if (mainCall()) done();
    });
  }

  function enter(life: Life, createMesh: CreateMesh, connections: CallConnections): void {
    life.onClose(stage.hold(room));
    const deviceSk = roomDeviceKey(person.records, session.roomId, nowSeconds(clock));
    life.onClose(() => wipe(deviceSk));
    const device = publicKeyOf(deviceSk);
    const own = joinOwnCall(life, mainCall()?.id ?? toHex(randomBytes(16)), {
      ...{ session, device, clock, devices: localDevices(window.navigator), sound: createCallSound(window.document) },
      openMesh: (onChange) =>
        createMesh({
          ...{ session, device, deviceSk, transport, clock, random, onChange },
          ...{ openConnection: connections.openConnection, allowRelays: connections.allowRelays },
          endsAt: access?.endsAt ?? undefined,
        }),
      onChange: changes.tell,
    });
    joined = { own, life, connections };
    life.onClose(windowCall.enter(leave));
    life.onClose(holdCall(window.navigator.locks, device, leave));
    life.onClose(followRelays(own));
    if (!own.isBesideOther) void turn('Microphone', own.toggleMic);
  }

  /** What was said while no relay answered has reached nobody. */
  function followRelays(own: OwnCall): () => void {
    let wasConnected = transport.connected;
    return transport.onConnection(() => {
      if (transport.connected && !wasConnected) {
        own.publish();
        own.mesh.reconnected();
      }
      wasConnected = transport.connected;
    });
  }

  async function turn(device: DeviceWord, toggle: () => Promise<void>): Promise<void> {
    try {
      problem = null;
      await toggle();
    } catch (error) {
      if (!joined) return;
      problem = deviceProblem(device, error);
    }
    changes.tell();
  }

  /** Begins a call, or joins the one that is on. */
  async function start(): Promise<void> {
    if (isStarting) return;
    isStarting = true;
    changes.tell();
    try {
      await runAttempt(room, async (attempt) => {
        const [{ createCallMesh }, { prepareConnections }] = await attempt.step(loadCalls());
        const life = createLife();
        attempt.opened(life.close);
        const connecting = prepareConnections(life, {
          ...{ store, clock, random, publicRelays, load: network.fetch },
          ...{ link: access?.iceUrls ?? [], defaults: stunServers },
          notice: (text) => room.say({ kind: 'problem', text }),
        });
        const connections = await attempt.step(connecting);
        await attempt.step(callHeard());
        enter(life, createCallMesh, connections);
      });
    } catch (error) {
      console.error('A call could not start:', error);
      room.say({ kind: 'problem', text: `The call could not start: ${messageOf(error)}` });
    }
    isStarting = false;
    changes.tell();
  }

  function leave(): void {
    const { life } = joined ?? {};
    joined = null;
    problem = null;
    void life?.close();
    changes.tell();
  }

  room.onClose(leave);
  room.onClose(session.onChange(changes.tell));
  room.onClose(windowCall.onChange(changes.tell));
  const action = () => callAction({ mineOn: windowCall.isOn, otherDevicesOn: mainCall() !== null });
  return {
    get main() {
      return mainCall();
    },
    get action() {
      return action();
    },
    press() {
      if (action() === 'leave') windowCall.leave();
      else void start();
    },
    get own() {
      return joined?.own ?? null;
    },
    get isStarting() {
      return isStarting;
    },
    get problem() {
      return problem;
    },
    get hasRelay() {
      return joined?.connections.hasRelay ?? false;
    },
    leave,
    async toggleMic() {
      if (joined) await turn('Microphone', joined.own.toggleMic);
    },
    async toggleCamera() {
      if (joined) await turn('Camera', joined.own.tracks.toggleCamera);
    },
    takeSound() {
      try {
        joined?.own.takeSound();
      } catch (error) {
        room.say({ kind: 'problem', text: messageOf(error) });
      }
    },
    onChange: changes.add,
  };
}
