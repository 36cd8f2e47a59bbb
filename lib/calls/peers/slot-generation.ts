import { randomBytes, toHex } from '../../crypto/bytes.ts';
import type { Clock } from '../../flow/clock.ts';
import { parseJson } from '../../parse-json.ts';
import { TRACK_ROLES, type TrackRole } from '../../room/wire/roster-entry.ts';
import type { CameraRung } from '../media/camera-rung.ts';
import { sanitiseCandidate, sanitiseSdpCandidates } from '../media/candidate-privacy.ts';
import type { SupervisedConnection } from '../repair/pair-supervisor.ts';
import type { CallSignal, SlotMap } from '../signals/call-signal.ts';
import { createSignalChannel } from '../signals/signal-channel.ts';
import { bindSlots, type LocalTrack, type MediaSlots, openSlots } from './media-slots.ts';
import type { OpeningOffer, StandingConnection } from './offer-generation.ts';

export type GenerationNeeds = {
  readonly gen: number;
  /** Gives way when both sides offer at once. */
  readonly polite: boolean;
  /** The far side's. Null when this side opens the connection. */
  readonly offer: OpeningOffer | null;
  readonly connection: RTCPeerConnection;
  readonly tracks: readonly LocalTrack[];
  readonly rung: CameraRung | null;
  readonly clock: Clock;
  random(): number;
  transmit(signal: CallSignal): void;
  onTrack(received: LocalTrack): void;
  onConnected(): void;
  /** It cannot be mended from here. */
  onFailed(): void;
  /** One of the slots does not take its track: only another connection will. */
  onBrokenSlot(): void;
};

/** One connection to a device, from its first offer until another takes its place. */
export type Generation = StandingConnection &
  SupervisedConnection & {
    receive(signal: CallSignal): void;
    send(tracks: readonly LocalTrack[]): void;
    limitCamera(rung: CameraRung | null): void;
    reconnected(): void;
    /** Goes on carrying media, and says and hears nothing more. */
    retire(): void;
    close(): void;
  };

/** Most lines come back by themselves within so long. */
const GRACE_MS = 3000;
const RESTART_MS = 15_000;
/** Longer than a good server takes to say how others see this device. */
const GATHERING_MS = 200;
/** A slot takes as long to be seen working again. */
const REVIVAL_MS = 10_000;
/** Without any way to the far side the engine waits for ever. */
const OPENING_MS = 20_000;

