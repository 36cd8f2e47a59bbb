/*
 * Links two devices through a connection to each of them and one worker that they share. The
 * worker takes an encoded frame at the receiver of one connection and sends it at the sender of
 * the other, inside a frame that this device encoded from blank media. Both ends find each other
 * by a path name made of the sending device and the role.
 */
import { TRACK_ROLES, type TrackRole } from '../../room/wire/roster-entry.ts';
import type { CallContext, CallPeer } from '../peers/call-peer.ts';
import type { LocalTrack } from '../peers/media-slots.ts';
import { createSlotConnection } from '../peers/slot-connection.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import { takeCarriedCodecs } from './carried-codecs.ts';
import type { CarriedEnd, CarriedWay } from './carrier-worker.ts';

export type CarriedPairNeeds = {
  readonly devices: readonly [string, string];
  openConnection(): RTCPeerConnection;
  transmit(recipient: string, signal: CallSignal): void;
  /** Called with the number of further bytes that were forwarded. */
  onBytes(bytes: number): void;
  /** One of the two devices can no longer be reached, or never connected. */
  onFailed(): void;
};

/** Two other devices on the call, whose sound and pictures this one forwards. It can neither hear nor see them. */
export type CarriedPair = {
  readonly devices: readonly [string, string];
  handleSignal(from: string, signal: CallSignal): void;
  close(): void;
};

/** The time within which both devices have to connect. */
const COMING_MS = 30_000;

const kindOf = (role: TrackRole) => (role === 'camera' || role === 'screen' ? 'video' : 'audio');

export const canCarry = (): boolean =>
  'RTCRtpScriptTransform' in globalThis && 'MediaStreamTrackGenerator' in globalThis;

export function createCarriedPair(context: CallContext, needs: CarriedPairNeeds): CarriedPair {
  const { devices, transmit, openConnection } = needs;
  const [one, other] = devices;
  const worker = new Worker(new URL('./carrier-worker.ts', import.meta.url), { type: 'module' });
  // The worker gathers at least 65,536 bytes before each message, so the total lags behind a
  // little.
  worker.addEventListener('message', ({ data }: MessageEvent<number>) => needs.onBytes(data));
  const missing = new Set(devices);
  // One connected device is not enough: if the other is still missing after 30 seconds, the pair
  // fails.
  const stopWaiting = context.clock.later(() => missing.size > 0 && needs.onFailed(), COMING_MS);

  const join = (media: { transform?: unknown }, end: CarriedEnd) => {
    media.transform = new RTCRtpScriptTransform(worker, end);
  };

  /** The connection to one of them, which gets the media of the other one. */
  function openLeg(device: string, far: string): readonly [string, Leg] {
    const tracks = TRACK_ROLES.map((role): LocalTrack => {
      const kind = kindOf(role);
      const track = new MediaStreamTrackGenerator<VideoFrame | AudioData>({ kind });
      // The path is named after the far device, whose media leaves on this connection. The worker
      // ignores a transform whose path it does not know, so this is sent before the connection is
      // created.
      const way: CarriedWay = { name: `${far} ${role}`, isPicture: kind === 'video', blanks: track.writable };
      // A stream can only be transferred, not copied, so from here on only the worker can write to
      // it.
      worker.postMessage(way, [track.writable]);
      return { role, track };
    });
    const peer = createSlotConnection(context, {
      remoteDevice: device,
      generation: 0,
      tier: 'direct',
      tracks,
      openConnection,
      prepare(place, role) {
        takeCarriedCodecs(place);
        join(place.receiver, { name: `${device} ${role}`, end: 'receiver' });
        // For devices a and b, the path "a camera" begins at the receiver of the connection to a,
        // and ends at the sender of the connection to b.
        join(place.sender, { name: `${far} ${role}`, end: 'sender' });
      },
      hasDetour: () => true,
      // The recipient looks up its helped connection by the far device, so each signal has to name
      // it.
      transmit: (signal) => transmit(device, { ...signal, assist: far }),
      onTrack() {},
      onConnected: () => missing.delete(device),
      onRelays() {},
      onFailed: needs.onFailed,
      onSilent: needs.onFailed,
    });
    return [device, { peer, tracks }];
  }

  const legs = new Map([openLeg(one, other), openLeg(other, one)]);

  return {
    devices,
    handleSignal: (from, signal) => legs.get(from)?.peer.handleSignal(signal),
    close() {
      stopWaiting();
      for (const { peer, tracks } of legs.values()) {
        peer.close();
        for (const { track } of tracks) track.stop();
      }
      worker.terminate();
    },
  };
}

type Leg = { readonly peer: CallPeer; readonly tracks: readonly LocalTrack[] };
