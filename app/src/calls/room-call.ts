import type { createCallMesh } from '../../../lib/calls/mesh/call-mesh.ts';
import { randomBytes, toHex, wipe } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import { nowSeconds, pause } from '../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { type RoomCall as CallInRoom, callsAmong } from '../../../lib/session/people-view.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { roomDeviceKey } from '../records/device-records.ts';
import { bindCallKeys } from './call-keys.ts';
import type { CallRules } from './call-rules.ts';
import { CALL_ELSEWHERE, type CallAction, callAction, type DeviceWord, deviceProblem } from './call-words.ts';
import type { CallConnections } from './connections/call-connections.ts';
import { hidesAddress } from './connections/hidden-address.ts';
import { type JoinChoices, speaksOnJoin } from './join-choices.ts';
import type { LocalDevice } from './local-tracks.ts';
import { ONLY_SPEAKERS } from './meeting/meeting-words.ts';
import { holdCall } from './one-window.ts';
import { joinOwnCall, type OwnCall } from './own-call.ts';
import type { OwnMedia, openOwnMedia } from './own-media.ts';
import type { WindowPublicRelays } from './public-relays/window-public-relays.ts';
import { createPersonVolumes, type PersonVolumes } from './received/person-volume.ts';
import { agreesToRecording } from './recording/agrees-to-recording.ts';
import { createOwnShare, type OwnShare, type ShareSource } from './share/own-share.ts';
import { plainShare } from './share/plain-share.ts';
import { offerShareProtection, type ShareProtection } from './share/protected/share-protection.ts';
import type { ShareTools } from './share/protected/share-tools.ts';
import { shareProblem } from './share/share-problem.ts';
import type { Speaking } from './speaking/speaking.ts';
import type { WindowCall } from './window-call.ts';

/** The room's call, as this device has a part in it. */
export type RoomCall = {
  /** The one that the room offers: there may be others for a moment. */
  readonly main: CallInRoom | null;
  /** What a press of the call button does: leave the call that this window is on, in whichever room, before any other. */
  readonly action: CallAction;
  press(): void;
  /** Joins it with these devices on, or turns them on. */
  join(choices: JoinChoices): void;
  /** This device is on it. */
  readonly own: OwnCall | null;
  /** What the person speaks and hears with there. */
  readonly media: Pick<OwnMedia, 'camera' | 'voice' | 'list' | 'ownView' | 'speaking' | 'sound'> | null;
  /** How loud somebody is here. Null for whoever is not heard on the call. */
  volumesFor(participant: string): PersonVolumes | null;
  /** Nobody speaks while this device is not on it. */
  readonly speaking: Speaking;
  readonly isStarting: boolean;
  /** Why a device did not start, or is off. */
  readonly problem: string | null;
  /** Somebody who cannot be reached directly may be reached nevertheless. */
  readonly hasRelay: boolean;
  leave(): void;
  toggleMic(): void;
  toggleCamera(): void;
  readonly share: Omit<OwnShare, 'start'>;
  /** Shows the screen to everybody on the call, which the person joins for that; or shows it no longer. */
  toggleScreenShare(choose?: ChooseShare): void;
  /** Null where this computer offers none. */
  readonly protection: ShareProtection | null;
  /** Plays the call here, and no longer on the person's other device. */
  takeSound(): void;
  onChange(listener: () => void): () => void;
};

/** What the person shares: without it, a whole screen or window. */
export type ChooseShare = (tools: ShareTools) => ShareSource;

/** Whoever has just come may not have heard yet that a call is on. */
const HEARD_AFTER_MS = 2500;
/** By then everybody has answered whoever has just come, also those who record. */
const GREETED_AFTER_MS = 1000;

const WORDS: Readonly<Record<LocalDevice, DeviceWord>> = { mic: 'Microphone', camera: 'Camera' };

type Joined = {
  readonly own: OwnCall;
  readonly media: OwnMedia;
  readonly life: Life;
  readonly connections: CallConnections;
};

type CallTools = { readonly createCallMesh: typeof createCallMesh; readonly openOwnMedia: typeof openOwnMedia };

/** What only those need who are on a call. */
const loadCalls = () =>
  Promise.all([
    import('../../../lib/calls/mesh/call-mesh.ts'),
    import('./connections/call-connections.ts'),
    import('./own-media.ts'),
  ]);

