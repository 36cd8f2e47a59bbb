import type { RosterTrack, TrackRole } from '../../room/wire/roster-entry.ts';

export type MediaKind = 'audio' | 'video';

/** A received track. Some devices say only in the room what it is. */
export type ReceiverRecord = {
  readonly track: MediaStreamTrack;
  /** The id that the far side gave it. */
  readonly trackId: string | null;
  /** The role of the slot that receives it. */
  readonly role: TrackRole | null;
  /** The connection still receives media here. */
  readonly receives: boolean;
  /** Media arrived a moment ago. */
  readonly progressing: boolean;
};

export type AssignNeeds = {
  readonly kind: MediaKind;
  readonly adverts: readonly RosterTrack[];
  readonly receivers: readonly ReceiverRecord[];
  /** The roles that the tracks had before. */
  readonly bound: ReadonlyMap<TrackRole, MediaStreamTrack>;
};

/** When a track could have either of two roles, it gets the first. */
const ROLES_OF_KIND: Readonly<Record<MediaKind, readonly TrackRole[]>> = {
  video: ['camera', 'screen'],
  audio: ['mic', 'screen-audio'],
};

/**
 * The role of each track of one device. The device's announcement in the room may come late, or name a track that it has
 * replaced since.
 */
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
