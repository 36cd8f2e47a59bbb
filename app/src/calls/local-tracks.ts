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
export type LocalDevices = { open(device: LocalDevice, use: DeviceUse): Promise<MediaStreamTrack> };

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

type Use = { readonly end: AbortController; track: MediaStreamTrack | null };

/** A device that is lost sooner would only be lost again. */
const WORKED_MS = 3000;

/** There is what the person wants, and what is. Only the person's own presses make a wish, and whatever ends one ends it for good. */
export function createLocalTracks({ devices, clock, onChange, onFailure }: LocalTracksNeeds): LocalTracks {
  const wanted = new Set<LocalDevice>();
  const uses = new Map<LocalDevice, Use>();
  let isOver = false;

  /** Brings what is after what is wanted. */
  function follow(device: LocalDevice): void {
    const use = uses.get(device);
    const isWanted = wanted.has(device);
    if (!use) {
      if (isWanted) void open(device);
    } else if (device === 'camera') {
      if (!isWanted) release(device, use);
    } else if (use.track) use.track.enabled = isWanted;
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
    const use: Use = { end: new AbortController(), track: null };
    const { signal } = use.end;
    uses.set(device, use);
    let openedAt = Number.POSITIVE_INFINITY;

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
      const track = await devices.open(device, { signal, lost, failed });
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
      return Array.from(uses, ([role, { track }]) => track && { role, track }).filter((each) => each !== null);
    },
    track: (device) => uses.get(device)?.track ?? null,
    isOn: (device) => wanted.has(device),
    turn(device, isOn) {
      if (isOver || wanted.has(device) === isOn) return;
      if (isOn) wanted.add(device);
      else wanted.delete(device);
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
