import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { growingWait } from '../../flow/growing-wait.ts';
import { createTurns } from '../../flow/turns.ts';
import { parseJson } from '../../parse-json.ts';
import type { CallSignal, SlotMap } from '../signals/call-signal.ts';
import type { CallContext, CallPeer, CallPeerNeeds } from './call-peer.ts';
import { bindSlots, type MediaSlots, openSlots } from './media-slots.ts';
import { isOpeningOffer, type OpeningOffer } from './offer-generation.ts';

const RESEND = { firstMs: 1000, longestMs: 8000, spread: 0.2 };
const SYNC_MS = 2000;
const GRACE_MS = 3000;
const RESTART_MS = 15_000;
const HANDOVER_MS = 1000;

type Standing = {
  readonly gen: number;
  readonly connection: RTCPeerConnection;
  readonly channel: ReturnType<typeof createEarlierChannel>;
  slots: MediaSlots | null;
  slotMap: SlotMap | null;
  /** The number of the offer with which this side has opened the connection, until that is answered. */
  opening: number | null;
};

/**
 * The protocol of earlier versions with fixed slots: they begin at the first generation, whatever came before, and take the
 * first connection that they learn of for the far side's.
 */
export function createEarlierPeer(context: CallContext, needs: CallPeerNeeds): CallPeer {
  const { clock } = context;
  const polite = context.device < needs.remoteDevice;
  let { tracks } = needs;
  let highest = 0;
  let current: Standing | null = null;
  let retiring: RTCPeerConnection | null = null;
  let isClosed = false;
  const inTurn = createTurns();

  const enqueue = (step: () => Promise<void>) => {
    inTurn(() => (isClosed ? undefined : step())).catch(() => {});
  };
  const nextGeneration = () => Math.max(current?.gen ?? 0, highest) + 1;

  function replace(gen: number, offer: OpeningOffer | null): Standing {
    current?.channel.close();
    if (current?.connection.connectionState === 'connected' && !retiring) retiring = current.connection;
    else current?.connection.close();
    const connection = needs.openConnection(needs.tier);
    const standing: Standing = {
      gen,
      connection,
      slots: null,
      slotMap: offer?.slots ?? null,
      opening: null,
      channel: createEarlierChannel(context, {
        gen,
        opener: offer,
        transmit: needs.transmit,
        deliver: (signal) => enqueue(() => take(standing, signal)),
        onNewer(signal) {
          if (isOpeningOffer(signal)) enqueue(() => adopt(signal));
        },
        onForeign: () => enqueue(() => open(nextGeneration())),
        localDescription: () => connection.localDescription,
      }),
    };
    current = standing;
    highest = Math.max(highest, gen);
    watch(standing);
    return standing;
  }

  function watch(standing: Standing): void {
    const { connection, channel } = standing;
    const isCurrent = () => current === standing && !isClosed;
    let hasConnected = false;
    let isRestarting = false;
    connection.addEventListener('icecandidate', ({ candidate }) => {
      if (candidate?.candidate && isCurrent()) channel.send({ type: 'ice', candidate: JSON.stringify(candidate) });
    });
    connection.addEventListener('track', ({ track, transceiver }) => {
      const role = standing.slotMap?.get(transceiver.mid ?? '');
      if (role) needs.onTrack({ role, track, transceiver });
    });
    function restart(): void {
      if (!isCurrent() || isRestarting) return;
      isRestarting = true;
      connection.restartIce();
      enqueue(async () => {
        await connection.setLocalDescription();
        channel.send({ type: 'offer', sdp: connection.localDescription?.sdp, tier: needs.tier, restart: true });
      });
      clock.later(() => isCurrent() && connection.connectionState !== 'connected' && needs.onFailed(), RESTART_MS);
    }
    connection.addEventListener('connectionstatechange', () => {
      const { connectionState } = connection;
      if (!isCurrent()) return;
      if (connectionState === 'connected') {
        hasConnected = true;
        isRestarting = false;
        needs.onConnected();
        clock.later(() => {
          retiring?.close();
          retiring = null;
        }, HANDOVER_MS);
      } else if (connectionState === 'disconnected' && hasConnected) {
        clock.later(() => connection.connectionState === 'disconnected' && restart(), GRACE_MS);
      } else if (connectionState === 'failed') {
        if (hasConnected) restart();
        else needs.onFailed();
      }
    });
  }

  async function open(gen: number): Promise<void> {
    const standing = replace(gen, null);
    const { connection, channel } = standing;
    standing.slots = openSlots(connection);
    await standing.slots.apply(tracks);
    await connection.setLocalDescription();
    standing.slotMap = standing.slots.map();
    const { sdp } = connection.localDescription as RTCSessionDescription;
    const slots = standing.slotMap ?? undefined;
    standing.opening = channel.send({ type: 'offer', sdp, tier: needs.tier, slots });
  }

  const adopt = async (offer: OpeningOffer) => replace(offer.gen, offer).channel.receive(offer);

  async function take(standing: Standing, { type, sdp, seq, ...signal }: CallSignal): Promise<void> {
    const { connection, channel } = standing;
    if (current !== standing) return;
    if (type === 'offer' && sdp) {
      await connection.setRemoteDescription({ type, sdp });
      if (!standing.slots && standing.slotMap) {
        standing.slots = bindSlots(connection, standing.slotMap);
        await standing.slots?.apply(tracks);
      }
      await connection.setLocalDescription();
      channel.send({ type: 'answer', sdp: connection.localDescription?.sdp, re: seq });
    } else if (type === 'answer' && sdp && connection.signalingState === 'have-local-offer') {
      standing.opening = null;
      await connection.setRemoteDescription({ type, sdp });
    } else if (type === 'ice') {
      for (const candidate of signal.candidates ?? [signal.candidate ?? '']) {
        await connection.addIceCandidate(parseJson(candidate) as RTCIceCandidateInit).catch(() => {});
      }
    }
  }

  async function hear(signal: CallSignal): Promise<void> {
    const { gen = 0, conn, peerConn } = signal;
    highest = Math.max(highest, gen);
    if (!current) return isOpeningOffer(signal) ? adopt(signal) : undefined;
    const { channel, opening, connection } = current;
    if (signal.type !== 'offer') return channel.receive(signal);
    if (gen === current.gen && peerConn !== undefined && peerConn !== channel.conn) return;
    if (gen > current.gen) return isOpeningOffer(signal) ? adopt(signal) : undefined;
    if (gen < current.gen) return channel.receive(signal);
    const { outstandingOffer } = channel;
    if (outstandingOffer === null) {
      const isOther = channel.peerConn !== null && conn !== channel.peerConn;
      return isOther ? open(nextGeneration()) : channel.receive(signal);
    }
    if (!polite) return;
    if (outstandingOffer === opening && isOpeningOffer(signal)) {
      return peerConn === undefined ? adopt(signal) : open(nextGeneration());
    }
    await connection.setLocalDescription({ type: 'rollback' });
    channel.drop(outstandingOffer);
    channel.receive(signal);
  }

  return {
    begin: () => enqueue(async () => (current ? undefined : open(nextGeneration()))),
    send(next) {
      tracks = next;
      enqueue(async () => void (await current?.slots?.apply(tracks)));
    },
    handleSignal: (signal) => enqueue(() => hear(signal)),
    setCameraRung() {},
    reconnected: () => current?.channel.resend(),
    close() {
      isClosed = true;
      current?.channel.close();
      current?.connection.close();
      retiring?.close();
    },
    get generation() {
      return current?.gen ?? 0;
    },
    tier: needs.tier,
  };
}

