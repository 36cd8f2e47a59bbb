import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { createTurns } from '../../flow/turns.ts';
import { parseJson } from '../../parse-json.ts';
import { TRACK_ROLES, type TrackRole } from '../../room/wire/roster-entry.ts';
import type { CameraRung } from '../media/camera-rung.ts';
import { sanitiseCandidate, sanitiseSdpCandidates } from '../media/candidate-privacy.ts';
import { withoutStrayFeedback } from '../media/sdp.ts';
import type { SupervisedConnection } from '../repair/pair-supervisor.ts';
import type { CallSignal, SlotMap } from '../signals/call-signal.ts';
import { createSignalChannel } from '../signals/signal-channel.ts';
import type { CallContext, SlotTrack } from './call-peer.ts';
import { watchLine } from './line-watch.ts';
import { bindSlots, type LocalTrack, type MediaSlots, openSlots, type PreparePlace } from './media-slots.ts';
import type { OpeningOffer, StandingConnection } from './offer-generation.ts';
import { ownDescription } from './own-description.ts';
import { OPENING_MS, type RouteTier } from './route-tier.ts';

export type GenerationNeeds = {
  readonly gen: number;
  /** This side gives way when both offer at once. */
  readonly polite: boolean;
  /** The far side's offer. Null when this side opens the connection. */
  readonly offer: OpeningOffer | null;
  readonly connection: RTCPeerConnection;
  readonly tier: RouteTier;
  readonly tracks: readonly LocalTrack[];
  readonly rung: CameraRung | null;
  readonly prepare?: PreparePlace | undefined;
  transmit(signal: CallSignal): void;
  onTrack(received: SlotTrack): void;
  onConnected(): void;
  /** The connection cannot be repaired. */
  onFailed(): void;
  /** A slot does not accept its track, so a new connection is needed. */
  onBrokenSlot(): void;
};

/** One connection to a device, from its first offer until another replaces it. */
export type Generation = StandingConnection &
  SupervisedConnection & {
    receive(signal: CallSignal): void;
    /** Repeats signals that the far side should have answered. */
    remind(): void;
    send(tracks: readonly LocalTrack[]): void;
    limitCamera(rung: CameraRung | null): void;
    reconnected(): void;
    /** Continues to carry media, but sends and accepts no more signals. */
    retire(): void;
    close(): void;
  };

/** It takes this long to see whether a slot works again. */
const REVIVAL_MS = 10_000;

