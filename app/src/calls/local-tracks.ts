import type { LocalTrack } from '../../../lib/calls/peers/media-slots.ts';

/** The person's own microphone and camera. */
export type LocalDevices = { open(kind: 'mic' | 'camera'): Promise<MediaStreamTrack> };

export type LocalTracksNeeds = {
  readonly devices: LocalDevices;
  /** Something is on that was off, or the other way round. */
  onChange(): void;
};

/** What this device gives into a call. */
export type LocalTracks = {
  readonly all: readonly LocalTrack[];
  track(role: 'mic' | 'camera'): MediaStreamTrack | null;
  /** The microphone is on, and not muted. */
  readonly speaks: boolean;
  /** Opens the microphone, or mutes it and unmutes it. What it gives goes on, as silence, so that nobody waits afterwards. */
  toggleMic(): Promise<void>;
  mute(): void;
  /** Switched off, it is off: its light goes out. */
  toggleCamera(): Promise<void>;
  /** Also what is still being opened. */
  stop(): void;
};

type Device = 'mic' | 'camera';

export function createLocalTracks({ devices, onChange }: LocalTracksNeeds): LocalTracks {
  const tracks = new Map<Device, MediaStreamTrack>();
  const opening = new Map<Device, Promise<void>>();
  let isOver = false;

  async function open(kind: Device): Promise<void> {
    const track = await devices.open(kind);
    if (isOver) return track.stop();
    tracks.set(kind, track);
    // it was pulled out, or the system took it away
    track.addEventListener('ended', () => close(kind, track));
    onChange();
  }

  /** Whoever presses twice gets one device. */
  function openOnce(kind: Device): Promise<void> {
    const started = opening.get(kind) ?? open(kind).finally(() => opening.delete(kind));
    opening.set(kind, started);
    return started;
  }

  function close(kind: Device, track: MediaStreamTrack): void {
    track.stop();
    if (tracks.get(kind) !== track) return;
    tracks.delete(kind);
    if (!isOver) onChange();
  }

  return {
    get all() {
      return Array.from(tracks, ([role, track]) => ({ role, track }));
    },
    track: (role) => tracks.get(role) ?? null,
    get speaks() {
      return tracks.get('mic')?.enabled === true;
    },
    async toggleMic() {
      const mic = tracks.get('mic');
      if (!mic) return openOnce('mic');
      mic.enabled = !mic.enabled;
      onChange();
    },
    mute() {
      const mic = tracks.get('mic');
      if (!mic?.enabled) return;
      mic.enabled = false;
      onChange();
    },
    async toggleCamera() {
      const camera = tracks.get('camera');
      if (camera) close('camera', camera);
      else await openOnce('camera');
    },
    stop() {
      isOver = true;
      for (const [kind, track] of tracks) close(kind, track);
    },
  };
}
