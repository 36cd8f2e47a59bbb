import type { ReceivedTrack } from '../../../lib/calls/mesh/call-mesh.ts';
import type { RouteState } from '../../../lib/calls/mesh/call-route.ts';
import type { LocalTrack } from '../../../lib/calls/peers/media-slots.ts';
import type { Participant } from '../../../lib/session/people-view.ts';
import type { PersonLabel } from '../conversation/log/person-label.ts';

export type CallPicture = { readonly track: MediaStreamTrack; readonly isScreen: boolean; readonly isOwn: boolean };

/** One person on the call, with all that their devices show. */
export type CallTile = {
  readonly participant: string;
  readonly name: string;
  readonly isSelf: boolean;
  readonly isMuted: boolean;
  /** Why there is nothing to see or hear yet. */
  readonly note: string | null;
  /** There is no direct way to this person. */
  readonly isUnreached: boolean;
  readonly pictures: readonly CallPicture[];
};

export type CallTilesNeeds = {
  readonly callId: string;
  readonly participants: readonly Participant[];
  readonly labels: PersonLabel;
  readonly own: readonly LocalTrack[];
  readonly received: readonly ReceivedTrack[];
  stateOf(device: string): RouteState | null;
  /** Relays can carry the call where there is no direct way. */
  readonly hasRelay: boolean;
};

const WAYS = ['connected', 'relaying', 'connecting', 'resting'] as const satisfies readonly RouteState[];
const NOTES: Readonly<Record<RouteState, string | null>> = {
  connected: null,
  relaying: 'connecting via relay…',
  connecting: 'connecting…',
  resting: 'could not connect, trying again',
};

/** This person comes last, as the others see them first. */
export function callTiles(needs: CallTilesNeeds): readonly CallTile[] {
  const { callId, participants, labels, own, received, stateOf, hasRelay } = needs;
  const [self] = participants;
  const onCall = participants.filter(({ call }) => call?.id === callId);

  function picturesOf({ participant, tracks }: Participant): readonly CallPicture[] {
    const shown = received.flatMap(({ role, track, ...from }) => {
      // what is received never stops: the room's entries say what is on
      const isOn =
        from.participant === participant && tracks.some((on) => on.device === from.device && on.role === role);
      return isOn && track.kind === 'video' ? [{ track, isScreen: role === 'screen', isOwn: false }] : [];
    });
    const mine = participant === self?.participant ? own.filter(({ track }) => track.kind === 'video') : [];
    return [...shown, ...mine.map(({ role, track }) => ({ track, isScreen: role === 'screen', isOwn: true }))];
  }

  /** To whichever of the person's devices it leads furthest. */
  function wayTo({ call }: Participant): RouteState {
    const states = (call?.devices ?? []).map(({ device }) => stateOf(device));
    return WAYS.find((way) => states.includes(way)) ?? 'connecting';
  }

  return [...onCall.filter((person) => person !== self), ...onCall.filter((person) => person === self)].map(
    (person) => {
      const { participant, tracks, mic } = person;
      const isSelf = participant === self?.participant;
      const way = isSelf ? 'connected' : wayTo(person);
      const spoken = tracks.find((track) => track.role === 'mic' && (mic === null || track.device === mic));
      return {
        participant,
        name: labels(participant),
        isSelf,
        isMuted: !spoken || spoken.muted === true,
        note: way === 'relaying' && !hasRelay ? 'no relay server, still trying…' : NOTES[way],
        isUnreached: way === 'relaying' || way === 'resting',
        pictures: picturesOf(person),
      };
    },
  );
}
