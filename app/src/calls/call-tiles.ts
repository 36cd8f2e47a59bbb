import type { RouteState } from '../../../lib/calls/mesh/call-route.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';
import type { Participant } from '../../../lib/session/people-view.ts';
import type { PersonLabel } from '../conversation/log/person-label.ts';
import type { CheckChip } from '../people/check-chip.tsx';
import type { CallPicture } from './received/call-pictures.ts';
import type { CalledPerson } from './ring/outgoing-ring.ts';
import type { OwnShare } from './share/own-share.ts';
import type { StageNow } from './stage/stage-model.ts';

/** One person on the call, with all that their cameras show. */
export type CallTile = StageNow['people'][number] & {
  readonly name: string;
  readonly isMuted: boolean;
  /** Why there is nothing to see or hear yet. */
  readonly note: string | null;
  /** There is no direct way to this person, and there was none a moment ago. */
  readonly isUnreached: boolean;
  readonly photo: StillImage | null;
  /** What the others should know of their key. */
  readonly check: CheckChip | null;
  readonly cameras: readonly CallPicture[];
};

export type SharedScreen = StageNow['shares'][number] & {
  /** Who shares it. */
  readonly name: string;
  readonly picture: CallPicture;
  /** Its track, as its sender names it in the room. */
  readonly shareId: string;
  /** It would show itself here, smaller and smaller. */
  readonly isMirror: boolean;
};

export type CallTilesNeeds = {
  readonly callId: string;
  readonly participants: readonly Participant[];
  readonly labels: PersonLabel;
  readonly pictures: readonly CallPicture[];
  /** The other person of a private chat. Null in other rooms. */
  readonly called: Pick<CalledPerson, 'participant' | 'ring'> | null;
  /** A private chat bears their name. */
  readonly roomTitle: string;
  isSpeaking(participant: string): boolean;
  photoOf(participant: string): StillImage | null;
  checkOf(participant: string): CheckChip | null;
  stateOf(device: string): RouteState | null;
  /** There was a connection with the device a moment ago. */
  isLost(device: string): boolean;
  /** The device of another member on the call that passes this one’s media on. */
  helperOf(device: string): string | null;
  /** Relays can carry the call where there is no direct way. */
  readonly hasRelay: boolean;
};

const WAYS = [
  'connected',
  'forwarded',
  'relaying',
  'forwarding',
  'connecting',
  'resting',
] as const satisfies readonly RouteState[];
const NOTES: Readonly<Record<RouteState, string | null>> = {
  connected: null,
  forwarded: null,
  forwarding: 'connecting via forwarder…',
  relaying: 'connecting via relay…',
  connecting: 'connecting…',
  resting: 'could not connect, trying again',
};

const aspectOf = ({ video }: CallPicture) => video.videoWidth / video.videoHeight;

/** This person comes last, as the others see them first. */
export function callTiles(needs: CallTilesNeeds): readonly CallTile[] {
  const { callId, participants, labels, pictures, stateOf, hasRelay } = needs;
  const [self] = participants;
  const onCall = participants.filter(({ call }) => call?.id === callId);

  /** The best way to any of the person's devices. */
  function wayTo({ call }: Participant): RouteState {
    const states = (call?.devices ?? []).map(({ device }) => stateOf(device));
    return WAYS.find((way) => states.includes(way)) ?? 'connecting';
  }

  /** Names the member on the call who is asked to pass media on. */
  function helperTo({ call }: Participant): string | null {
    const [helper] = (call?.devices ?? []).flatMap(({ device }) => needs.helperOf(device) ?? []);
    const person = participants.find(({ devices }) => helper && devices.includes(helper));
    return person ? `connecting via ${labels(person.participant)}…` : null;
  }

  /** A relay would not help a friend whose laptop has fallen asleep. */
  const isLost = ({ call }: Participant) => (call?.devices ?? []).some(({ device }) => needs.isLost(device));

  function noteOn(person: Participant, way: RouteState): string | null {
    if (way === 'relaying' && !hasRelay) {
      return isLost(person) ? 'connection lost, trying again…' : 'no relay server, still trying…';
    }
    return (way === 'forwarding' && helperTo(person)) || NOTES[way];
  }

  const tiles = [...onCall.filter((person) => person !== self), ...onCall.filter((person) => person === self)].map(
    (person): CallTile => {
      const { participant, tracks, mic } = person;
      const isSelf = participant === self?.participant;
      const way = isSelf ? 'connected' : wayTo(person);
      const spoken = tracks.find((track) => track.role === 'mic' && (mic === null || track.device === mic));
      const isSpeaking = needs.isSpeaking(participant);
      const cameras = pictures.filter((each) => each.participant === participant && each.role === 'camera');
      const [camera] = cameras;
      const check = needs.checkOf(participant);
      const aspect = camera && cameras.length === 1 ? aspectOf(camera) : 1;
      return {
        id: participant,
        name: labels(participant),
        isSelf,
        isSpeaking,
        cameras,
        // that a member has unmuted themselves comes over relays, later than their voice
        isMuted: !isSpeaking && (!spoken || spoken.muted === true),
        note: noteOn(person, way),
        isUnreached: (way === 'relaying' || way === 'resting') && !isLost(person),
        photo: needs.photoOf(participant),
        check: check?.isQuiet ? null : check,
        hasCamera: cameras.length > 0,
        portrait: aspect < 1 ? aspect : null,
        called: null,
      };
    },
  );
  return [...calledTile(needs), ...tiles];
}

function calledTile({ called, labels, roomTitle, photoOf }: CallTilesNeeds): readonly CallTile[] {
  const ring = called?.ring();
  if (!called || !ring) return [];
  const { participant } = called;
  return [
    {
      id: participant,
      name: labels(participant, roomTitle),
      called: ring,
      isSelf: false,
      isSpeaking: false,
      isMuted: false,
      isUnreached: false,
      note: null,
      photo: photoOf(participant),
      check: null,
      cameras: [],
      hasCamera: false,
      portrait: null,
    },
  ];
}

export type SharedScreensNeeds = Pick<CallTilesNeeds, 'pictures' | 'labels' | 'participants'> & {
  readonly share: Pick<OwnShare, 'tracks' | 'isMirror'>;
};

export function sharedScreens({ pictures, labels, participants, share }: SharedScreensNeeds): readonly SharedScreen[] {
  const adverts = participants.flatMap(({ tracks }) => tracks.filter(({ role }) => role === 'screen'));
  return pictures
    .filter(({ role }) => role === 'screen')
    .map((picture) => {
      const { id, device, isOwn, participant } = picture;
      const trackId = isOwn ? share.tracks[0]?.track.id : adverts.find((track) => track.device === device)?.trackId;
      return {
        id,
        isOwn,
        picture,
        name: labels(participant),
        aspect: aspectOf(picture),
        shareId: trackId ?? id,
        isMirror: isOwn && share.isMirror,
      };
    });
}
