import type { RosterTrack, TrackRole } from '../../room/wire/roster-entry.ts';

export type MediaKind = 'audio' | 'video';

/** A track that comes in, from a device that may say only in the room what it is. */
export type ReceiverRecord = {
  readonly track: MediaStreamTrack;
  /** As the far side called it. */
  readonly trackId: string | null;
  /** Of the slot in which it comes. */
  readonly role: TrackRole | null;
  /** The connection still takes something in here. */
  readonly receives: boolean;
  /** Something has come a moment ago. */
  readonly progressing: boolean;
};

export type AssignNeeds = {
  readonly kind: MediaKind;
  readonly adverts: readonly RosterTrack[];
  readonly receivers: readonly ReceiverRecord[];
  /** What each was taken for before. */
  readonly bound: ReadonlyMap<TrackRole, MediaStreamTrack>;
};

/** Of two that could be either, the first is the first. */
const ROLES_OF_KIND: Readonly<Record<MediaKind, readonly TrackRole[]>> = {
  video: ['camera', 'screen'],
  audio: ['mic', 'screen-audio'],
};

/** What each track of one device is. Its word in the room may come late, or name a track that it has replaced since. */
export function assignReceivedTracks(needs: AssignNeeds): ReadonlyMap<TrackRole, MediaStreamTrack> {
  const { kind, adverts, receivers, bound } = needs;
  const live = receivers.filter(({ track }) => track.kind === kind && track.readyState !== 'ended');
  const receiving = live.filter(({ receives }) => receives);
  const candidates = receiving.length > 0 ? receiving : live.filter(({ progressing }) => progressing);

  const pairs = ROLES_OF_KIND[kind].flatMap((role) => {
    const advert = adverts.find((each) => each.role === role);
    return candidates
      .filter((receiver) => receiver.role === null || receiver.role === role)
      .map(({ track, trackId, progressing, ...receiver }) => {
        const isNamed = advert !== undefined && advert.trackId === trackId;
        const score =
          (receiver.role === role ? 32 : 0) +
          (isNamed ? 8 : 0) +
          (bound.get(role) === track ? 4 : 0) +
          (progressing ? 2 : 0) +
          (advert ? 1 : 0);
        return { role, track, score };
      });
  });
  const assigned = new Map<TrackRole, MediaStreamTrack>();
  for (const { role, track } of pairs.sort((a, b) => b.score - a.score)) {
    if (!assigned.has(role) && ![...assigned.values()].includes(track)) assigned.set(role, track);
  }
  return assigned;
}
