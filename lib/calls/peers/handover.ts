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

/** While another connection takes the place of one that stands, that one goes on: so nobody's picture stops. */
export type Handover<Track> = {
  readonly retiring: Retiring | null;
  begin(before: Retiring): void;
  /** What the new one brings is seen once it carries something. */
  receive(track: Track): void;
  /** The new one stands. */
  finish(): void;
  /** The new one has failed, and yet another one takes its place. */
  forget(): void;
  /** Neither is wanted any longer. */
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