export function createGeneration(needs: GenerationNeeds): Generation {
  const { gen, polite, offer: opening, connection, clock } = needs;
  const conn = toHex(randomBytes(8));
  let { tracks, rung } = needs;
  let slots: MediaSlots | null = null;
  let slotMap: SlotMap | null = null;
  /** The number of this side's offer, until it is answered. */
  let offered: number | null = null;
  const revivedAt = new Map<TrackRole, number>();
  /** What is found from now on has to be said by itself. */
  let isDescribed = false;
  let isRestarting = false;
  let hasConnected = false;
  let isRetired = false;
  let stopWaiting = clock.later(needs.onFailed, OPENING_MS);
  let work = Promise.resolve();

  const channel = createSignalChannel({
    ...{ gen, conn, opener: opening ?? undefined, clock, random: needs.random },
    transmit: (signal) =>
      needs.transmit(signal.sdp === undefined ? signal : { ...signal, sdp: sanitiseSdpCandidates(signal.sdp) }),
    deliver: (signal) => enqueue(() => take(signal), `The far side’s ${signal.type}`),
    localDescription(type) {
      const { localDescription } = connection;
      return localDescription?.type === type ? localDescription.sdp : undefined;
    },
  });

  /** The engine does one thing after the other. */
  function enqueue(step: () => Promise<void>, what: string): void {
    work = work.then(async () => {
      if (isRetired) return;
      try {
        await step();
      } catch (error) {
        // the message may hold a part of the description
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

  /** Gives this side's description with the addresses that are found at once: each of them alone would be one more event. */
  async function describe(): Promise<string | undefined> {
    isDescribed = false;
    await connection.setLocalDescription();
    await new Promise<void>((resolve) => {
      const stopWaiting = clock.later(done, GATHERING_MS);
      connection.addEventListener('icegatheringstatechange', look);
      look();
      function look(): void {
        if (connection.iceGatheringState === 'complete') done();
      }
      function done(): void {
        stopWaiting();
        connection.removeEventListener('icegatheringstatechange', look);
        resolve();
      }
    });
    isDescribed = true;
    return connection.localDescription?.sdp;
  }

  async function offer(more: Pick<CallSignal, 'restart'> = {}): Promise<void> {
    const sdp = await describe();
    const isFirst = slotMap === null;
    slotMap ??= slots?.map() ?? null;
    if (isRetired || !slotMap) return;
    offered = channel.send({ type: 'offer', sdp, ...more, ...(isFirst && { slots: slotMap }) });
  }

  async function take(signal: CallSignal): Promise<void> {
    const { type, sdp, seq } = signal;
    if (type === 'offer' && sdp !== undefined) {
      // both sides have offered: one gives way, and the other one’s offer holds
      if (offered !== null && !polite) return;
      if (offered !== null) channel.drop(offered);
      offered = null;
      slotMap ??= signal.slots ?? null;
      await connection.setRemoteDescription({ type, sdp });
      if (!slots && slotMap) {
        slots = bindSlots(connection, slotMap);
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
        // one that the engine does not like is one way less
        await connection.addIceCandidate(parseJson(text) as RTCIceCandidateInit).catch(() => {});
      }
    }
  }

  /** The far side does not get what this one sends. */
  async function revive(role: TrackRole): Promise<void> {
    const now = clock.steadyMs();
    if (now < (revivedAt.get(role) ?? Number.NEGATIVE_INFINITY) + REVIVAL_MS) return;
    revivedAt.set(role, now);
    if ((await slots?.refresh(role)) === false) needs.onBrokenSlot();
  }

  function restart(): void {
    stopWaiting();
    isRestarting = true;
    stopWaiting = clock.later(() => {
      isRestarting = false;
      if (connection.connectionState !== 'connected') needs.onFailed();
    }, RESTART_MS);
    enqueue(async () => {
      connection.restartIce();
      await offer({ restart: true });
    }, 'A new way');
  }

  function changed(): void {
    const state = connection.connectionState;
    if (state === 'connected') {
      hasConnected = true;
      isRestarting = false;
      stopWaiting();
      slots?.limitCamera(rung);
      needs.onConnected();
      return;
    }
    if (isRestarting) return; // which has its own time
    if (state === 'failed') {
      if (hasConnected) restart();
      else needs.onFailed();
    } else if (state === 'disconnected' && hasConnected) {
      stopWaiting();
      stopWaiting = clock.later(() => connection.connectionState !== 'connected' && restart(), GRACE_MS);
    }
  }

  connection.addEventListener('connectionstatechange', () => isRetired || changed());
  connection.addEventListener('icecandidate', ({ candidate }) => {
    const clean = sanitiseCandidate(candidate?.candidate ?? '');
    if (!clean || !isDescribed || isRetired) return;
    channel.send({ type: 'ice', candidate: JSON.stringify({ ...candidate?.toJSON(), candidate: clean.line }) });
  });
  connection.addEventListener('track', ({ track, transceiver }) => {
    const role = slotMap?.get(transceiver.mid ?? '');
    if (role && !isRetired) needs.onTrack({ role, track });
  });

  if (opening) channel.receive(opening);
  else {
    enqueue(async () => {
      slots = openSlots(connection);
      await fill();
      await offer();
    }, 'A connection');
  }

  function retire(): void {
    isRetired = true;
    stopWaiting();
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
    restart,
    receive: channel.receive,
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
