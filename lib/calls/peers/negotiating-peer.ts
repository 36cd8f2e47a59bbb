import { RecentMap } from '../../recent-map.ts';
import type { CameraRung } from '../media/camera-rung.ts';
import type { CallContext, CallPeer, CallPeerNeeds, NamedTrack } from './call-peer.ts';
import { createHandover } from './handover.ts';
import { createNegotiatedConnection, type NegotiatedConnection, type SealPlace } from './negotiated-connection.ts';

export type NegotiatingPeerNeeds = CallPeerNeeds & { readonly seal?: SealPlace | undefined };

const MOST_FORMER = 8;

/** Connects with forwarders and older versions of the program, which do not number their connections, but the offers on them. */
export function createNegotiatingPeer(context: CallContext, needs: NegotiatingPeerNeeds): CallPeer {
  const polite = context.device < needs.remoteDevice;
  /** The far side's connections that others have replaced. */
  const former = new RecentMap<string, true>(MOST_FORMER);
  let { tracks, tier } = needs;
  let lastOffer = needs.generation;
  let rung: CameraRung | null = null;
  let current: NegotiatedConnection | null = null;
  let isConnected = false;
  const handover = createHandover<NamedTrack>(context.clock, needs.onTrack);

  function open(): void {
    // a peer that seals media for a forwarder has only one connection there
    if (current && isConnected && !needs.seal) handover.begin(current);
    else {
      handover.forget();
      current?.close();
    }
    current = null;
    isConnected = false;
    let connection: RTCPeerConnection;
    try {
      connection = needs.openConnection(tier);
    } catch {
      needs.onFailed(); // the engine allows only a limited number
      return;
    }
    current = createNegotiatedConnection(context, {
      connection,
      polite,
      tier,
      tracks,
      rung,
      seal: needs.seal,
      transmit: needs.transmit,
      onTrack: handover.receive,
      nextOffer() {
        lastOffer += 1;
        return lastOffer;
      },
      onConnected() {
        isConnected = true;
        handover.finish();
        needs.onConnected();
      },
      onFailed() {
        if (tier === 'direct' && !needs.hasDetour()) openOverRelays();
        else needs.onFailed();
      },
      isFormer: (session) => former.has(session),
      onNewSession(said, before) {
        if (before !== null) former.set(before, true);
        open();
        for (const signal of said) current?.handleSignal(signal);
      },
    });
  }

  function openOverRelays(): void {
    tier = 'turn';
    needs.onRelays();
    open();
  }

  return {
    get generation() {
      return lastOffer;
    },
    get tier() {
      return tier;
    },
    begin() {
      if (!current) open();
    },
    send(next) {
      tracks = next;
      handover.retiring?.send(tracks);
      current?.send(tracks);
    },
    handleSignal(signal) {
      // both sides have to use relays, because one alone may not get through
      if (signal.tier === 'turn' && tier === 'direct' && !isConnected) openOverRelays();
      if (!current) open();
      current?.handleSignal(signal);
    },
    setCameraRung(next) {
      rung = next;
      handover.retiring?.limitCamera(rung);
      current?.limitCamera(rung);
    },
    reconnected: () => current?.repeat(),
    close() {
      handover.close();
      current?.close();
      current = null;
    },
  };
}
