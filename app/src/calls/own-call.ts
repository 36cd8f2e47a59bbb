import type { CallMesh } from '../../../lib/calls/mesh/call-mesh.ts';
import type { LocalTrack } from '../../../lib/calls/peers/media-slots.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { RosterTrack } from '../../../lib/room/wire/roster-entry.ts';
import { callsAmong, type Participant } from '../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import type { CallSound } from './call-sound.ts';
import { createLocalTracks, type LocalDevices, type LocalTracks, type LocalTracksNeeds } from './local-tracks.ts';
import type { RoomMeeting } from './meeting/room-meeting.ts';
import type { RecordingNotices } from './recording/recording-notices.ts';
import type { OwnShare } from './share/own-share.ts';
import type { FollowedSpeaking } from './speaking/create-speaking.ts';

export type OwnCallNeeds = {
  readonly session: Pick<RoomSession, 'participants' | 'onChange' | 'calls'>;
  /** This device's public key. */
  readonly device: string;
  readonly devices: LocalDevices;
  readonly share: Pick<OwnShare, 'tracks'>;
  readonly sound: Pick<CallSound, 'play'>;
  readonly speaking: Pick<FollowedSpeaking, 'follow'>;
  readonly clock: Clock;
  /** The rules of the meeting: a member who may not speak is neither heard nor seen. */
  readonly meeting: Pick<RoomMeeting, 'maySpeak' | 'onChange'>;
  readonly notices: Pick<RecordingNotices, 'isRecordedOn'>;
  agreesToRecording(): Promise<boolean>;
  openMesh(onChange: () => void): CallMesh;
  /** There is something else to see. */
  onChange(): void;
  readonly onDeviceFailure: LocalTracksNeeds['onFailure'];
};

/** The call that this device is on: what it sends and plays there, beside the person's other devices. */
export type OwnCall = {
  /**
   * The microphone and camera of this device. A person who turns the microphone on speaks here, and no longer on their other
   * device.
   */
  readonly tracks: Omit<LocalTracks, 'stop'>;
  readonly mesh: Pick<
    CallMesh,
    | 'received'
    | 'stateOf'
    | 'isLost'
    | 'helperOf'
    | 'findNewWays'
    | 'reconnected'
    | 'follow'
    | 'publishAnnotation'
    | 'onAnnotation'
  >;
  /** All that the others see and hear of this device. */
  readonly sent: readonly LocalTrack[];
  /** The other people on it. There may be another call in the room for a while. */
  readonly others: readonly Participant[];
  /** When the call began. */
  readonly since: Seconds;
  /** The person was on it with another device before. */
  readonly isBesideOther: boolean;
  /** What another device of this person does for them. */
  readonly elsewhere: { readonly mic: boolean; readonly sound: boolean };
  /** Plays the call here, and no longer on the person's other device. */
  takeSound(): void;
  /** Something else in the same place speaks and plays: this device shows pictures alone. */
  readonly isQuiet: boolean;
  beQuiet(isQuiet: boolean): void;
  /** Says again that this device is on the call. */
  publish(): void;
};

/** Every other claim outdoes it: the sound stays on another device, and comes here when it is on none. */
const LEAST_CLAIM = 1;

/**
 * Each announcement of a device is dated at least a second after the last one. If it sent them more often, their dates would run
 * ahead, and other devices would ignore them.
 */
const ADVERT_MS = 1000;

