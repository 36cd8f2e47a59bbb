/*
 * Works out what a recording may show of a call: the people, the chosen screen, and the words in
 * place of a picture. The exported functions all start from `devicesOn`, which lists the devices
 * on this very call in a fixed order and marks those whose video may be shown. A screen picked
 * from `recordableScreens` is handed back to `recordedCall`, which looks its device up again, so
 * rights and tracks are those of the moment. No state is kept between calls.
 */
import type { ReceivedTrack } from '../../../../lib/calls/mesh/call-mesh.ts';
import type { LocalTrack } from '../../../../lib/calls/peers/media-slots.ts';
import type { TrackRole } from '../../../../lib/room/wire/roster-entry.ts';
import type { Participant } from '../../../../lib/session/people-view.ts';
import { labelPeople } from '../../conversation/log/person-label.ts';
import type { RecordedCall, RecordedPerson, RecordedScreen } from './compositor.ts';

/** What there is of the call that this device is on. */
export type CallNow = {
  readonly callId: string;
  /** The room, or what the call is about. */
  readonly title: string;
  readonly roomId: string;
  /** This person first. */
  readonly participants: readonly Participant[];
  /**
   * The device this runs on. Its tracks are looked up in `sent`, those of all others in
   * `received`.
   */
  readonly device: string;
  readonly sent: readonly LocalTrack[];
  /** Of those who may be heard and seen. */
  readonly received: readonly Pick<ReceivedTrack, 'device' | 'role' | 'track'>[];
  maySpeak(participant: string): boolean;
  isSpeaking(participant: string): boolean;
};

/** A screen that somebody shows on the call. */
export type RecordableScreen = {
  /** The device that shows it. */
  readonly id: string;
  readonly label: string;
};

/**
 * `isShown` says only that this is the own device or one that announces a recording profile.
 * Whether the person may be seen is checked separately with `maySpeak`.
 */
type DeviceOnCall = { readonly person: Participant; readonly device: string; readonly isShown: boolean };

/**
 * A key of 64 characters becomes its first 12 and an ellipsis.
 */
const short = (key: string) => `${key.slice(0, 12)}…`;
const nameOf = ({ name, participant }: Participant) => name ?? short(participant);

/** In the same order for everybody. */
function devicesOn({ callId, participants, device: own }: CallNow): readonly DeviceOnCall[] {
  // People on another call or on none add nothing, and somebody with two devices adds two entries.
  // The keys are compared as plain strings, without regard to language, so the order is alike
  // everywhere. Sorting touches only the new array, not `participants`.
  return participants
    .flatMap((person) =>
      person.call?.id === callId
        ? person.call.devices.map(({ device, recordingProfile }) => {
            // whoever would not be told of it is not shown
            return { person, device, isShown: device === own || recordingProfile !== undefined };
          })
        : [],
    )
    .sort((a, b) => (`${a.person.participant}:${a.device}` < `${b.person.participant}:${b.device}` ? -1 : 1));
}

function trackOf({ sent, received, device: own }: CallNow, device: string, role: TrackRole): MediaStreamTrack | null {
  const tracks = device === own ? sent : received.filter((each) => each.device === device);
  const track = tracks.find((each) => each.role === role)?.track;
  // An ended track counts as none, so that the fallback text is shown.
  return track?.readyState === 'live' ? track : null;
}

/** Those whose video cannot be in it, since their program would not say so. */
export function leftOutOfVideo(call: CallNow): readonly string[] {
  const label = labelPeople(call.participants);
  // Goes by device: a person with two such devices is named twice.
  return devicesOn(call)
    .filter(({ isShown }) => !isShown)
    .map(({ person }) => label(person.participant));
}

export const recordableScreens = (call: CallNow): readonly RecordableScreen[] =>
  devicesOn(call)
    .filter(({ person, device, isShown }) => {
      // The tracks belong to the person, not the device, so the device has to match as well:
      // somebody may share from one and only listen on another.
      const isSharing = person.tracks.some((track) => track.device === device && track.role === 'screen');
      return isSharing && isShown && call.maySpeak(person.participant);
    })
    .map(({ person, device }) => ({
      id: device,
      label: `${nameOf(person)} · ${short(person.participant)} · ${device.slice(0, 6)}`,
    }));

/** `screen` is the one that the person has chosen, if any. */
export function recordedCall(call: CallNow, screen: RecordableScreen | null): RecordedCall {
  const { title, roomId, callId } = call;
  // Used for the people and the share alike, so both are judged by the same list.
  const devices = devicesOn(call);
  return {
    origin: `${title || 'Call'} · ${roomId.slice(0, 8)} · ${callId.slice(0, 8)}`,
    people: devices.map((each) => recordedPerson(call, each)),
    share: screen && recordedScreen(call, devices, screen),
  };
}

/**
 * A missing right outweighs an unsuitable program, both for the camera and for the words. The
 * person still gets a tile in either case.
 */
function recordedPerson(call: CallNow, { person, device, isShown }: DeviceOnCall): RecordedPerson {
  const { participant, tracks } = person;
  const isSilenced = !call.maySpeak(participant);
  // Speaking is known for the person only. Asking for a microphone on this device keeps the mark
  // off their other devices that have none.
  const mic = tracks.find((track) => track.device === device && track.role === 'mic');
  return {
    id: device,
    label: `${short(participant)} · ${device.slice(0, 6)} · ${nameOf(person)}`,
    camera: isShown && !isSilenced ? trackOf(call, device, 'camera') : null,
    fallback: isSilenced
      ? 'Media access restricted'
      : isShown
        ? 'Camera off or unavailable'
        : 'Update this client to include video',
    isSpeaking: !isSilenced && call.isSpeaking(participant) && mic !== undefined,
    isMuted: isSilenced || !mic || mic.muted === true,
  };
}

/**
 * The checks go from the owner to the right to the share itself, and the first that fails gives
 * the text. Until then the label is the one from when the screen was chosen.
 */
function recordedScreen(
  call: CallNow,
  devices: readonly DeviceOnCall[],
  { id, label }: RecordableScreen,
): RecordedScreen {
  const owner = devices.find(({ device }) => device === id);
  const nothing = (fallback: string) => ({ label, track: null, camera: null, fallback });
  if (!owner) return nothing('Share owner left the call');
  if (!owner.isShown || !call.maySpeak(owner.person.participant)) return nothing('Video access unavailable');
  const isSharing = owner.person.tracks.some((track) => track.device === id && track.role === 'screen');
  if (!isSharing) return nothing('Selected screen share ended');
  // The share is still announced here, but its track may be null for a while; the text about
  // reconnecting stands in then.
  return {
    label: `${short(owner.person.participant)} · ${id.slice(0, 6)} · ${nameOf(owner.person)}`,
    track: trackOf(call, id, 'screen'),
    camera: trackOf(call, id, 'camera'),
    fallback: 'Selected screen share reconnecting',
  };
}
