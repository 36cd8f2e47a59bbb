import { every } from '../../flow/clock.ts';
import type { RosterTrack } from '../../room/wire/roster-entry.ts';
import type { RoomSession } from '../../session/room-session.ts';
import type { CallContext, CallPeer, CallPeerNeeds, NamedTrack } from '../peers/call-peer.ts';
import type { LocalTrack } from '../peers/media-slots.ts';
import { createSlotHealth } from '../repair/slot-health.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import { chooseForwarder, namedHere } from './choose-forwarder.ts';
import { createForwarderLine, type ForwarderLine } from './forwarder-line.ts';

export type ForwardingNeeds = Pick<CallPeerNeeds, 'openConnection'> & {
  readonly session: Pick<RoomSession, 'participants' | 'calls' | 'descriptors'>;
  transmit(recipient: string, signal: CallSignal): void;
  isOnCall(device: string): boolean;
};

export type ForwardedPeerNeeds = Pick<CallPeerNeeds, 'remoteDevice' | 'generation' | 'onTrack' | 'onFailed'> & {
  /** The tracks that the device announces. */
  announced(): readonly RosterTrack[];
  /** Everything that the device announces arrives. */
  onForwarded(): void;
};

/**
 * Reaches devices through a server that forwards everybody's media, and can decrypt none unless a member of the room runs it.
 * One connection serves all devices without a direct way, and exists only while there are some. Direct connections continue
 * beside it. Otherwise the member who names a forwarder could cut off everybody.
 */
export type Forwarding = {
  /** A forwarder is named in the room, and may be tried. */
  readonly isOffered: boolean;
  reach(needs: ForwardedPeerNeeds): CallPeer;
  send(tracks: readonly LocalTrack[]): void;
  handleSignal(from: string, signal: CallSignal): void;
  /** Call this when a device has entered or left, or its tracks have changed. */
  follow(): void;
  reconnected(): void;
};

type Carried = ForwardedPeerNeeds & {
  readonly health: ReturnType<typeof createSlotHealth>;
  readonly taken: WeakSet<NamedTrack>;
};

const LOOK_MS = 2000;

export function createForwarding(context: CallContext, needs: ForwardingNeeds): Forwarding {
  const { device: own, clock } = context;
  const { session } = needs;
  const carried = new Map<string, Carried>();
  const failed = new Set<string>();
  let tracks: readonly LocalTrack[] = [];
  let line: ForwarderLine | null = null;
  let lastOffer = 0;
  let stopLooking = () => {};

  /**
   * A forwarder could pass the media to any holder of the room's key. Programs without permission and removed members must not
   * hear them.
   */
  const isOverheard = () =>
    tracks.length > 0 && (session.calls.isExposed || session.participants().some(({ agent }) => agent));

  const offers = () => namedHere(session.descriptors.all(), session.participants());
  const isNamed = (forwarder: string) =>
    offers().some(({ forwarders }) => forwarders.some(({ pubkey }) => pubkey === forwarder));

  function choose(): string | null {
    if (isOverheard() || !('RTCRtpScriptTransform' in globalThis)) return null;
    const [latest] = offers();
    // a device of the call would treat the offer to a forwarder as its own
    const mayTry = (key: string) => key !== own && !failed.has(key) && !needs.isOnCall(key);
    return chooseForwarder(latest?.forwarders ?? [], mayTry);
  }

  function open(forwarder: string): void {
    line = createForwarderLine(context, {
      forwarder,
      generation: lastOffer,
      tracks,
      openConnection: needs.openConnection,
      followKey: session.calls.followKey,
      transmit: (signal) => needs.transmit(forwarder, signal),
      onChange() {
        follow();
        void look();
      },
      onFailed() {
        failed.add(forwarder);
        giveUp();
      },
    });
    stopLooking = every(clock, LOOK_MS, () => void look());
    line.begin();
  }

  function close(): void {
    lastOffer = line?.generation ?? lastOffer;
    stopLooking();
    line?.close();
    line = null;
  }

  /** Makes each device look for another way. */
  function giveUp(): void {
    close();
    for (const { onFailed } of [...carried.values()]) onFailed();
  }

  function follow(): void {
    if (line && (isOverheard() || !isNamed(line.forwarder))) giveUp();
    for (const [place, track] of line?.offered ?? []) {
      if (place.direction === 'stopped') continue;
      const isOf = ({ announced }: Carried) => announced().some(({ trackId }) => trackId === track.trackId);
      const taker = [...carried.values()].find(isOf);
      place.direction = taker ? 'recvonly' : 'inactive';
      if (!taker || taker.taken.has(track) || !line?.unseal(place, taker.remoteDevice)) continue;
      taker.taken.add(track);
      taker.onTrack(track);
    }
  }

  async function look(): Promise<void> {
    const looked = line;
    if (!looked?.isUp) return;
    const stats = await looked.readStats();
    if (line !== looked) return;
    const at = clock.steadyMs();
    for (const each of [...carried.values()]) {
      const adverts = each.announced();
      const announced = new Set(adverts.map(({ role }) => role));
      const slots = new Map(
        [...looked.offered].flatMap(([{ mid }, { trackId }]) => {
          const role = adverts.find((advert) => advert.trackId === trackId)?.role;
          return mid && role ? [[mid, role] as const] : [];
        }),
      );
      const { progressed, isSilent } = each.health({ at, stats, slots, announced, sent: new Set() });
      if (isSilent) each.onFailed();
      else if (progressed || announced.size === 0) each.onForwarded();
    }
  }

  return {
    get isOffered() {
      return line !== null || choose() !== null;
    },
    reach: (peer) => ({
      generation: peer.generation,
      tier: 'forwarder',
      begin() {
        carried.set(peer.remoteDevice, { ...peer, health: createSlotHealth(), taken: new WeakSet() });
        const forwarder = line ? null : choose();
        if (forwarder) open(forwarder);
        else if (!line) peer.onFailed();
        follow();
      },
      // an offer from this device means that it did not get through by the forwarder
      handleSignal: ({ type, tier }) => type === 'offer' && tier === 'turn' && peer.onFailed(),
      close() {
        carried.delete(peer.remoteDevice);
        if (carried.size === 0) close();
      },
      // this device's media are sent to the forwarder once for everybody
      send() {},
      setCameraRung() {},
      reconnected() {},
    }),
    send(next) {
      tracks = next;
      follow();
      line?.send(tracks);
    },
    handleSignal(from, signal) {
      if (from === line?.forwarder) line.handleSignal(signal);
    },
    follow,
    reconnected: () => line?.reconnected(),
  };
}
