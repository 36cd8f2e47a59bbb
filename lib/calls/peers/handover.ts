import type { Clock } from '../../flow/clock.ts';
import type { CameraRung } from '../media/camera-rung.ts';
import type { LocalTrack } from './media-slots.ts';

/** A connection that another one replaces. */
type Retiring = {
  send(tracks: readonly LocalTrack[]): void;
  limitCamera(rung: CameraRung | null): void;
  retire(): void;
  close(): void;
};

/** Keeps a working connection while another one takes its place, so that no picture stops. */
export type Handover<Track> = {
  readonly retiring: Retiring | null;
  begin(before: Retiring): void;
  /** A track of the new connection is shown once it carries media. */
  receive(track: Track): void;
  /** The new connection works. */
  finish(): void;
  /** The new connection has failed, and another one takes its place. */
  forget(): void;
  /** Neither connection is needed any more. */
  close(): void;
};

const HANDOVER_MS = 1000;
const LONGEST_HANDOVER_MS = 20_000;

export function createHandover<Track>(clock: Clock, onTrack: (track: Track) => void): Handover<Track> {
  let retiring: Retiring | null = null;
  let received: readonly Track[] = [];
  let stopWaiting = () => {};

  function end(): void {
    stopWaiting();
    retiring?.close();
    retiring = null;
    for (const track of received) onTrack(track);
    received = [];
  }

  function forget(): void {
    received = [];
  }

  function endIn(milliseconds: number): void {
    stopWaiting();
    stopWaiting = clock.later(end, milliseconds);
  }

  return {
    get retiring() {
      return retiring;
    },
    begin(before) {
      end();
      before.retire();
      retiring = before;
      endIn(LONGEST_HANDOVER_MS);
    },
    receive(track) {
      if (retiring) received = [...received, track];
      else onTrack(track);
    },
    finish() {
      if (retiring) endIn(HANDOVER_MS);
    },
    forget,
    close() {
      forget();
      end();
    },
  };
}
