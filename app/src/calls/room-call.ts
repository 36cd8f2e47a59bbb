import type { createCallMesh } from '../../../lib/calls/mesh/call-mesh.ts';
import { writersOf } from '../../../lib/chat/writers.ts';
import { randomBytes, toHex, wipe } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import { nowSeconds, pause } from '../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { type RoomCall as CallInRoom, callsAmong } from '../../../lib/session/people-view.ts';
import { labelsInRoom } from '../conversation/log/person-label.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { roomDeviceKey } from '../records/device-records.ts';
import type { Status } from '../shell/status-line.ts';
import { agentsHear } from './agents/hearing.ts';
import type { AssistControl } from './assist/control.tsx';
import type { CallRules } from './call-rules.ts';
import { CALL_ELSEWHERE, type CallAction, callAction, LEFT_ASLEEP, NO_CALLS_HERE } from './call-words.ts';
import type { CallConnections } from './connections/call-connections.ts';
import { hidesAddress } from './connections/hidden-address.ts';
import type { RoomRelays } from './connections/room-relays.ts';
import { createOwnDevices, type OwnDevices } from './devices/own-devices.ts';
import { type JoinChoices, speaksOnJoin } from './join-choices.ts';
import { leaveAfterSleep } from './leave-after-sleep.ts';
import { ONLY_SPEAKERS } from './meeting/meeting-words.ts';
import { holdCall } from './one-window.ts';
import { joinOwnCall, type OwnCall } from './own-call.ts';
import type { OwnMedia, openOwnMedia } from './own-media.ts';
import type { WindowPublicRelays } from './public-relays/window-public-relays.ts';
import { createPersonVolumes, type PersonVolumes } from './received/person-volume.ts';
import { agreesToRecording } from './recording/agrees-to-recording.ts';
import { type ChooseShare, createRoomShare, type RoomShare } from './share/room-share.ts';
import type { Speaking } from './speaking/speaking.ts';
import { stayAwake } from './stay-awake.ts';
import { stayRunning } from './stay-running.ts';
import type { WindowCall } from './window-call.ts';

/*
 * A call, from the press of its button to the pictures of the others:
 *
 *   room-call.ts                          loads what a call needs, hears whether one is on, and enters it
 *   connections/                          chooses the servers over which this device is reached
 *   window-call.ts                        ends the call of another room on which this window was
 *   one-window.ts                         ends this one when the person joins it in another window
 *   own-call.ts                           what this device sends and plays there
 *   lib/session/call-link.ts              tells the members that this device is on the call
 *   lib/calls/mesh/call-mesh.ts           connects it with each of their devices
 *   open-call-screen.ts                   loads what draws the call, once there is one
 *   call-screen.ts                        show-call.ts draws it in its room, dock.tsx beside another one
 *   received/call-pictures.ts             has the video elements
 */

/** The room's call, as this device has a part in it. */
export type RoomCall = {
  /** The one that the room offers: there may be others for a moment. */
  readonly main: CallInRoom | null;
  /** False in a browser that has no calls. */
  readonly isPossible: boolean;
  /** What a press of the call button does: leave the call that this window is on, in whichever room, before any other. */
  readonly action: CallAction;
  press(): void;
  /** Joins it because it rings: the person speaks at once, since they were called. */
  answer(): void;
  /** Joins it with these devices on, or turns them on. */
  join(choices: JoinChoices): void;
  /** This device is on it. */
  readonly own: OwnCall | null;
  /** What the person speaks and hears with there. */
  readonly media: Pick<OwnMedia, 'camera' | 'voice' | 'list' | 'ownView' | 'speaking' | 'sound'> | null;
  /** How loud a member is on this device. Null for members who are not heard on the call. */
  volumesFor(participant: string): PersonVolumes | null;
  /** Who speaks. Empty while this device is not on the call. */
  readonly speaking: Speaking;
  readonly isStarting: boolean;
  /** Why devices did not start, or are off. */
  readonly problem: string | null;
  /** A relay for calls is there, so members who cannot be reached directly may be reached through it. */
  readonly hasRelay: boolean;
  /** How this device is connected with the others. */
  readonly connections: Pick<CallConnections, 'connectionTo' | 'hidesAddress'> | null;
  /** Tells how this device passes on the calls of other members. Null where the program has no such help. */
  readonly assist: Pick<AssistControl, 'view'> | null;
  leave(): void;
  toggleMic(): void;
  toggleCamera(): void;
  readonly share: RoomShare['own'];
  /** Shows the screen to all members on the call, which the person joins for that; or shows it no longer. */
  toggleScreenShare(choose?: ChooseShare): void;
  /** Null where this computer offers none. */
  readonly protection: RoomShare['protection'];
  /** Plays the call here, and no longer on the person's other device. */
  takeSound(): void;
  onChange(listener: () => void): () => void;
};

const TEXT_ONLY = 'Calls and media are unavailable on this text-only Yarnel route.';

