import type { Clock } from '../../flow/clock.ts';
import type { CameraRung } from '../media/camera-rung.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import type { LocalTrack } from './media-slots.ts';
import type { RouteTier } from './route-tier.ts';

/** The connection with one other device of a call. Its protocol depends on the version of the other device. */
export type CallPeer = {
  /** The number of attempts that the two have made. */
  readonly generation: number;
  readonly tier: RouteTier;
  /** Connects, unless the far side has begun already. */
  begin(): void;
  /** Sends these tracks instead of the previous ones. */
  send(tracks: readonly LocalTrack[]): void;
  handleSignal(signal: CallSignal): void;
  setCameraRung(rung: CameraRung | null): void;
  /** The present network path will end soon: looks for another, and continues meanwhile. */
  findNewWay?(): void;
  /** The relays are back. */
  reconnected(): void;
  close(): void;
};

/** What all code that connects this device with others shares. */
export type CallContext = {
  /** This device's public key. */
  readonly device: string;
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  random(): number;
  /** For a connection that has lost its path: the next one may use relays. */
  allowRelays(connection: RTCPeerConnection): void;
};

export type CallPeerNeeds = {
  readonly remoteDevice: string;
  /** The number of earlier attempts. New ones continue from there. */
  readonly generation: number;
  /** The kind of connection that is tried first. */
  readonly tier: RouteTier;
  readonly tracks: readonly LocalTrack[];
  openConnection(tier: RouteTier): RTCPeerConnection;
  /** Whether another way should be tried before relays. Then this connection fails when there is no direct path. */
  hasDetour(): boolean;
  /** Passes a signal to relays, which may lose it. */
  transmit(signal: CallSignal): void;
  onTrack(received: PeerTrack): void;
  onConnected(): void;
  /** There is no direct path: from now on the connection may use relays. */
  onRelays(): void;
  onFailed(): void;
};

/** The transceiver that receives the track. */
type Received = { readonly transceiver: RTCRtpTransceiver };
export type SlotTrack = LocalTrack & Received;
export type NamedTrack = { readonly trackId: string; readonly track: MediaStreamTrack } & Received;
/** Another track of the same role replaces it. Older versions say only in the room what a track is, by its id. */
export type PeerTrack = SlotTrack | NamedTrack;
