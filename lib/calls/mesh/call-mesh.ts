import { nowSeconds, type Seconds } from '../../flow/clock.ts';
import { createListeners } from '../../flow/listeners.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { ROOM_EVENT_KINDS } from '../../room/kinds.ts';
import type { TrackRole } from '../../room/wire/roster-entry.ts';
import type { RoomSession } from '../../session/room-session.ts';
import type { Assisting, AssistingNeeds } from '../assist/assisting.ts';
import { createForwarding } from '../forwarding/forwarding.ts';
import { assignReceivedTracks, type ReceiverRecord } from '../media/assign-tracks.ts';
import { cameraRungFor } from '../media/camera-rung.ts';
import { lastPacketAt, TrackProgress } from '../media/track-progress.ts';
import type { CallContext, CallPeer, CallPeerNeeds, PeerTrack } from '../peers/call-peer.ts';
import { limitOpenings } from '../peers/limit-openings.ts';
import type { LocalTrack } from '../peers/media-slots.ts';
import { createNegotiatingPeer } from '../peers/negotiating-peer.ts';
import { isOpeningOffer } from '../peers/offer-generation.ts';
import type { RouteTier } from '../peers/route-tier.ts';
import { createSlotConnection } from '../peers/slot-connection.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import { createInboundSignalLimiter } from '../signals/inbound-signal-limiter.ts';
import { openCallSignal, sealCallSignal } from '../signals/sealed-signal.ts';
import type { ShareAnnotation } from '../signals/share-annotation.ts';
import { devicesToReach, type ReachedDevice, type ReachOrder } from './call-devices.ts';
import { type CallRoute, createCallRoute, type RouteState } from './call-route.ts';
import { createEarlySignals } from './early-signals.ts';

export type CallMeshNeeds = CallContext & {
  readonly session: Pick<RoomSession, 'roomId' | 'participants' | 'onChange' | 'calls' | 'descriptors'>;
  /** The secret half of this device's key. */
  readonly deviceSk: Uint8Array;
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  /** When the room ends. */
  readonly endsAt?: Seconds | undefined;
  /** Without it, the first members who came have priority. */
  readonly order?: ReachOrder | undefined;
  /** Without a device, the connection leads to a forwarder. */
  openConnection(tier: RouteTier, device?: string): RTCPeerConnection;
  /** Lets other devices on the call forward media, and does the same for them. Absent where no device does so. */
  readonly openAssisting?: ((context: CallContext, needs: AssistingNeeds) => Assisting) | undefined;
  /** A device can be reached or no longer, or its tracks have changed. */
  onChange(): void;
};

export type ReceivedTrack = LocalTrack & {
  readonly participant: string;
  readonly device: string;
  /** When the last packet arrived, by the engine's own clock. */
  packetAt(): number;
};

/**
 * Connects this device with all others on its call, and with no one else. Create it before the device enters the call, so that
 * it learns of that.
 */
export type CallMesh = {
  /** Sets the tracks that the others see and hear. */
  publish(tracks: readonly LocalTrack[]): void;
  /** All received tracks, also silent and dark ones. The roster says which are on. */
  received(): readonly ReceivedTrack[];
  /** Null for a device that is not on the call. */
  stateOf(device: string): RouteState | null;
  /** There was a connection with the device a moment ago. */
  isLost(device: string): boolean;
  /** The device on the call that forwards the media, or was asked to. Null for all other ways. */
  helperOf(device: string): string | null;
  /** Draws on a shared screen, for all devices on the call. Returns how many devices are told. */
  publishAnnotation(annotation: ShareAnnotation): number;
  /** The listener gets the drawings of others, and their participant. */
  onAnnotation(listener: (annotation: ShareAnnotation, participant: string) => void): () => void;
  /** Call this when relays answer again after a break. */
  reconnected(): void;
  /** Call this when the present network paths will end soon. */
  findNewWays(): void;
  /** Call this when other devices should be connected, although none has entered or left. */
  follow(): void;
  close(): void;
};

/** Within 20 seconds. Drawing takes more signals than connecting. */
const MOST_ANNOTATIONS = 480;