/** What somebody has chosen at the door holds while they are in the room. */
export function createRoomCall(
  room: OpenRoom,
  windowCall: WindowCall,
  publicRelays: WindowPublicRelays,
  choices: JoinChoices | null,
  { meeting, notices }: CallRules,
): RoomCall {
  const { session, transport, person, page, access } = room;
  const { clock, random, window, stage, store, network, stunServers } = page;
  const changes = createListeners();
  const heard = createListeners();
  const volumes = createPersonVolumes(person.records, () => joined?.media.sound.adjust());
  const enteredAt = clock.steadyMs();
  const share = createOwnShare({
    ownCaptureIds: async () => (await window.quendleDesktop?.ownCaptureIds()) ?? [],
    onChange() {
      joined?.own.publish();
      changes.tell();
    },
  });
  const protection = offerShareProtection(room, {
    page: window,
    clock,
    desktop: window.quendleDesktop,
    onChange: changes.tell,
    failed(error) {
      console.error('A shared screen ended:', error);
      room.say({ kind: 'problem', text: `Your screen is no longer shared: ${messageOf(error)}` });
    },
  });
  let joined: Joined | null = null;
  /** For the first call alone. Whoever comes from another room's call stays on that one, and chooses anew for the next. */
  let first = !windowCall.isOn && (choices?.mic || choices?.camera) ? choices : null;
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

  function enter(life: Life, tools: CallTools, connections: CallConnections): void {
    life.onClose(stage.hold(room));
    const deviceSk = roomDeviceKey(person.records, session.roomId, nowSeconds(clock));
    life.onClose(() => wipe(deviceSk));
    const device = publicKeyOf(deviceSk);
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
      share,
      meeting,
      notices,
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
          openConnection: connections.openConnection,
          allowRelays: connections.allowRelays,
          endsAt: access?.endsAt ?? undefined,
        }),
      onChange: changes.tell,
      onDeviceFailure(failed, error) {
        console.warn(`The ${failed} is off:`, error);
        problem = deviceProblem(WORDS[failed], error);
      },
    });
    joined = { own, media, life, connections };
    life.onClose(media.speaking.onChange(heard.tell));
    life.onClose(windowCall.enter(leave));
    life.onClose(
      holdCall(window.navigator.locks, device, () => {
        leave();
        room.say({ kind: 'done', text: CALL_ELSEWHERE });
      }),
    );
    life.onClose(followRelays(own));
    bindCallKeys(life, window, {
      toggleMic: () => toggleByKey('mic'),
      toggleCamera: () => toggleByKey('camera'),
      isMicOn: () => own.tracks.isOn('mic'),
      talkWhileHeld: (isHeld) => turn('mic', isHeld),
    });
    if (!first && !own.isBesideOther && speaksOnJoin(store)) turn('mic', true);
    turnOnFirst();
  }

  function turnOnFirst(): void {
    if (first?.mic) turn('mic', true);
    if (first?.camera) turn('camera', true);
    first = null;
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

  function turn(device: LocalDevice, isOn: boolean): void {
    problem = null;
    if (!isOn || mayBeOn()) joined?.own.tracks.turn(device, isOn);
  }

  /** Says why not. */
  function mayBeOn(): boolean {
    const may = meeting.maySpeak(session.participant);
    if (!may) page.showStatus({ kind: 'done', text: ONLY_SPEAKERS });
    return may;
  }

  /** Turns over what its button says. */
  const toggle = (device: LocalDevice) => turn(device, !joined?.own.tracks.isOn(device));

  /** The same for whoever has pressed no button that would show it. */
  function toggleByKey(device: LocalDevice): void {
    toggle(device);
    const isOn = joined?.own.tracks.isOn(device);
    page.showStatus({ kind: 'done', text: `${WORDS[device]} ${isOn ? 'on' : 'off'}`, isByTheWay: true });
  }

  /** Begins a call, or joins the one that is on. */
  async function start(): Promise<void> {
    if (isStarting) return;
    isStarting = true;
    changes.tell();
    try {
      await runAttempt(room, async (attempt) => {
        const [{ createCallMesh }, { prepareConnections }, { openOwnMedia }] = await attempt.step(loadCalls());
        const life = createLife();
        attempt.opened(life.close);
        const connecting = prepareConnections(life, {
          store,
          clock,
          random,
          publicRelays,
          load: network.fetch,
          hidesAddress: choices?.relayOnly || hidesAddress(store),
          link: access?.iceUrls ?? [],
          defaults: stunServers,
          notice: (text) => room.say({ kind: 'problem', text }),
        });
        const connections = await attempt.step(connecting);
        await attempt.step(callHeard());
        await attempt.step(pause(clock, Math.max(0, enteredAt + GREETED_AFTER_MS - clock.steadyMs())));
        if (!(await attempt.step(agreesToRecording(room, notices)))) return void life.close();
        enter(life, { createCallMesh, openOwnMedia }, connections);
      });
    } catch (error) {
      console.error('A call could not start:', error);
      room.say({ kind: 'problem', text: `The call could not start: ${messageOf(error)}` });
    }
    isStarting = false;
    if (!joined) share.stop();
    changes.tell();
  }

  async function shareScreen(choose: ChooseShare = (tools) => tools.whole()): Promise<void> {
    try {
      if (!mayBeOn()) return;
      const source = protection ? choose(await protection.load()) : plainShare(window.navigator);
      if (!(await share.start(source))) return;
      // a meeting may have begun while the person chose
      if (!mayBeOn()) share.stop();
      else if (!joined) await start();
    } catch (error) {
      const problem = await shareProblem(error, window.quendleDesktop);
      if (problem) room.say(problem);
    }
  }

  function leave(): void {
    const { life } = joined ?? {};
    joined = null;
    share.stop();
    protection?.tools?.boxes?.closeAll();
    problem = null;
    void life?.close();
    changes.tell();
  }

  room.onClose(leave);
  room.onClose(session.onChange(changes.tell));
  room.onClose(windowCall.onChange(changes.tell));
  if (first) void start();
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
      return problem;
    },
    get hasRelay() {
      return joined?.connections.hasRelay ?? false;
    },
    leave,
    toggleMic: () => toggle('mic'),
    toggleCamera: () => toggle('camera'),
    share,
    toggleScreenShare(choose) {
      if (share.isOn) share.stop();
      else void shareScreen(choose);
    },
    protection,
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