type ChannelNeeds = {
  readonly gen: number;
  readonly opener: OpeningOffer | null;
  transmit(signal: CallSignal): void;
  deliver(signal: CallSignal): void;
  onNewer(signal: CallSignal): void;
  onForeign(): void;
  localDescription(): RTCSessionDescription | null;
};

function createEarlierChannel({ clock, random }: CallContext, needs: ChannelNeeds) {
  const { gen, opener } = needs;
  const conn = toHex(randomBytes(8));
  const early = new Map<number, CallSignal>();
  let peerConn = opener?.conn ?? null;
  let expected = opener?.seq ?? 1;
  let lastSeq = 0;
  let queue: readonly (CallSignal & { readonly seq: number })[] = [];
  let outstandingOffer: number | null = null;
  let attempts = 0;
  let stopResending: (() => void) | null = null;
  let syncedAt = Number.NEGATIVE_INFINITY;
  let isClosed = false;

  const transmit = (signal: CallSignal) =>
    needs.transmit({
      ...signal,
      gen,
      conn,
      ...(peerConn && { peerConn }),
      ...(expected > 1 && { ack: expected - 1 }),
    });

  function arm(): void {
    if (queue.length === 0 || stopResending) return;
    const again = () => {
      stopResending = null;
      resend();
      attempts += 1;
      arm();
    };
    stopResending = clock.later(again, growingWait(RESEND, attempts, random));
  }

  function resend(): void {
    for (const signal of queue) {
      const now = needs.localDescription();
      transmit(signal.type === now?.type ? { ...signal, sdp: now.sdp } : signal);
    }
  }

  function keep(next: typeof queue): void {
    queue = next;
    if (queue.length > 0) return;
    attempts = 0;
    stopResending?.();
    stopResending = null;
  }

  function deliver(signal: CallSignal): void {
    expected = (signal.seq as number) + 1;
    if (signal.type === 'answer') {
      if (signal.re !== outstandingOffer) return;
      const { re = 0 } = signal;
      keep(queue.filter(({ seq }) => seq > re));
      outstandingOffer = null;
    }
    needs.deliver(signal);
  }

  return {
    conn,
    send(signal: CallSignal): number {
      if (isClosed) return 0;
      lastSeq += 1;
      const sent = { ...signal, seq: lastSeq };
      if (signal.type === 'offer') outstandingOffer = lastSeq;
      queue = [...queue, sent];
      transmit(sent);
      arm();
      return lastSeq;
    },
    receive(signal: CallSignal): void {
      const { type, seq, ack, gen: its = gen } = signal;
      if (isClosed) return;
      if (its > gen) needs.onNewer(signal);
      if (its < gen && clock.steadyMs() >= syncedAt + SYNC_MS) {
        syncedAt = clock.steadyMs();
        needs.transmit({ type: 'sync', gen, conn });
      }
      if (its !== gen) return;
      if (signal.peerConn !== undefined && signal.peerConn !== conn) return;
      peerConn ??= signal.conn ?? null;
      if (signal.conn !== peerConn) {
        needs.onForeign();
        return;
      }
      if (ack !== undefined) keep(queue.filter((sent) => sent.seq > ack));
      if (type === 'ack' || type === 'sync' || type === 'health' || seq === undefined) return;
      if (seq >= expected) early.set(seq, signal);
      const due = () => [...early].find(([at, { first = at }]) => Math.min(first, at) <= expected);
      for (let next = due(); next; next = due()) {
        early.delete(next[0]);
        if (next[0] >= expected) deliver(next[1]);
      }
      if (expected > 1) transmit({ type: 'ack' });
    },
    drop(seq: number): void {
      keep(queue.filter((sent) => sent.seq !== seq));
      if (outstandingOffer === seq) outstandingOffer = null;
    },
    resend,
    close(): void {
      isClosed = true;
      keep([]);
    },
    get peerConn() {
      return peerConn;
    },
    get outstandingOffer() {
      return outstandingOffer;
    },
  };
}
