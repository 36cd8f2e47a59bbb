import { nowSeconds } from '../../flow/clock.ts';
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
  /** When the room ends, in whole seconds. */
  readonly endsAt?: number | undefined;
  /** Without it, whoever came first is reached first. */
  readonly order?: ReachOrder | undefined;
  /** Without a device, it leads to whoever passes the media on. */
  openConnection(tier: RouteTier, device?: string): RTCPeerConnection;
  /** Lets others on the call pass it on, and does so for them. Absent where nobody does. */
  readonly openAssisting?: ((context: CallContext, needs: AssistingNeeds) => Assisting) | undefined;
  /** Somebody can be reached or no longer, or sends something else. */
  onChange(): void;
};

export type ReceivedTrack = LocalTrack & {
  readonly participant: string;
  readonly device: string;
  /** When something last came in, by the engine's own count. */
  packetAt(): number;
};

/**
 * Connects this device with all others on the call that it is on, and with nobody else. To be made before it enters the call:
 * then it hears of that.
 */
export type CallMesh = {
  /** What the others see and hear of this device. */
  publish(tracks: readonly LocalTrack[]): void;
  /** All that comes in, also silence and darkness: the roster says what is on. */
  received(): readonly ReceivedTrack[];
  /** Null for a device that is not on the call. */
  stateOf(device: string): RouteState | null;
  /** The device of somebody else on the call who passes it on, or is asked to. Null for all other ways. */
  helperOf(device: string): string | null;
  /** Draws on a shared screen, for everybody on the call. Gives how many devices are told. */
  publishAnnotation(annotation: ShareAnnotation): number;
  /** Told what others draw, and who it is. */
  onAnnotation(listener: (annotation: ShareAnnotation, participant: string) => void): () => void;
  /** Relays answer again, after none did. */
  reconnected(): void;
  /** The ways that stand will end soon. */
  findNewWays(): void;
  /** Others are to be reached, though nobody came or went. */
  follow(): void;
  close(): void;
};

/** Within 20 seconds: whoever draws says more than who connects. */
const MOST_ANNOTATIONS = 480;

/** People on two calls of one room soon come together on one of them. Whoever has left must not hear the call for longer. */
const MOVING_MS = 25_000;

/** To all devices of one person, within 20 seconds. */
const MOST_OPENINGS = 24;

/** The way to one device. */
type Way = {
  readonly participant: string;
  readonly route: CallRoute;
  /** Somebody offers to pass the call on, after there was no way. */
  askForHelp(): void;
  /** By role, or by itself where that is said only in the room. */
  readonly received: Map<string, PeerTrack>;
  /** What each track was taken for when somebody last asked. */
  assigned: ReadonlyMap<TrackRole, MediaStreamTrack>;
  /** How the device speaks, whatever it says of itself in the room. */
  profile: ReachedDevice['callProfile'];
  /** Its signals have shown that it has an older version. */
  isOutdated: boolean;
  peer: CallPeer | null;
  /** Since when the person is on another call of the room. */
  movedAt: number | null;
  /** What connected last. Where only relays do, nobody waits again for a direct way. */
  tier: RouteTier;
};

export function createCallMesh(needs: CallMeshNeeds): CallMesh {
  const { session, device: own, deviceSk, transport, endsAt, clock, random, onChange } = needs;
  const { roomId } = session;
  const context: CallContext = { device: own, clock, random, allowRelays: needs.allowRelays };
  const ways = new Map<string, Way>();
  /** By device: how many connections the two have tried. Numbers that were used never come again. */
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
  /** The call on which this device was when it last looked. */
  let enteredId: string | undefined;
  let stopWaiting = () => {};

  function transmit(recipient: string, signal: CallSignal): void {
    const event = sealCallSignal(signal, { roomId, deviceSk, recipient, now: nowSeconds(clock), expiresAt: endsAt });
    transport.publish(event).catch(() => {}); // what gets lost is said again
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
    // whoever checks a relay says nothing of the call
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
    // two that take each other for different versions would change places for ever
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

    /** From the direct way to whoever passes the call on, and from there to relays. False when this is not for the route to decide. */
    function climb({ tier }: CallPeer): boolean {
      const next = afterTier(tier);
      if (next === null) return false;
      way.tier = next;
      route.begin(next === 'turn' ? 'relaying' : 'forwarding');
      return true;
    }

    function afterTier(tier: RouteTier): Exclude<RouteTier, 'direct'> | null {
      if (tier === 'turn') return null;
      // several may offer it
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
    // two that begin at once say everything twice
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
   * Nobody falls silent because somebody has begun another call: those who talk go there one after the other. It may also be
   * somebody's other device, which has not heard yet of the call that they are on.
   */
  function movesFor(device: string, way: Way, callId: string): number {
    const person = session.participants().find(({ participant }) => participant === way.participant);
    // a program must not hear on when its leave is taken back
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
