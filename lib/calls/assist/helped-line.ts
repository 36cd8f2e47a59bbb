import { wipe } from '../../crypto/bytes.ts';
import { hkdfSha256 } from '../../crypto/hash.ts';
import { conversationKey } from '../../crypto/nip44.ts';
import { LABELS } from '../../room/labels.ts';
import type { CallLink } from '../../session/call-link.ts';
import { createFrameProtection } from '../forwarding/frame-protection.ts';
import type { CallContext, CallPeer, CallPeerNeeds } from '../peers/call-peer.ts';
import { createSlotConnection } from '../peers/slot-connection.ts';
import { takeCarriedCodecs } from './carried-codecs.ts';

export type HelpedLineNeeds = Pick<
  CallPeerNeeds,
  'remoteDevice' | 'generation' | 'tracks' | 'openConnection' | 'transmit' | 'onTrack' | 'onConnected' | 'onFailed'
> & {
  /** The device that forwards everything. */
  readonly helper: string;
  readonly deviceSk: Uint8Array;
  readonly followKey: CallLink['followKey'];
  /** Identifies this meeting of the two devices. */
  readonly meeting: string;
};

export type HelpedLine = CallPeer & {
  /** The devices have met anew, or continue on another call. */
  meet(meeting: string): void;
};

const openWorker = () =>
  new Worker(new URL('../forwarding/frame-worker-start.ts', import.meta.url), { type: 'module' });

/**
 * A connection to another device on the call, which forwards what this one and the remote one send each other. The two have a
 * key that no other member of the room can derive, so the helper can neither read nor change anything. Each meeting has a new
 * key. Otherwise the helper could record a person, and play the recording to the other one later.
 */
export function createHelpedLine(context: CallContext, needs: HelpedLineNeeds): HelpedLine {
  const { device } = context;
  const { helper, remoteDevice, deviceSk, transmit } = needs;
  const shared = conversationKey(deviceSk, remoteDevice);
  const protection = createFrameProtection(openWorker);
  let { meeting } = needs;
  let roomKey: Uint8Array = new Uint8Array();
  const rekey = () => protection.rekey(hkdfSha256(shared, `${LABELS.assistedPair}:${meeting}`, roomKey));
  const stopKeys = needs.followKey((next) => {
    wipe(roomKey);
    roomKey = next;
    rekey();
  });
  const peer = createSlotConnection(context, {
    remoteDevice: helper,
    generation: needs.generation,
    tier: 'direct',
    tracks: needs.tracks,
    openConnection: needs.openConnection,
    prepare(place) {
      takeCarriedCodecs(place);
      const { sender, receiver } = place;
      if (protection.protectSender(sender, device) && protection.protectReceiver(receiver, remoteDevice)) return;
      throw new Error('This engine cannot seal a call.');
    },
    hasDetour: () => true,
    transmit: (signal) => transmit({ ...signal, assist: remoteDevice }),
    onTrack: needs.onTrack,
    onConnected: needs.onConnected,
    onRelays() {},
    onFailed: needs.onFailed,
    onSilent: needs.onFailed,
  });
  return {
    get generation() {
      return peer.generation;
    },
    tier: 'assist',
    begin: peer.begin,
    send: peer.send,
    handleSignal: peer.handleSignal,
    setCameraRung: peer.setCameraRung,
    reconnected: peer.reconnected,
    meet(next) {
      if (next === meeting) return;
      meeting = next;
      rekey();
    },
    close() {
      peer.close();
      stopKeys();
      protection.close();
      wipe(shared);
      wipe(roomKey);
    },
  };
}
