import type { LocalTrack } from '../../../lib/calls/peers/media-slots.ts';
import type { Clock } from '../../../lib/flow/clock.ts';

export type LocalDevice = 'mic' | 'camera';

/** What an open device hears of the call, and tells it. */
export type DeviceUse = {
  /** Aborts when the device is no longer needed. */
  readonly signal: AbortSignal;
  /** It has gone by itself: another one takes its place while the person wants one. */
  lost(): void;
  /** It cannot go on in the way that the person has chosen, and is off until they ask for it again. */
  failed(error: unknown): void;
};

/** The person's own microphone and camera. Each gives what goes into the call. */
export type LocalDevices = { open(device: LocalDevice, use: OpenDeviceUse): Promise<MediaStreamTrack> };

export type OpenDeviceUse = DeviceUse & {
  /** The system has muted it, as with a key on the keyboard or for a phone call, or gives it back. */
  muted(isMuted: boolean): void;
};

export type LocalTracksNeeds = {
  readonly devices: LocalDevices;
  readonly clock: Clock;
  /** Something is on that was off, or the other way round. */
  onChange(): void;
  /** It did not start, or cannot go on. */
  onFailure(device: LocalDevice, error: unknown): void;
};

/** What this device gives into a call. */
export type LocalTracks = {
  readonly all: readonly LocalTrack[];
  track(device: LocalDevice): MediaStreamTrack | null;
  /** What its button says: also of one that still starts. */
  isOn(device: LocalDevice): boolean;
  /** Devices that the person wants on and the system has muted. They come back by themselves, or when turned on again. */
  readonly muted: readonly LocalDevice[];
  /**
   * The device follows as soon as it can. A microphone stays open and gives silence while it is off, so that the person is heard
   * at once afterwards; the light of a camera goes out.
   */
  turn(device: LocalDevice, isOn: boolean): void;
  /** Opens it anew: the person has chosen another one. */
  renew(device: LocalDevice): void;
  /** Stops all devices, also those that are still being opened. */
  stop(): void;
};

type Use = { readonly end: AbortController; track: MediaStreamTrack | null; isMuted: boolean };

/** A device that is lost sooner would only be lost again. */
const WORKED_MS = 3000;
/** Engines also call a camera muted that stalls for a moment. */
const MUTED_MS = 1000;

/** There is what the person wants, and what is. Only the person's own presses make a wish, and whatever ends one ends it for good. */
export function createLocalTracks({ devices, clock, onChange, onFailure }: LocalTracksNeeds): LocalTracks {
  const wanted = new Set<LocalDevice>();
  const uses = new Map<LocalDevice, Use>();
  let isOver = false;

  const isMuted = (device: LocalDevice) => wanted.has(device) && uses.get(device)?.isMuted === true;
  const isOn = (device: LocalDevice) => wanted.has(device) && !isMuted(device);
  /** A muted camera stays open, and shows nothing. */
  const given = (device: LocalDevice) => (device === 'mic' || isOn(device) ? (uses.get(device)?.track ?? null) : null);

  /** Brings what is after what is wanted. */
  function follow(device: LocalDevice): void {
    const use = uses.get(device);
    const isWanted = wanted.has(device);
    if (!use) {
      if (isWanted) void open(device);
    } else if (device === 'camera') {
      if (!isWanted) release(device, use);
    } else if (use.track) use.track.enabled = isOn(device);
  }

  function release(device: LocalDevice, { end, track }: Use): void {
    uses.delete(device);
    end.abort();
    track?.stop();
  }

  function renew(device: LocalDevice): void {
    const use = uses.get(device);
    if (!use) return;
    release(device, use);
    follow(device);
    onChange();
  }

  async function open(device: LocalDevice): Promise<void> {
    const use: Use = { end: new AbortController(), track: null, isMuted: false };
    const { signal } = use.end;
    uses.set(device, use);
    let openedAt = Number.POSITIVE_INFINITY;
    let stopWaiting = () => {};
    signal.addEventListener('abort', () => stopWaiting());

    function become(isMuted: boolean): void {
      if (signal.aborted || use.isMuted === isMuted) return;
      use.isMuted = isMuted;
      follow(device);
      onChange();
    }

    function muted(isMuted: boolean): void {
      stopWaiting();
      if (isMuted) stopWaiting = clock.later(() => become(true), MUTED_MS);
      else become(false);
    }

    function failed(error: unknown): void {
      if (signal.aborted) return;
      release(device, use);
      wanted.delete(device);
      onFailure(device, error);
      onChange();
    }

    function lost(): void {
      if (signal.aborted) return;
      if (clock.steadyMs() < openedAt + WORKED_MS) failed(new Error(`The ${device} went as soon as it came.`));
      else renew(device);
    }

    try {
      const track = await devices.open(device, { signal, muted, lost, failed });
      if (signal.aborted) return track.stop();
      openedAt = clock.steadyMs();
      track.addEventListener('ended', lost);
      use.track = track;
      // it may have been turned off meanwhile
      follow(device);
      onChange();
    } catch (error) {
      failed(error);
    }
  }

  return {
    get all() {
      return [...uses.keys()].flatMap((role) => {
        const track = given(role);
        return track ? { role, track } : [];
      });
    },
    track: given,
    isOn,
    get muted() {
      return [...wanted].filter(isMuted);
    },
    turn(device, next) {
      if (isOver) return;
      const wasWanted = wanted.has(device);
      if (next) wanted.add(device);
      else wanted.delete(device);
      // a device that is opened anew may work again
      if (isMuted(device)) return renew(device);
      if (wasWanted === next) return;
      follow(device);
      onChange();
    },
    renew,
    stop() {
      isOver = true;
      wanted.clear();
      for (const [device, use] of uses) release(device, use);
    },
  };
}
