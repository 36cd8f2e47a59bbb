import type { Clock } from '../../flow/clock.ts';
import { createListeners } from '../../flow/listeners.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import type { CallContext, CallPeer, CallPeerNeeds } from './call-peer.ts';
import type { LocalTrack } from './media-slots.ts';
import type { RouteTier } from './route-tier.ts';

/** A clock that is this many times as fast for everything except the engine. */
export function fastClock(times: number): Clock {
  const steadyMs = () => performance.now() * times;
  return {
    nowMs: steadyMs,
    steadyMs,
    later(run, milliseconds) {
      const timer = setTimeout(run, milliseconds / times);
      return () => clearTimeout(timer);
    },
  };
}

/**
 * A clock that hardly moves by itself, so that no device gives up or reaches its limits on a busy machine. The test lets it leap ahead,
 * once all has come that it waits for.
 */
export function leapingClock(): Clock & { leap(seconds: number): Promise<void> } {
  const clock = fastClock(0.1);
  const leaps = createListeners('test clock');
  let ahead = 0;
  const steadyMs = () => clock.steadyMs() + ahead;
  return {
    nowMs: steadyMs,
    steadyMs,
    later(run, milliseconds) {
      const at = steadyMs() + milliseconds;
      let stop = () => {};
      const forget = leaps.add(wait);
      function wait(): void {
        stop();
        stop = clock.later(ring, Math.max(0, at - steadyMs()));
      }
      function ring(): void {
        forget();
        run();
      }
      wait();
      return () => {
        forget();
        stop();
      };
    },
    /** Resolves after all that fell due. */
    leap(seconds) {
      ahead += seconds * 1000;
      leaps.tell();
      return new Promise((resolve) => setTimeout(resolve));
    },
  };
}

/** The engine's own microphone and camera, for tests. */
export async function openMedia(): Promise<readonly LocalTrack[]> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true, video: { width: 320, height: 180 } });
  return stream.getTracks().map((track) => ({ role: track.kind === 'audio' ? 'mic' : 'camera', track }));
}

/** One of two devices that connect with each other. */
export type End = {
  peer: CallPeer;
  readonly connections: RTCPeerConnection[];
  readonly sent: CallSignal[];
  /** By role, or by the track's id where the far side says no more. */
  readonly seen: Map<string, MediaStreamTrack>;
  /** The peer cannot be repaired. */
  failed(): void;
  /** Starts another peer, which knows only the number of earlier attempts. */
  beginAnew(generation?: number): void;
};

type PairOptions = {
  readonly clock: Clock;
  readonly random?: () => number;
  /** With relays a connection has more time to open, which a busy engine needs while time passes fast. */
  readonly tier?: RouteTier;
  /** The tracks that both send. */
  readonly tracks: readonly LocalTrack[];
  create(context: CallContext, needs: CallPeerNeeds): CallPeer;
};

/** `line` carries the signals between the two. */
export function createPair({ clock, random = Math.random, tier = 'turn', tracks, create }: PairOptions) {
  const line = { loses: 0, doubles: 0, delays: 1 };

  function createEnd(device: string, remoteDevice: string, far: () => End): End {
    const carry = (signal: CallSignal) => clock.later(() => far().peer.handleSignal(signal), random() * line.delays);
    const context = { device, clock, random, allowRelays() {} };
    const open = (generation: number) =>
      create(context, {
        remoteDevice,
        generation,
        tier,
        tracks,
        openConnection() {
          const connection = new RTCPeerConnection({ bundlePolicy: 'max-bundle' });
          end.connections.push(connection);
          return connection;
        },
        hasDetour: () => false,
        transmit(signal) {
          end.sent.push(signal);
          if (random() >= line.loses) carry(signal);
          if (random() < line.doubles) carry(signal);
        },
        onTrack: (received) => void end.seen.set('role' in received ? received.role : received.trackId, received.track),
        onConnected() {},
        onRelays() {},
        onFailed: () => end.failed(),
      });
    const end: End = {
      peer: open(0),
      connections: [],
      sent: [],
      seen: new Map(),
      failed() {},
      beginAnew(generation = 0) {
        end.peer.close();
        end.peer = open(generation);
        end.peer.begin();
      },
    };
    return end;
  }

  const ann: End = createEnd('ann', 'ben', () => ben);
  const ben: End = createEnd('ben', 'ann', () => ann);
  return { ann, ben, line };
}

export const latest = ({ connections }: End): RTCPeerConnection => connections.at(-1) as RTCPeerConnection;

/** How many bytes have arrived. */
export async function bytesOf(connection: RTCPeerConnection, kind: string): Promise<number> {
  const stats = [...(await connection.getStats()).values()];
  const inbound = stats.filter((each) => each.type === 'inbound-rtp' && each.kind === kind);
  return inbound.reduce((sum, { bytesReceived }) => sum + bytesReceived, 0);
}