/** Enters the call, and leaves it at the end of the given life. */
export function joinOwnCall(life: Life, id: string, needs: OwnCallNeeds): OwnCall {
  const { session, device, share, sound, speaking, clock, meeting, onChange } = needs;
  const { calls } = session;
  const now = () => nowSeconds(clock);
  const self = () => session.participants()[0] as Participant;
  const { call } = self();
  // one that was killed on the call stands there for a while, and is this device
  const isBesideOther = call?.id === id && call.devices.some((other) => other.device !== device);
  let since = now();
  let micClaim = 0;
  let micHolder = self().mic;
  let spoke = false;
  let soundClaim = isBesideOther ? LEAST_CLAIM : now();
  let isQuiet = false;
  let hasBeenAsked = false;
  /** The call that others record, and to which this person comes nevertheless. */
  let agreedTo: string | null = null;
  let advertisedAt = Number.NEGATIVE_INFINITY;
  let stopWaiting = () => {};

  const mesh = needs.openMesh(play);
  const received = () => mesh.received().filter(({ participant }) => meeting.maySpeak(participant));
  const tracks = createLocalTracks({
    devices: needs.devices,
    clock,
    onFailure: needs.onDeviceFailure,
    onChange() {
      const speaks = tracks.track('mic')?.enabled === true;
      if (speaks && !spoke) {
        micClaim = claimMic();
        isQuiet = false;
      }
      spoke = speaks;
      publish();
      onChange();
    },
  });

  const others = () =>
    session
      .participants()
      .slice(1)
      .filter(({ agent, call }) => !agent && call && call.id === calls.current?.id);
  const sent = () => [...tracks.all, ...share.tracks];

  function publish(): void {
    mesh.publish(sent());
    stopWaiting();
    const wait = advertisedAt + ADVERT_MS - clock.steadyMs();
    if (wait > 0) stopWaiting = clock.later(advertise, wait);
    else advertise();
  }

  function advertise(): void {
    advertisedAt = clock.steadyMs();
    const advert = sent().map(
      ({ role, track }): RosterTrack => ({ trackId: track.id, role, ...(!track.enabled && { muted: true }) }),
    );
    const claims = new Map<string, number>();
    if (!isQuiet) claims.set('monitor', soundClaim);
    if (!isQuiet && tracks.track('mic')) claims.set('mic', micClaim);
    calls.advertise(advert, claims);
  }

  const isElsewhere = (holder: string | null) => holder !== null && holder !== device;

  /** Claims the microphone. Another device whose clock is wrong does not keep the person from speaking here. */
  function claimMic(): number {
    try {
      return calls.nextRoleClaim('mic');
    } catch {
      return now();
    }
  }

  /** Plays the other members, each once, and never the person themselves. */
  function play(): void {
    const { monitor, participant } = self();
    const all = received();
    const heard = all.filter((track) => track.participant !== participant);
    sound.play(isQuiet || isElsewhere(monitor) ? [] : heard);
    const own = tracks.all.map((track) => ({ ...track, participant }));
    speaking.follow([...own, ...all].filter(({ role }) => role === 'mic'));
    onChange();
  }

  function follow(): void {
    const [main] = callsAmong(session.participants());
    // two people may start a call in the same moment: all members go to the same one of the two
    if (main && calls.current && main.id !== calls.current.id && mayGo(calls.current.id, main.id)) {
      calls.setCall({ id: main.id, since: now() });
    }
    // the member who began it may have gone since
    if (main?.id === calls.current?.id) since = Math.min(since, main?.since ?? since);
    const { mic } = self();
    if (mic !== micHolder && isElsewhere(mic)) tracks.turn('mic', false);
    micHolder = mic;
    play();
  }

  function mayGo(from: string, to: string): boolean {
    const { isRecordedOn } = needs.notices;
    // a member who records a call, or has agreed to be recorded there, stays on it
    if (isRecordedOn(from)) return false;
    if (!isRecordedOn(to) || agreedTo === to) return true;
    if (others().length === 0 && !hasBeenAsked) void ask(to);
    return false;
  }

  /** Once: others could begin such calls again and again. */
  async function ask(callId: string): Promise<void> {
    hasBeenAsked = true;
    if (!(await needs.agreesToRecording()) || !life.current()) return;
    agreedTo = callId;
    follow();
  }

  life.onClose(() => {
    stopWaiting();
    tracks.stop();
    mesh.close();
    sound.play([]);
    calls.advertise([], new Map());
    calls.setCall(null);
  });
  life.onClose(calls.keepInTouch((other) => mesh.stateOf(other) === 'connected'));
  calls.setCall({ id, since: now() });
  publish();
  life.onClose(session.onChange(follow));
  life.onClose(meeting.onChange(follow));

  return {
    tracks,
    mesh: { ...mesh, received },
    get sent() {
      return sent();
    },
    isBesideOther,
    get others() {
      return others();
    },
    get since() {
      return since;
    },
    get elsewhere() {
      const { mic, monitor } = self();
      return { mic: isElsewhere(mic), sound: isElsewhere(monitor) };
    },
    takeSound() {
      soundClaim = calls.nextRoleClaim('monitor');
      isQuiet = false;
      publish();
    },
    get isQuiet() {
      return isQuiet;
    },
    beQuiet(next) {
      isQuiet = next;
      if (next) tracks.turn('mic', false);
      publish();
    },
    publish,
  };
}
