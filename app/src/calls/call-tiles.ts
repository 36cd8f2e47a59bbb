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
  readonly pictures: readonly CallPicture[];
};

export type CallTilesNeeds = {
  readonly callId: string;
  readonly participants: readonly Participant[];
  readonly labels: PersonLabel;
  readonly own: readonly LocalTrack[];
  readonly received: readonly ReceivedTrack[];
  stateOf(device: string): RouteState | null;
};

/** This person comes last, as the others see them first. */
export function callTiles(needs: CallTilesNeeds): readonly CallTile[] {
  const { callId, participants, labels, own, received, stateOf } = needs;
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

  function noteOf({ call }: Participant): string | null {
    const states = (call?.devices ?? []).map(({ device }) => stateOf(device));
    if (states.includes('connected')) return null;
    return states.every((state) => state === 'resting') ? 'could not connect, trying again' : 'connecting…';
  }

  return [...onCall.filter((person) => person !== self), ...onCall.filter((person) => person === self)].map(
    (person) => {
      const { participant, tracks, mic } = person;
      const spoken = tracks.find((track) => track.role === 'mic' && (mic === null || track.device === mic));
      return {
        participant,
        name: labels(participant),
        isSelf: participant === self?.participant,
        isMuted: !spoken || spoken.muted === true,
        note: participant === self?.participant ? null : noteOf(person),
        pictures: picturesOf(person),
      };
    },
  );
}