export function createGeneration(context: CallContext, needs: GenerationNeeds): Generation {
  const { clock, random, allowRelays } = context;
  const { gen, polite, offer: opening, connection, tier } = needs;
  const conn = toHex(randomBytes(8));
  let { tracks, rung } = needs;
  let slots: MediaSlots | null = null;
  let slotMap: SlotMap | null = null;
  /** The number of this side's offer, until it is answered. */
  let offered: number | null = null;
  const revivedAt = new Map<TrackRole, number>();
  /** Candidates that are found from now on have to be sent separately. */
  let isDescribed = false;
  let isRetired = false;
  const inTurn = createTurns();

  const channel = createSignalChannel({
    gen,
    conn,
    opener: opening ?? undefined,
    clock,
    random,
    transmit: (signal) =>
      needs.transmit(
        signal.sdp === undefined ? signal : { ...signal, sdp: sanitiseSdpCandidates(withoutStrayFeedback(signal.sdp)) },
      ),
    deliver: (signal) => enqueue(() => take(signal), `The far side’s ${signal.type}`),
    localDescription(type) {
      const { localDescription } = connection;
      return localDescription?.type === type ? localDescription.sdp : undefined;
    },
  });

  /** The engine can do only one step at a time. */
  function enqueue(step: () => Promise<void>, what: string): void {
    void inTurn(async () => {
      if (isRetired) return;
      try {
        await step();
      } catch (error) {
        // the message may contain a part of the description
        if (!isRetired) console.warn(`${what} could not be used: ${(error as Error).name}`);
        if (!isRetired && !connection.remoteDescription) needs.onFailed();
      }
    });
  }

  async function fill(): Promise<void> {
    if (!slots) return;
    const isWhole = await slots.apply(tracks);
    slots.limitCamera(rung);
    if (!isWhole && !isRetired) needs.onBrokenSlot();
  }

  async function describe(): Promise<string | undefined> {
    isDescribed = false;
    const sdp = await ownDescription(connection, clock);
    isDescribed = true;
    return sdp;
  }

  async function offer(more: Pick<CallSignal, 'restart'> = {}): Promise<void> {
    const sdp = await describe();
    const isFirst = slotMap === null;
    slotMap ??= slots?.map() ?? null;
    if (isRetired || !slotMap) return;
    // an unanswered offer is void now, and an earlier version would wait for it for ever
    if (offered !== null) channel.drop(offered);
    offered = channel.send({ type: 'offer', sdp, tier, ...more, ...(isFirst && { slots: slotMap }) });
  }

  async function take(signal: CallSignal): Promise<void> {
    const { type, sdp, seq } = signal;
    if (type === 'offer' && sdp !== undefined) {
      // both sides have offered: one gives way, and the other one’s offer counts
      if (offered !== null && !polite) return;
      if (offered !== null) channel.drop(offered);
      offered = null;
      slotMap ??= signal.slots ?? null;
      if (signal.restart) allowRelays(connection);
      await connection.setRemoteDescription({ type, sdp });
      if (!slots && slotMap) {
        slots = bindSlots(connection, slotMap, needs.prepare);
        await fill();
      }
      const answer = await describe();
      if (!isRetired) channel.send({ type: 'answer', sdp: answer, re: seq });
    } else if (type === 'answer' && sdp !== undefined && signal.re === offered) {
      offered = null;
      await connection.setRemoteDescription({ type, sdp });
    } else if (type === 'health') {
      for (const role of TRACK_ROLES) if (signal.rx?.[role] === 'dead') await revive(role);
    } else if (type === 'ice') {
      for (const text of signal.candidates ?? [signal.candidate ?? '']) {
        // a candidate that the engine refuses is only one path less
        await connection.addIceCandidate(parseJson(text) as RTCIceCandidateInit).catch(() => {});
      }
    }
  }

  /** The far side does not receive this track. */
  async function revive(role: TrackRole): Promise<void> {
    const now = clock.steadyMs();
    if (now < (revivedAt.get(role) ?? Number.NEGATIVE_INFINITY) + REVIVAL_MS) return;
    revivedAt.set(role, now);
    if ((await slots?.refresh(role)) === false) needs.onBrokenSlot();
  }

  const line = watchLine({
    connection,
    clock,
    openingMs: OPENING_MS[tier],
    onFailed: needs.onFailed,
    findNewWay: () =>
      enqueue(async () => {
        allowRelays(connection);
        connection.restartIce();
        await offer({ restart: true });
      }, 'A new way'),
    onConnected() {
      slots?.limitCamera(rung);
      needs.onConnected();
    },
  });
  connection.addEventListener('icecandidate', ({ candidate }) => {
    const clean = sanitiseCandidate(candidate?.candidate ?? '');
    if (!clean || !isDescribed || isRetired) return;
    channel.send({ type: 'ice', candidate: JSON.stringify({ ...candidate?.toJSON(), candidate: clean.line }) });
  });
  connection.addEventListener('track', ({ track, transceiver }) => {
    const role = slotMap?.get(transceiver.mid ?? '');
    if (role && !isRetired) needs.onTrack({ role, track, transceiver });
  });

  if (opening) channel.receive(opening);
  else {
    enqueue(async () => {
      slots = openSlots(connection, needs.prepare);
      await fill();
      await offer();
    }, 'A connection');
  }

  function retire(): void {
    isRetired = true;
    line.stop();
    channel.close();
  }

  return {
    gen,
    conn,
    get peerConn() {
      return channel.peerConn;
    },
    get isConnected() {
      return connection.connectionState === 'connected';
    },
    async read() {
      if (!slots || !slotMap) return null;
      const stats = await connection.getStats();
      return { stats: stats.values(), slots: slotMap, sent: slots.sent() };
    },
    report: (dead) => channel.mention({ type: 'health', rx: Object.fromEntries(dead.map((role) => [role, 'dead'])) }),
    restart: line.restart,
    receive: channel.receive,
    remind: channel.remind,
    send(next) {
      tracks = next;
      if (isRetired) void fill();
      else enqueue(fill, 'A track');
    },
    limitCamera(next) {
      rung = next;
      slots?.limitCamera(rung);
    },
    reconnected: channel.reconnected,
    retire,
    close() {
      retire();
      connection.close();
    },
  };
}
