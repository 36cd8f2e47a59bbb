import { RecentMap } from '../../recent-map.ts';
import type { TrackRole } from '../../room/wire/roster-entry.ts';
import type { CameraRung } from '../media/camera-rung.ts';
import { supervisePair } from '../repair/pair-supervisor.ts';
import type { CallContext, CallPeer, CallPeerNeeds, SlotTrack } from './call-peer.ts';
import { createHandover } from './handover.ts';
import { limitOpenings } from './limit-openings.ts';
import type { PreparePlace } from './media-slots.ts';
import { decideOfferGeneration, isOpeningOffer, type OpeningOffer } from './offer-generation.ts';
import { createGeneration, type Generation } from './slot-generation.ts';

export type SlotConnectionNeeds = CallPeerNeeds & {
  /**
   * The tracks that the far side announces. Absent for a helper that only forwards media, because their senders watch over
   * them.
   */
  readonly announced?: () => ReadonlySet<TrackRole>;
  readonly prepare?: PreparePlace;
  /** The connection is open, but carries no media. */
  onSilent(): void;
};

/** A working connection is not replaced more often than this. */
const MOST_OPENINGS = 10;
/** Earlier versions call every device in the room, and stay at 1 until one answers. They accept a higher number at once. */
const FIRST_GENERATION = 2;
const MOST_KNOWN = 32;
/** A device that mentions a newer connection may still be describing it. */
const DESCRIBING_MS = 500;

/** Opens one connection after the other, each with a number. */
export function createSlotConnection(context: CallContext, needs: SlotConnectionNeeds): CallPeer {
  const { clock } = context;
  const polite = context.device < needs.remoteDevice;
  /** Asked after a failure that a new connection could repair. */
  const mayOpen = limitOpenings(clock, MOST_OPENINGS);
  let highest = Math.max(needs.generation, FIRST_GENERATION - 1);
  /** The ids of connections that the far side has begun, because a late copy of an offer is not a new one. */
  const known = new RecentMap<string, true>(MOST_KNOWN);
  let { tracks, tier } = needs;
  let rung: CameraRung | null = null;
  let current: Generation | null = null;
  let stopCatchingUp = () => {};
  let isClosed = false;

  const handover = createHandover<SlotTrack>(clock, needs.onTrack);

  function open(gen: number, offer: OpeningOffer | null): void {
    if (current?.isConnected) handover.begin(current);
    else {
      handover.forget();
      current?.close();
    }
    current = null;
    highest = Math.max(highest, gen);
    let connection: RTCPeerConnection;
    try {
      connection = needs.openConnection(tier);
    } catch {
      needs.onFailed(); // the engine allows only a limited number
      return;
    }
    current = createGeneration(context, {
      gen,
      polite,
      offer,
      connection,
      tier,
      tracks,
      rung,
      prepare: needs.prepare,
      transmit: needs.transmit,
      onTrack: handover.receive,
      onConnected() {
        handover.finish();
        needs.onConnected();
      },
      onFailed: () => openOverRelays() || needs.onFailed(),
      onBrokenSlot: () => mayOpen() && openNext(),
    });
  }

  const openNext = () => open(highest + 1, null);
  const { announced } = needs;
  const stopSupervising =
    announced &&
    supervisePair({
      clock,
      connection: () => current,
      announced,
      isRelayed: () => tier === 'turn',
      rebuild: openNext,
      giveUp: () => openOverRelays() || needs.onSilent(),
    });

  /** Returns false when relays do not help either, or may not be used yet. */
  function openOverRelays(): boolean {
    if (tier === 'turn' || needs.hasDetour()) return false;
    useRelays();
    openNext();
    return true;
  }

  function useRelays(): void {
    tier = 'turn';
    needs.onRelays();
  }

  function catchUp(): void {
    stopCatchingUp();
    stopCatchingUp = clock.later(() => {
      if (current && !current.isConnected && current.gen < highest && mayOpen()) openNext();
    }, DESCRIBING_MS);
  }

  return {
    begin() {
      if (!current) openNext();
    },
    send(next) {
      tracks = next;
      handover.retiring?.send(tracks);
      current?.send(tracks);
    },
    handleSignal(signal) {
      if (isClosed || signal.gen === undefined) return;
      highest = Math.max(highest, signal.gen);
      const isKnown = known.has(signal.conn ?? '');
      const decision = decideOfferGeneration(signal, { standing: current, polite, isKnown });
      const isOpening = decision === 'adopt' || decision === 'open-next';
      if (isOpening && !mayOpen()) return; // the offer will be repeated
      if (isOpeningOffer(signal)) known.set(signal.conn, true);
      if (decision === 'receive') current?.receive(signal);
      if (decision === 'remind') current?.remind();
      if (decision === 'catch-up') catchUp();
      if (!isOpening) return;
      // both sides have to use relays, because one alone may not get through
      if (signal.tier === 'turn' && tier === 'direct') useRelays();
      if (decision === 'adopt' && isOpeningOffer(signal)) open(signal.gen, signal);
      else openNext();
    },
    setCameraRung(next) {
      rung = next;
      current?.limitCamera(rung);
      handover.retiring?.limitCamera(rung);
    },
    findNewWay: () => current?.restart(),
    reconnected: () => current?.reconnected(),
    close() {
      isClosed = true;
      stopSupervising?.();
      handover.close();
      stopCatchingUp();
      current?.close();
    },
    get generation() {
      return highest;
    },
    get tier() {
      return tier;
    },
  };
}