/** A member who has just come in may not have heard yet that a call is on. */
const HEARD_AFTER_MS = 2500;
/** By then all members have answered a newcomer, also those who record. */
const GREETED_AFTER_MS = 1000;

type Joined = {
  readonly own: OwnCall;
  readonly media: OwnMedia;
  readonly life: Life;
  readonly connections: CallConnections;
  readonly devices: OwnDevices;
  readonly assist: AssistControl | null;
  /** The window is on this call no more. */
  leaveWindow(): void;
};

type CallTools = { readonly createCallMesh: typeof createCallMesh; readonly openOwnMedia: typeof openOwnMedia };

/** What only those need who are on a call. */
const loadCalls = () =>
  Promise.all([
    import('../../../lib/calls/mesh/call-mesh.ts'),
    import('./connections/call-connections.ts'),
    import('./own-media.ts'),
  ]);

/** The choices that the person has made at the door hold while they are in the room. */
export function createRoomCall(
  room: OpenRoom,
  windowCall: WindowCall,
  { publicRelays, roomRelays }: { readonly publicRelays: WindowPublicRelays; readonly roomRelays: RoomRelays },
  choices: JoinChoices | null,
  { meeting, notices }: CallRules,
): RoomCall {
  const { session, transport, person, page, access } = room;
  const { clock, random, window, stage, store, network, stunServers } = page;
  const isPossible = 'RTCPeerConnection' in window;
  const changes = createListeners();
  const heard = createListeners();
  const volumes = createPersonVolumes(person.records, () => joined?.media.sound.adjust());
  const enteredAt = clock.steadyMs();
  const share = createRoomShare(room, {
    mayBeOn,
    join: async () => (joined ? undefined : start()),
    publish: () => joined?.own.publish(),
    onChange: changes.tell,
  });
  let joined: Joined | null = null;
  /**
   * The devices to turn on in the first call. A person who comes from another room’s call stays on that one, and chooses anew
   * for the next.
   */
  let first = !windowCall.isOn && (choices?.mic || choices?.camera) ? choices : null;
  let isStarting = false;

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

  function enter(life: Life, tools: CallTools, connections: CallConnections, assist: AssistControl | null): void {
    life.onClose(stage.hold(room));
    const deviceSk = roomDeviceKey(person.records, session.roomId, nowSeconds(clock), session.device);
    life.onClose(() => wipe(deviceSk));
    const device = publicKeyOf(deviceSk);
    const devices = createOwnDevices(life, { page, mayBeOn, tracks: () => own.tracks });
    const media = tools.openOwnMedia(life, {
      window,
      store,
      clock,
      volumeOf: volumes.of,
      onBlock: changes.tell,
      renew: (kind) => own.tracks.renew(kind),
    });
    const own = joinOwnCall(life, mainCall()?.id ?? toHex(randomBytes(16)), {
      session,
      device,
      clock,
      share: share.own,
      meeting,
      notices,
      agreesToRecording: () => agreesToRecording(room, notices),
      ...media,
      openMesh: (onChange) =>
        tools.createCallMesh({
          session,
          device,
          deviceSk,
          transport,
          clock,
          random,
          onChange,
          openConnection(tier, device) {
            const connection = connections.openConnection(tier, device);
            assist?.watch(connection);
            return connection;
          },
          openAssisting: assist?.openAssisting,
          allowRelays: connections.allowRelays,
          endsAt: access?.endsAt ?? undefined,
          order: {
            agentsHear: () => agentsHear(store),
            isSpeaker: (participant) => meeting.isOn && meeting.isSpeaker(participant),
            writers: () => writersOf(session.chat.messages()).map(({ participant }) => participant),
          },
        }),
      onChange: changes.tell,
      onDeviceFailure: devices.failed,
    });
    const leaveWindow = windowCall.enter(leave);
    joined = { own, media, life, connections, devices, assist, leaveWindow };
    life.onClose(media.speaking.onChange(heard.tell));
    life.onClose(leaveWindow);
    const leaveSaying = (status: Status) => {
      leave();
      room.say(status);
    };
    life.onClose(holdCall(window.navigator.locks, device, () => leaveSaying({ kind: 'done', text: CALL_ELSEWHERE })));
    // the person may need a while to unlock their screen
    leaveAfterSleep(life, clock, () => leaveSaying({ kind: 'problem', text: LEFT_ASLEEP }));
    life.onClose(followRelays(own));
    connections.onEnding?.(own.mesh.findNewWays);
    stayAwake(life, window);
    stayRunning(life, window);
  }

  function turnOnDevices({ own, devices }: Joined, isCalled: boolean): void {
    if (!own.isBesideOther && (isCalled || (!first && speaksOnJoin(store)))) devices.turn('mic', true);
    turnOnFirst();
  }

  function turnOnFirst(): void {
    if (first?.mic) joined?.devices.turn('mic', true);
    if (first?.camera) joined?.devices.turn('camera', true);
    first = null;
  }

  /** Repeats what this device says of its call after a break, in which no member heard it. */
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

  /** Says why not. */
  function mayBeOn(): boolean {
    const may = meeting.maySpeak(session.participant);
    if (!may) page.showStatus({ kind: 'done', text: ONLY_SPEAKERS });
    return may;
  }

  /** Begins a call, or joins the one that is on. `isCalled`: it rings for the person. */
  async function start(isCalled = false): Promise<void> {
    if (isStarting) return;
    if (!isPossible) return room.say({ kind: 'problem', text: NO_CALLS_HERE });
    if (transport.ownRelay) return room.say({ kind: 'problem', text: TEXT_ONLY });
    isStarting = true;
    changes.tell();
    try {
      await runAttempt(room, async (attempt) => {
        const [{ createCallMesh }, { prepareConnections }, { openOwnMedia }] = await attempt.step(loadCalls());
        const life = createLife();
        attempt.opened(life.close);
        const notice = (text: string) => room.say({ kind: 'problem', text });
        // other call servers than the node's must not hear of its rooms
        const onNode = room.home && (await attempt.step(import('../home-node/calls/connections.ts')));
        const connecting = onNode
          ? onNode.prepareNodeConnections(life, room.home.room, notice)
          : prepareConnections(life, {
              store,
              clock,
              random,
              publicRelays,
              roomRelays,
              load: network.fetch,
              hidesAddress: choices?.relayOnly || hidesAddress(store),
              link: access?.iceUrls ?? [],
              defaults: stunServers,
              notice,
            });
        const connections = await attempt.step(connecting);
        // a member who hides their address shows it neither to helpers nor to those who are helped
        const isHelping = page.assist && !onNode && !connections.hidesAddress;
        const { createAssistControl } = (isHelping && (await attempt.step(import('./assist/control.tsx')))) || {};
        const assist = createAssistControl?.(life, {
          session,
          clock,
          navigator: window.navigator,
          // read each time, since people come later
          labelOf: (participant) => labelsInRoom(session)(participant),
          onChange: changes.tell,
        });
        await attempt.step(callHeard());
        await attempt.step(pause(clock, Math.max(0, enteredAt + GREETED_AFTER_MS - clock.steadyMs())));
        if (!(await attempt.step(agreesToRecording(room, notices)))) return void life.close();
        const main = mainCall();
        if (main) await attempt.step(session.calls.comeAnew(main.id));
        const { logCall } = (page.callLog && (await attempt.step(import('./log/log-call.ts')))) || {};
        enter(life, { createCallMesh, openOwnMedia }, connections, assist ?? null);
        if (joined) {
          const { own } = joined;
          turnOnDevices(joined, isCalled);
          logCall?.(life, {
            session,
            own,
            connections,
            clock,
            onChange: changes.add,
            write: (text) => console.info(text),
          });
        }
      });
    } catch (error) {
      console.error('A call could not start:', error);
      room.say({ kind: 'problem', text: `The call could not start: ${messageOf(error)}` });
    }
    isStarting = false;
    if (!joined) share.own.stop();
    changes.tell();
  }

  function leave(): void {
    const { life, leaveWindow } = joined ?? {};
    joined = null;
    // at once, though the rest takes a moment: a person who closes the program now is asked nothing
    leaveWindow?.();
    share.end();
    void life?.close();
    changes.tell();
  }

  room.onClose(leave);
  // another window may have given the room another way
  room.onClose(transport.onConnection(() => joined && transport.ownRelay && leave()));
  room.onClose(session.onChange(changes.tell));
  room.onClose(windowCall.onChange(changes.tell));
  if (first) void start();
  const action = () => callAction({ mineOn: windowCall.isOn, otherDevicesOn: mainCall() !== null });
  return {
    get main() {
      return mainCall();
    },
    isPossible,
    get action() {
      return action();
    },
    press() {
      if (action() === 'leave') windowCall.leave();
      else void start();
    },
    answer: () => void start(true),
    join(choices) {
      first = choices;
      if (joined) turnOnFirst();
      else void start();
    },
    get own() {
      return joined?.own ?? null;
    },
    get media() {
      return joined?.media ?? null;
    },
    volumesFor(participant) {
      const isHeard = joined?.own.mesh.received().some((track) => track.participant === participant);
      return isHeard && participant !== session.participant ? volumes : null;
    },
    speaking: {
      has: (participant) => joined?.media.speaking.has(participant) === true,
      onChange: heard.add,
    },
    get isStarting() {
      return isStarting;
    },
    get problem() {
      return joined?.devices.problem ?? null;
    },
    get hasRelay() {
      return joined?.connections.hasRelay ?? false;
    },
    get connections() {
      return joined?.connections ?? null;
    },
    get assist() {
      return joined?.assist ?? null;
    },
    leave,
    toggleMic: () => joined?.devices.toggle('mic'),
    toggleCamera: () => joined?.devices.toggle('camera'),
    share: share.own,
    toggleScreenShare: share.toggle,
    protection: share.protection,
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