/**
 * People on two calls of one room soon come together on one of them. A member who has really left must not hear the call for
 * longer than this.
 */
const MOVING_MS = 25_000;

/** For all devices of one person, within 20 seconds. */
const MOST_OPENINGS = 24;

/** The connection with one device. */
type Way = {
  readonly participant: string;
  readonly route: CallRoute;
  /** A helper has offered to forward the call, after there was no direct way. */
  askForHelp(): void;
  /** By role, or by the track itself where the role is announced only in the room. */
  readonly received: Map<string, PeerTrack>;
  /** The role of each track at the last request. */
  assigned: ReadonlyMap<TrackRole, MediaStreamTrack>;
  /** The version of the call protocol that the device really uses, whatever its roster entry says. */
  profile: ReachedDevice['callProfile'];
  /** Its signals have shown that it has an older version. */
  isOutdated: boolean;
  peer: CallPeer | null;
  /** Since when the person is on another call of the room. */
  movedAt: number | null;
  /** The kind of connection that worked last. Where only relays work, a direct one is not tried again. */
  tier: RouteTier;
};

export function createCallMesh(needs: CallMeshNeeds): CallMesh {
  const { session, device: own, deviceSk, transport, endsAt, clock, random, onChange } = needs;
  const { roomId } = session;
  const context: CallContext = { device: own, clock, random, allowRelays: needs.allowRelays };
  const ways = new Map<string, Way>();
  /** By device: how many connections the two have tried. A used number is never used again. */
  const generations = new Map<string, number>();
  /** By person: whether another connection to them may be opened. */
  const openings = new Map<string, () => boolean>();
  const limiter = createInboundSignalLimiter(clock);
  const drawing = createInboundSignalLimiter(clock, MOST_ANNOTATIONS);
  const annotations = createListeners<[ShareAnnotation, string]>('call');
  const early = createEarlySignals(clock);
  const progress = new TrackProgress();
  const forwarding = createForwarding(context, {
    session,
    openConnection: (tier) => needs.openConnection(tier),
    transmit,
    isOnCall: (device) => ways.has(device),
  });
  const assisting = needs.openAssisting?.(context, {
    session,
    deviceSk,
    transmit,
    openConnection: () => needs.openConnection('assist'),
    isNear(device) {
      const way = ways.get(device);
      return way?.route.state === 'connected' && way.peer?.tier === 'direct';
    },
  });
  let tracks: readonly LocalTrack[] = [];
  /** The call of this device at the last check. */
  let enteredId: string | undefined;
  let stopWaiting = () => {};

  function transmit(recipient: string, signal: CallSignal): void {
    const event = sealCallSignal(signal, { roomId, deviceSk, recipient, now: nowSeconds(clock), expiresAt: endsAt });
    transport.publish(event).catch(() => {}); // lost signals are repeated
  }

  function hear(event: NostrEvent): void {
    if (!limiter.admitEvent(event.id) || !limiter.admitUnwrap()) return;
    // the transport has checked the event's own signature
    const opened = openCallSignal(event, { roomId, deviceSk, now: nowSeconds(clock), verify: () => true });
    if (!opened || !limiter.admitEvent(opened.id)) return;
    const { from, signal } = opened;
    const way = ways.get(from);
    if (signal.annotation) {
      if (way && drawing.admitSender(from)) annotations.tell(signal.annotation, way.participant);
      return;
    }
    // a check of a relay does not belong to the call
    if (signal.relayTest || !limiter.admitSender(from)) return;
    if (signal.assist) {
      if (way) assisting?.handleSignal(from, signal);
      return;
    }
    if (way) followProfile(way, signal);
    else forwarding.handleSignal(from, signal);
    const peer = way?.peer;
    if (!peer && session.participants().some(({ devices }) => devices.includes(from))) early.keep(from, signal);
    if (isOpeningOffer(signal) || (signal.type === 'offer' && signal.gen === undefined)) way?.route.wake();
    peer?.handleSignal(signal);
  }

  function followProfile(way: Way, signal: CallSignal): void {
    const profile = signal.gen === undefined ? 1 : 2;
    // two devices that mistake each other's version would switch for ever
    if (profile === way.profile || way.isOutdated) return;
    way.profile = profile;
    way.isOutdated = profile === 1;
    if (way.peer) way.route.begin();
  }

  function reach(device: string, { participant, callProfile }: ReachedDevice, isEntering: boolean): void {
    const received: Way['received'] = new Map();
    const mayOpen = openings.get(participant) ?? limitOpenings(clock, MOST_OPENINGS);
    openings.set(participant, mayOpen);
    const route = createCallRoute({
      clock,
      random,
      onChange,
      connect() {
        disconnect(device, way);
        const common: CallPeerNeeds = {
          remoteDevice: device,
          tracks,
          openConnection,
          tier: way.tier,
          generation: generations.get(device) ?? 0,
          transmit: (signal) => transmit(device, signal),
          onTrack(next) {
            received.set('role' in next ? next.role : next.trackId, next);
            onChange();
          },
          onConnected() {
            way.tier = peer.tier;
            route.connected();
          },
          hasDetour: () => assisting?.canReach(device) || forwarding.isOffered,
          onRelays: route.relaying,
          onFailed: () => climb(peer) || route.failed(),
        };
        const peer = openPeer(common, () => climb(peer) || route.rest());
        way.peer = peer;
        for (const signal of early.take(device)) peer.handleSignal(signal);
        peer.begin();
        limitCameras();
      },
      disconnect: () => disconnect(device, way),
    });

    function openConnection(tier: RouteTier): RTCPeerConnection {
      if (!mayOpen()) throw new Error('Somebody takes too many connections.');
      return needs.openConnection(tier, device);
    }

    function openPeer(common: CallPeerNeeds, onSilent: () => void): CallPeer {
      const passedOn = { ...common, announced: () => tracksOf(device), onForwarded: route.forwarded };
      if (way.tier === 'assist' && assisting) return assisting.reach(passedOn);
      if (way.tier === 'forwarder') return forwarding.reach(passedOn);
      if (way.profile === 1) return createNegotiatingPeer(context, common);
      return createSlotConnection(context, { ...common, announced: () => announcedBy(device), onSilent });
    }

    /**
     * Tries the next kind of connection: first direct, then through a forwarder, finally over relays. False when the route does
     * not decide this.
     */
    function climb({ tier }: CallPeer): boolean {
      const next = afterTier(tier);
      if (next === null) return false;
      way.tier = next;
      route.begin(next === 'turn' ? 'relaying' : 'forwarding');
      return true;
    }

    function afterTier(tier: RouteTier): Exclude<RouteTier, 'direct'> | null {
      if (tier === 'turn') return null;
      // several devices may offer it
      if (tier !== 'forwarder' && assisting?.canReach(device)) return 'assist';
      if (tier !== 'forwarder' && forwarding.isOffered) return 'forwarder';
      return tier === 'direct' ? null : 'turn';
    }

    const way: Way = {
      participant,
      route,
      askForHelp() {
        way.tier = 'assist';
        route.begin('forwarding');
      },
      received,
      profile: callProfile,
      isOutdated: false,
      movedAt: null,
      assigned: new Map(),
      peer: null,
      tier: 'direct',
    };
    ways.set(device, way);
    // when two devices begin at once, everything is sent twice
    if (isEntering) route.begin();
    else route.expect();
    if (early.has(device)) route.wake();
  }

  const tracksOf = (device: string) =>
    session.participants().flatMap(({ tracks }) => tracks.filter((track) => track.device === device));
  const announcedBy = (device: string) => new Set(tracksOf(device).map(({ role }) => role));

  function receivedFrom(device: string, way: Way): readonly ReceivedTrack[] {
    const { participant, assigned: bound } = way;
    const arrived = [...way.received.values()];
    const receivers = arrived.map((each): ReceiverRecord => {
      const { track, transceiver } = each;
      return {
        track,
        role: 'role' in each ? each.role : null,
        trackId: 'trackId' in each ? each.trackId : null,
        receives: transceiver.currentDirection !== 'inactive' && transceiver.currentDirection !== 'sendonly',
        progressing: progress.look(track, lastPacketAt(transceiver), clock.steadyMs()),
      };
    });
    const needs = { adverts: tracksOf(device), receivers, bound };
    way.assigned = new Map([
      ...assignReceivedTracks({ kind: 'audio', ...needs }),
      ...assignReceivedTracks({ kind: 'video', ...needs }),
    ]);
    return Array.from(way.assigned, ([role, track]) => {
      const { transceiver } = arrived.find((each) => each.track === track) as PeerTrack;
      return { participant, device, role, track, packetAt: () => lastPacketAt(transceiver) };
    });
  }

  function disconnect(device: string, way: Way): void {
    if (!way.peer) return;
    generations.set(device, way.peer.generation);
    way.peer.close();
    way.peer = null;
    way.received.clear();
  }

  function leave(device: string, way: Way): void {
    way.route.close();
    disconnect(device, way);
    ways.delete(device);
  }

  function follow(): void {
    const callId = session.calls.current?.id;
    const wanted = devicesToReach(session.participants(), callId, own, needs.order);
    const isEntering = callId !== enteredId;
    enteredId = callId;
    stopWaiting();
    let wait = Number.POSITIVE_INFINITY;
    for (const [device, way] of ways) {
      if (wanted.has(device)) {
        way.movedAt = null;
        continue;
      }
      const left = callId ? movesFor(device, way, callId) : 0;
      if (left > 0) wait = Math.min(wait, left);
      else leave(device, way);
    }
    if (wait < Number.POSITIVE_INFINITY) stopWaiting = clock.later(follow, wait);
    for (const [device, found] of wanted) if (!ways.has(device)) reach(device, found, isEntering);
    forwarding.follow();
    assisting?.follow();
    for (const [device, { route, peer, askForHelp }] of ways) {
      const isLost = peer?.tier === 'turn' && route.state !== 'connected';
      if (isLost && assisting?.canReach(device)) askForHelp();
    }
    limitCameras();
    onChange();
  }

  /**
   * No one becomes silent because a member has begun another call: the others go there one after the other. The new call may
   * also come from a person's second device, which does not know yet of the call that they are on.
   */
  function movesFor(device: string, way: Way, callId: string): number {
    const person = session.participants().find(({ participant }) => participant === way.participant);
    // a program must stop hearing as soon as its permission is withdrawn
    if (!person?.call || person.agent || person.call.id === callId || !person.devices.includes(device)) return 0;
    const now = clock.steadyMs();
    way.movedAt ??= now;
    return way.movedAt + MOVING_MS - now;
  }

  function limitCameras(): void {
    const rung = cameraRungFor(ways.size);
    for (const { peer } of ways.values()) peer?.setCameraRung(rung);
  }

  const endings = [
    transport.subscribe([{ kinds: [ROOM_EVENT_KINDS.SIGNAL_WRAP], '#p': [own] }], hear),
    session.onChange(follow),
  ];

  return {
    publish(next) {
      tracks = next;
      for (const { peer } of ways.values()) peer?.send(tracks);
      forwarding.send(tracks);
    },
    received: () => [...ways].flatMap(([device, way]) => receivedFrom(device, way)),
    stateOf: (device) => ways.get(device)?.route.state ?? null,
    isLost: (device) => ways.get(device)?.route.isLost ?? false,
    helperOf: (device) => assisting?.helperOf(device) ?? null,
    publishAnnotation(annotation) {
      for (const device of ways.keys()) transmit(device, { type: 'annotation', annotation });
      return ways.size;
    },
    onAnnotation: annotations.add,
    reconnected() {
      for (const { peer } of ways.values()) peer?.reconnected();
      forwarding.reconnected();
    },
    findNewWays() {
      for (const { peer } of ways.values()) peer?.findNewWay?.();
    },
    follow,
    close() {
      for (const end of endings) end();
      stopWaiting();
      assisting?.close();
      for (const [device, way] of ways) leave(device, way);
    },
  };
}
