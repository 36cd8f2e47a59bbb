import { TRACK_ROLES, type TrackRole } from '../../room/wire/roster-entry.ts';
import { applySenderEncoding, type CameraRung } from '../media/camera-rung.ts';
import { changeEncoding } from '../media/sender-encoding.ts';
import type { SlotMap } from '../signals/call-signal.ts';

export type LocalTrack = { readonly role: TrackRole; readonly track: MediaStreamTrack };

/**
 * Four slots for media, one for each role, which exist from the first offer on. Tracks come and go in them without another
 * signal between the devices.
 */
export type MediaSlots = {
  /** Null while the engine has not numbered them. */
  map(): SlotMap | null;
  /** Puts these tracks into their slots, and removes all others. Returns whether every slot accepted the change. */
  apply(tracks: readonly LocalTrack[]): Promise<boolean>;
  /** The roles that are being sent. */
  sent(): ReadonlySet<TrackRole>;
  /** Removes the track and puts it in again. Returns false when that fails. */
  refresh(role: TrackRole): Promise<boolean>;
  limitCamera(rung: CameraRung | null): void;
};

/** In the order of the offer. */
const SLOTS: readonly (readonly [TrackRole, 'audio' | 'video'])[] = [
  ['mic', 'audio'],
  ['camera', 'video'],
  ['screen', 'video'],
  ['screen-audio', 'audio'],
];

type Transceivers = ReadonlyMap<TrackRole, RTCRtpTransceiver>;

/** Prepares a slot before any media pass there. When it throws, the slot is not used. */
export type PreparePlace = (place: RTCRtpTransceiver, role: TrackRole) => void;

export const openSlots = (connection: RTCPeerConnection, prepare?: PreparePlace): MediaSlots =>
  createSlots(
    new Map(
      SLOTS.map(([role, kind]) => {
        const place = connection.addTransceiver(kind);
        prepare?.(place, role);
        return [role, place];
      }),
    ),
  );

/** Finds the slots that the far side has offered. Null when they do not exist. */
export function bindSlots(connection: RTCPeerConnection, map: SlotMap, prepare?: PreparePlace): MediaSlots | null {
  const offered = connection.getTransceivers().flatMap((transceiver) => {
    const role = map.get(transceiver.mid ?? '');
    if (!role) return [];
    prepare?.(transceiver, role);
    transceiver.direction = 'sendrecv';
    return [[role, transceiver] as const];
  });
  return offered.length === TRACK_ROLES.length ? createSlots(new Map(offered)) : null;
}

function createSlots(transceivers: Transceivers): MediaSlots {
  async function put({ sender, receiver }: RTCRtpTransceiver, track: MediaStreamTrack | null): Promise<boolean> {
    try {
      if (sender.track !== track) await sender.replaceTrack(track);
      // without it, Firefox sends the last picture of a track that was taken out again and again
      if (receiver.track.kind === 'video') await changeEncoding(sender, { active: track !== null });
      return true;
    } catch {
      return false;
    }
  }

  return {
    map() {
      const named = [...transceivers].map(([role, { mid }]) => [mid, role] as const);
      return named.every((entry): entry is [string, TrackRole] => entry[0] !== null) ? new Map(named) : null;
    },
    async apply(tracks) {
      const wanted = new Map(tracks.map(({ role, track }) => [role, track]));
      const done = [...transceivers].map(([role, place]) => put(place, wanted.get(role) ?? null));
      return (await Promise.all(done)).every(Boolean);
    },
    sent: () => new Set([...transceivers].flatMap(([role, { sender }]) => (sender.track ? [role] : []))),
    async refresh(role) {
      const place = transceivers.get(role);
      const track = place?.sender.track;
      return !place || !track || ((await put(place, null)) && (await put(place, track)));
    },
    limitCamera(rung) {
      const sender = transceivers.get('camera')?.sender;
      // an engine that refuses the limit sends as before
      if (sender) applySenderEncoding(sender, rung).catch(() => {});
    },
  };
}
