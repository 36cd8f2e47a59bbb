import { TRACK_ROLES, type TrackRole } from '../../room/wire/roster-entry.ts';
import { applySenderEncoding, type CameraRung } from '../media/camera-rung.ts';
import type { SlotMap } from '../signals/call-signal.ts';

export type LocalTrack = { readonly role: TrackRole; readonly track: MediaStreamTrack };

/**
 * Four places for media, one for each role, that stand from the first offer on. Tracks come and go in them without another
 * word between the devices.
 */
export type MediaSlots = {
  /** Null while the engine has not numbered them. */
  map(): SlotMap | null;
  /** Puts these in, and takes out what is not among them. Gives whether every slot did as it was told. */
  apply(tracks: readonly LocalTrack[]): Promise<boolean>;
  /** What is being sent. */
  sent(): ReadonlySet<TrackRole>;
  /** Takes the track out and puts it in again. False when it does not go in. */
  refresh(role: TrackRole): Promise<boolean>;
  limitCamera(rung: CameraRung | null): void;
};

/** The order in which they are offered. */
const SLOTS: readonly (readonly [TrackRole, 'audio' | 'video'])[] = [
  ['mic', 'audio'],
  ['camera', 'video'],
  ['screen', 'video'],
  ['screen-audio', 'audio'],
];

type Transceivers = ReadonlyMap<TrackRole, RTCRtpTransceiver>;

/** Does what has to be done before anything passes there. It throws when it cannot: then nothing does. */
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

/** For those that the far side has offered. Null when they are not there. */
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

/** Firefox goes on sending the last picture of a track that was taken out, once a second. */
async function rest(sender: RTCRtpSender): Promise<void> {
  const parameters = sender.getParameters();
  const [encoding] = parameters.encodings;
  const active = sender.track !== null;
  if (!encoding || encoding.active === active) return;
  encoding.active = active;
  await sender.setParameters(parameters);
}

function createSlots(transceivers: Transceivers): MediaSlots {
  async function put(sender: RTCRtpSender, track: MediaStreamTrack | null): Promise<boolean> {
    try {
      if (sender.track !== track) await sender.replaceTrack(track);
      await rest(sender).catch(() => {});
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
      const done = [...transceivers].map(([role, { sender }]) => put(sender, wanted.get(role) ?? null));
      return (await Promise.all(done)).every(Boolean);
    },
    sent: () => new Set([...transceivers].flatMap(([role, { sender }]) => (sender.track ? [role] : []))),
    async refresh(role) {
      const sender = transceivers.get(role)?.sender;
      const track = sender?.track;
      return !sender || !track || ((await put(sender, null)) && (await put(sender, track)));
    },
    limitCamera(rung) {
      const sender = transceivers.get('camera')?.sender;
      // an engine that refuses the limit sends as before
      if (sender) applySenderEncoding(sender, rung).catch(() => {});
    },
  };
}
