import { every } from '../../flow/clock.ts';
import type { RosterTrack } from '../../room/wire/roster-entry.ts';
import type { RoomSession } from '../../session/room-session.ts';
import type { CallContext, CallPeer, CallPeerNeeds, SlotTrack } from '../peers/call-peer.ts';
import { createSlotHealth } from '../repair/slot-health.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import { type CallForwarder, type CallForwarderNeeds, createCallForwarder } from './call-forwarder.ts';
import { createHelpedLine, type HelpedLine } from './helped-line.ts';
import { rankAssistCandidates } from './offer.ts';

/** What the mesh of a call provides for this. */
export type AssistingNeeds = {
  readonly session: Pick<RoomSession, 'participants' | 'calls'>;
  readonly deviceSk: Uint8Array;
  transmit(recipient: string, signal: CallSignal): void;
  /** The device is on the call, and connected directly with this one. */
  isNear(device: string): boolean;
  /** Opens a connection for two devices that this one helps. */
  openConnection(): RTCPeerConnection;
};

export type AssistedPeerNeeds = Pick<
  CallPeerNeeds,
  'remoteDevice' | 'generation' | 'tracks' | 'openConnection' | 'onTrack' | 'onFailed'
> & {
  /** The tracks that the device announces. */
  announced(): readonly RosterTrack[];
  /** Everything that the device announces arrives. */
  onForwarded(): void;
};

/** Reaches devices through a member of the call who offers to forward media, and does the same for others. */
export type Assisting = {
  /** Whether there is a helper that has not failed yet. */
  canReach(device: string): boolean;
  reach(needs: AssistedPeerNeeds): CallPeer;
  /** The device that forwards the call with this one, or was asked to. */
  helperOf(device: string): string | null;
  /** Handles signals that concern a third device. */
  handleSignal(from: string, signal: CallSignal): void;
  /** Call this when a device has entered or left, or its offer has changed. */
  follow(): void;
  close(): void;
};

export type AssistingOptions = Pick<CallForwarderNeeds, 'isOffering' | 'isWanted'> & {
  /** Called when this device begins or stops helping others. */
  onHelp(): void;
};

const ASK_AGAIN_MS = 2000;
const LOOK_MS = 1000;
/** The time within which sound or a picture has to arrive through the helper. */
const PATIENCE_MS = 10_000;

type Helped = { readonly helper: string; handleSignal(signal: CallSignal): void };

