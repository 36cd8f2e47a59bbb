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
  /** Who passes everything on. */
  readonly helper: string;
  readonly deviceSk: Uint8Array;
  readonly followKey: CallLink['followKey'];
  /** Tells this meeting of the two from all others. */
  readonly meeting: string;
};

export type HelpedLine = CallPeer & {
  /** They have met anew, or go on on another call. */
  meet(meeting: string): void;
};

const openWorker = () =>
  new Worker(new URL('../forwarding/frame-worker-start.ts', import.meta.url), { type: 'module' });

/**
 * A connection to somebody else on the call, who passes on what this device and the remote one send each other. The two have a key
 * that no other member of the room can work out: so the helper neither opens nor changes anything. Each time they meet it is another
 * one: else the helper could keep what somebody says, and have them say it again later.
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
