import type { CallLink } from '../../session/call-link.ts';
import type { CallContext, CallPeer, CallPeerNeeds, NamedTrack } from '../peers/call-peer.ts';
import { createNegotiatingPeer } from '../peers/negotiating-peer.ts';
import { createFrameProtection } from './frame-protection.ts';
import { codecPrefixLength } from './media-frame.ts';

export type ForwarderLineNeeds = Pick<
  CallPeerNeeds,
  'generation' | 'tracks' | 'openConnection' | 'transmit' | 'onFailed'
> & {
  /** The forwarder's key. */
  readonly forwarder: string;
  readonly followKey: CallLink['followKey'];
  onChange(): void;
};

/** The connection to a forwarder. All media on it are sealed. */
export type ForwarderLine = Pick<
  CallPeer,
  'generation' | 'begin' | 'send' | 'handleSignal' | 'reconnected' | 'close'
> & {
  readonly forwarder: string;
  readonly isUp: boolean;
  /** The tracks of other devices, by the transceiver that receives them. */
  readonly offered: ReadonlyMap<RTCRtpTransceiver, NamedTrack>;
  /** Starts to open the media that come in there, which this device has sealed. False when that is impossible. */
  unseal(place: RTCRtpTransceiver, device: string): boolean;
  readStats(): Promise<readonly Readonly<Record<string, unknown>>[]>;
};

const openWorker = () => new Worker(new URL('./frame-worker-start.ts', import.meta.url), { type: 'module' });

export function createForwarderLine(context: CallContext, needs: ForwarderLineNeeds): ForwarderLine {
  const { device } = context;
  const { forwarder, onChange } = needs;
  const protection = createFrameProtection(openWorker);
  const stopKeys = needs.followKey(protection.rekey);
  const offered = new Map<RTCRtpTransceiver, NamedTrack>();
  const sealed = new WeakSet<RTCRtpTransceiver>();
  let connection: RTCPeerConnection | null = null;
  let isUp = false;
  const peer = createNegotiatingPeer(context, {
    remoteDevice: forwarder,
    generation: needs.generation,
    tracks: needs.tracks,
    tier: 'forwarder',
    hasDetour: () => false,
    onRelays() {},
    transmit: needs.transmit,
    onFailed: needs.onFailed,
    seal(place) {
      if (sealed.has(place)) return true;
      place.setCodecPreferences(sealableCodecs(place.receiver.track.kind));
      // media of other devices do not open with this device's own key
      const { sender, receiver } = place;
      const isSealed = protection.protectSender(sender, device) && protection.protectReceiver(receiver, device);
      if (isSealed) sealed.add(place);
      return isSealed;
    },
    openConnection(tier) {
      offered.clear();
      connection = needs.openConnection(tier);
      return connection;
    },
    onTrack(track) {
      if ('trackId' in track) offered.set(track.transceiver, track);
      onChange();
    },
    onConnected() {
      isUp = true;
      onChange();
    },
  });
  return {
    forwarder,
    offered,
    get isUp() {
      return isUp;
    },
    get generation() {
      return peer.generation;
    },
    unseal: ({ receiver }, sender) => protection.protectReceiver(receiver, sender),
    async readStats() {
      const stats = await connection?.getStats().catch(() => null); // the connection has just closed
      return [...(stats?.values() ?? [])];
    },
    begin: peer.begin,
    send: peer.send,
    handleSignal: peer.handleSignal,
    reconnected: peer.reconnected,
    close() {
      peer.close();
      stopKeys();
      protection.close();
    },
  };
}

/** Other codecs cannot be sealed, and a shorter description passes more relays. */
const sealableCodecs = (kind: string): RTCRtpCodec[] =>
  (RTCRtpReceiver.getCapabilities(kind)?.codecs ?? []).filter(
    ({ mimeType }) => mimeType === 'video/rtx' || codecPrefixLength(mimeType, false) !== null,
  );