export function createAssisting(
  context: CallContext,
  needs: AssistingNeeds,
  { isOffering, isWanted, onHelp }: AssistingOptions,
): Assisting & { readonly forwarder: Pick<CallForwarder, 'pairs' | 'bytes'> } {
  const { device: own, clock } = context;
  const { session, deviceSk, transmit, isNear } = needs;
  const helped = new Map<string, Helped & { fail(): void; follow(): void }>();
  /** By device: the helpers that have failed. */
  const failed = new Map<string, Set<string>>();
  const forwarder = createCallForwarder(context, {
    isOffering,
    isWanted,
    isNear,
    transmit,
    openConnection: needs.openConnection,
    onChange: onHelp,
  });

  /** This person's other devices are mostly on the same network, and reach no further devices. */
  function offers() {
    const [, ...others] = session.participants();
    return others
      .filter(({ agent }) => !agent)
      .flatMap(({ call }) => call?.devices ?? [])
      .flatMap(({ device, assist: offer }) => (offer && isNear(device) ? [{ device, offer }] : []));
  }

  /**
   * Identifies the call on which this device meets the other one, and since when each is on it. Null while one of them is
   * already on another call.
   */
  function meetingWith(device: string): string | null {
    const calls = session.participants().flatMap(({ call }) => call ?? []);
    const found = [own, device].sort().map((each) => {
      const call = calls.find(({ devices }) => devices.some((on) => on.device === each));
      return { id: call?.id, since: call?.devices.find((on) => on.device === each)?.since };
    });
    const [one, other] = found;
    return one?.id !== undefined && one.id === other?.id ? [one.id, one.since, other.since].join(':') : null;
  }

  const helpersFor = (device: string) => rankAssistCandidates([own, device], offers(), failed.get(device));

  function reach(peer: AssistedPeerNeeds): CallPeer {
    const { remoteDevice, announced, onForwarded } = peer;
    const [helper] = helpersFor(remoteDevice);
    const received = new Map<string, SlotTrack>();
    const health = createSlotHealth();
    let { tracks } = peer;
    let line: HelpedLine | null = null;
    let connection: RTCPeerConnection | null = null;
    let isUp = false;
    let hasForwarded = false;
    let endings: readonly (() => void)[] = [];

    const ask = () => helper && transmit(helper, { type: 'assist', assist: remoteDevice });

    function fail(): void {
      if (helper) failed.set(remoteDevice, new Set([...(failed.get(remoteDevice) ?? []), helper]));
      peer.onFailed();
    }

    function open(helper: string): void {
      line = createHelpedLine(context, {
        helper,
        remoteDevice,
        deviceSk,
        tracks,
        generation: peer.generation,
        followKey: session.calls.followKey,
        meeting: meetingWith(remoteDevice) ?? '',
        openConnection() {
          connection = peer.openConnection('assist');
          return connection;
        },
        transmit: (signal) => transmit(helper, signal),
        onTrack(track) {
          if ('role' in track) received.set(track.role, track);
          peer.onTrack(track);
        },
        onConnected() {
          isUp = true;
          void look();
        },
        onFailed: fail,
      });
      line.begin();
    }

    async function look(): Promise<void> {
      if (!isUp || !connection) return;
      const looked = connection;
      const stats = await looked.getStats().catch(() => null); // the connection has just closed
      if (!stats || connection !== looked || endings.length === 0) return;
      const roles = new Set(announced().map(({ role }) => role));
      const slots = new Map([...received.values()].map(({ transceiver, role }) => [transceiver.mid ?? '', role]));
      const { progressed, isSilent } = health({
        at: clock.steadyMs(),
        stats: stats.values(),
        slots,
        announced: roles,
        sent: new Set(),
      });
      if (isSilent) fail();
      else if (progressed || roles.size === 0) {
        hasForwarded = true;
        onForwarded();
      }
    }

    return {
      get generation() {
        return line?.generation ?? peer.generation;
      },
      tier: 'assist',
      begin() {
        if (!helper) return fail();
        helped.set(remoteDevice, {
          helper,
          fail,
          follow() {
            const meeting = meetingWith(remoteDevice);
            if (meeting !== null) line?.meet(meeting);
          },
          handleSignal({ type, accept, ...signal }) {
            if (type !== 'assist') line?.handleSignal({ type, ...signal });
            else if (accept === false) fail();
            else if (accept && !line) open(helper);
          },
        });
        endings = [
          every(clock, ASK_AGAIN_MS, () => line || ask()),
          every(clock, LOOK_MS, () => void look()),
          clock.later(() => hasForwarded || fail(), PATIENCE_MS),
        ];
        ask();
      },
      // an offer that comes this late means that the far side did not get through by the helper
      handleSignal: ({ type, tier }) => hasForwarded && type === 'offer' && tier === 'turn' && fail(),
      send(next) {
        tracks = next;
        line?.send(tracks);
      },
      setCameraRung: (rung) => line?.setCameraRung(rung),
      reconnected: () => line?.reconnected(),
      close() {
        for (const end of endings) end();
        endings = [];
        helped.delete(remoteDevice);
        line?.close();
      },
    };
  }

  return {
    forwarder,
    canReach: (device) => helpersFor(device).length > 0,
    reach,
    helperOf: (device) => helped.get(device)?.helper ?? null,
    handleSignal(from, signal) {
      const other = helped.get(signal.assist ?? '');
      const isAnswer = signal.type !== 'assist' || signal.accept !== undefined;
      if (other?.helper === from && isAnswer) other.handleSignal(signal);
      else if (signal.accept === undefined) forwarder.handleSignal(from, signal);
    },
    follow() {
      const devices = new Set(
        session
          .participants()
          .flatMap(({ call }) => call?.devices ?? [])
          .map(({ device }) => device),
      );
      for (const device of failed.keys()) if (!devices.has(device)) failed.delete(device);
      // a helper that is full offers nothing more, but continues
      for (const { helper, fail, follow } of [...helped.values()]) {
        if (devices.has(helper)) follow();
        else fail();
      }
      forwarder.follow();
    },
    close: forwarder.close,
  };
}
