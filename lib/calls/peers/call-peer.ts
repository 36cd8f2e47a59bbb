import type { Clock } from '../../flow/clock.ts';
import type { CameraRung } from '../media/camera-rung.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import type { LocalTrack } from './media-slots.ts';
import type { RouteTier } from './route-tier.ts';

/** The way to one other device of a call. How the two speak with each other depends on the version that the other one has. */
export type CallPeer = {
  /** How many attempts the two have numbered. */
  readonly generation: number;
  readonly tier: RouteTier;
  /** Connects, unless the far side has begun already. */
  begin(): void;
  /** These, in place of those before. */
  send(tracks: readonly LocalTrack[]): void;
  handleSignal(signal: CallSignal): void;
  setCameraRung(rung: CameraRung | null): void;
  /** The one that stands will end soon: looks for another, and goes on meanwhile. */
  findNewWay?(): void;
  /** The relays are back. */
  reconnected(): void;
  close(): void;
};

/** What everything that connects this device with another one may know. */
export type CallContext = {
  /** This device's public key. */
  readonly device: string;
  readonly clock: Clock;
  /** From 0 to below 1. */
  random(): number;
  /** For a connection that has lost its way: the next one may lead over relays. */
  allowRelays(connection: RTCPeerConnection): void;
};

export type CallPeerNeeds = {
  readonly remoteDevice: string;
  /** What came before goes on from here. */
  readonly generation: number;
  /** With which it begins. */
  readonly tier: RouteTier;
  readonly tracks: readonly LocalTrack[];
  openConnection(tier: RouteTier): RTCPeerConnection;
  /** When there is no direct way, another one comes before relays: then this one has failed. */
  hasDetour(): boolean;
  /** Hands it to relays. They may lose it. */
  transmit(signal: CallSignal): void;
  onTrack(received: PeerTrack): void;
  onConnected(): void;
  /** There is no direct way: from now on it may lead over relays. */
  onRelays(): void;
  onFailed(): void;
};

/** Where it comes in. */
type Received = { readonly transceiver: RTCRtpTransceiver };
export type SlotTrack = LocalTrack & Received;
export type NamedTrack = { readonly trackId: string; readonly track: MediaStreamTrack } & Received;
/** Another one of the same role takes its place. Older versions say only in the room what a track is, by its id. */
export type PeerTrack = SlotTrack | NamedTrack;
