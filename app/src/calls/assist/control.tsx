/*
 * Gathers what decides whether this device can help others: its network candidates, its measured
 * uplink, battery and device facts, and the person's choice. Connections come in through watch,
 * and a timer reads their statistics every two seconds, then compares the resulting offer with
 * what the room was last told. openAssisting lets the forwarding ask for the current offer and
 * choice, and keeps the result, whose pairs and bytes go into the setting. All of it ends with the
 * life it was given.
 */
import type { ComponentChild } from 'preact';
import { createAssisting } from '../../../../lib/calls/assist/assisting.ts';
import { canCarry } from '../../../../lib/calls/assist/carried-pair.ts';
import {
  type AssistStatus,
  assistEligibility,
  buildAssistOffer,
  MOST_PAIRS,
} from '../../../../lib/calls/assist/offer.ts';
import { type Candidate, classifyReachability, parseCandidate } from '../../../../lib/calls/assist/reachability.ts';
import { UplinkMeter } from '../../../../lib/calls/assist/uplink-meter.ts';
import type { CallMeshNeeds } from '../../../../lib/calls/mesh/call-mesh.ts';
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { RecentMap } from '../../../../lib/recent-map.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import { AssistSetting } from './assist-setting.tsx';
import type { AssistState } from './words.ts';

export type AssistControlNeeds = {
  readonly session: Pick<RoomSession, 'participants' | 'calls'>;
  readonly clock: Clock;
  readonly navigator: Navigator;
  labelOf(participant: string): string;
  /** There is something else to read about it. */
  onChange(): void;
};

/** Whether this device passes on the calls of others who cannot reach each other, for as long as it is on a call. */
export type AssistControl = {
  readonly openAssisting: NonNullable<CallMeshNeeds['openAssisting']>;
  /** Learns from a connection of the call how others reach this device, and how much it sends. */
  watch(connection: RTCPeerConnection): void;
  /** Where the person chooses it. */
  view(): ComponentChild;
};

/** What only some browsers tell. */
type DeviceFacts = Navigator & {
  readonly userAgentData?: { readonly mobile?: boolean };
  readonly connection?: { readonly saveData?: boolean; readonly type?: string };
  getBattery?(): Promise<EventTarget & { readonly charging: boolean }>;
};

const LOOK_MS = 2000;
const MOST_CANDIDATES = 64;

export function createAssistControl(life: Life, needs: AssistControlNeeds): AssistControl {
  const { session, clock, labelOf, onChange } = needs;
  const facts = needs.navigator as DeviceFacts;
  const meter = new UplinkMeter();
  const connections = new Map<string, RTCPeerConnection>();
  const candidates = new RecentMap<string, Candidate>(MOST_CANDIDATES);
  let assisting: ReturnType<typeof createAssisting> | null = null;
  // Only counts up, so the name of a dropped connection is not given to a later one, in the map or
  // in the meter.
  let opened = 0;
  let isWanted = false;
  let onBattery: boolean | undefined;
  /** How many pairs it helps, as the room knows it. Undefined while it offers nothing. */
  let told: number | undefined;
  let shown = '';

  const pairs = () => assisting?.forwarder.pairs ?? [];

  // Put together afresh at each call. A form or battery that the browser does not tell stays
  // undefined, whereas a connection it says nothing about counts as not metered.
  function status(): AssistStatus {
    const { mobile } = facts.userAgentData ?? {};
    const { saveData, type } = facts.connection ?? {};
    return {
      canRelay: canCarry(),
      reachability: classifyReachability([...candidates.values()]),
      capacity: meter.capacity(clock.steadyMs()),
      formFactor: mobile === undefined ? undefined : mobile ? 'mobile' : 'desktop',
      onBattery,
      metered: saveData === true || type === 'cellular',
    };
  }

  const offer = () => buildAssistOffer(status(), pairs().length, isWanted);

  /** The room hears only of what counts there: each time, that is an event of its own. */
  function tell(): void {
    // No offer counts as undefined, so beginning and ceasing to offer are both sent, as is a new
    // number of pairs. A measurement that leaves relaying as it was goes no further than redraw.
    const now = offer();
    if (now?.relaying !== told) session.calls.offerHelp(now ?? undefined);
    told = now?.relaying;
    redraw();
  }

  // Compares the whole state as text, so the regular look causes no drawing while nothing in it
  // has changed.
  function redraw(): void {
    const text = JSON.stringify(state());
    if (text !== shown) onChange();
    shown = text;
  }

  async function look(): Promise<void> {
    for (const [name, connection] of connections) {
      if (connection.signalingState === 'closed') {
        connections.delete(name);
        meter.forget(name);
        continue;
      }
      const stats = await connection.getStats().catch(() => null); // it has just closed
      if (stats) meter.update(name, [...stats.values()], clock.steadyMs());
    }
    // The life may have ended while the statistics were awaited. Telling then could offer help
    // again after closing had withdrawn it.
    if (life.current()) tell();
  }

  // Where the browser has no getBattery, nothing is noted and onBattery stays undefined. Otherwise
  // the first note comes at once, without waiting for a change.
  async function followBattery(): Promise<void> {
    const battery = await facts.getBattery?.();
    const note = () => {
      onBattery = battery && !battery.charging;
      redraw();
    };
    battery?.addEventListener('chargingchange', note, { signal: life.signal });
    if (battery) note();
  }

  const nameOf = (device: string) => {
    const person = session.participants().find(({ devices }) => devices.includes(device));
    return person ? labelOf(person.participant) : 'Somebody';
  };

  // Eligibility is asked twice: blocks belongs to the choice as it is, while isImpossible asks as
  // if the person wanted to help, so that the switch knows whether turning it on would achieve
  // anything.
  function state(): AssistState {
    const now = status();
    const { perPeerBps, uplinkBps } = now.capacity;
    const { blocks } = assistEligibility(now, isWanted);
    return {
      isWanted,
      isImpossible: !assistEligibility(now, true).offering,
      blocks,
      perPeerBps,
      isMeasured: uplinkBps > 0,
      isFormKnown: now.formFactor !== undefined,
      isCostly: now.formFactor === 'mobile' && now.metered === true,
      pairs: pairs().map(({ devices: [one, other] }) => [nameOf(one), nameOf(other)]),
      most: MOST_PAIRS,
      bytes: assisting?.forwarder.bytes ?? 0,
    };
  }

  // The choice has to be set first, since both the offer and the forwarding read it. Before a call
  // has opened the forwarding, there is nothing to follow.
  function choose(next: boolean): void {
    isWanted = next;
    tell();
    assisting?.follow();
  }

  life.onClose(every(clock, LOOK_MS, () => void look()));
  // Takes the offer back only if the room has one.
  life.onClose(() => told !== undefined && session.calls.offerHelp(undefined));
  followBattery().catch(() => {}); // then it stays unknown

  return {
    // Both questions are functions, so the forwarding gets the answer of the moment and not that
    // of the opening.
    openAssisting(context, mesh) {
      assisting = createAssisting(context, mesh, {
        isOffering: () => offer() !== null,
        isWanted: () => isWanted,
        onHelp: tell,
      });
      return assisting;
    },
    // Type, address and port make the key, so a candidate found by several connections is held
    // once. Candidates stay when look drops their connection.
    watch(connection) {
      opened += 1;
      connections.set(`${opened}`, connection);
      connection.addEventListener('icecandidate', ({ candidate }) => {
        const found = parseCandidate(candidate?.candidate ?? '');
        if (found) candidates.set(`${found.type} ${found.address} ${found.port}`, found);
      });
    },
    view: () => <AssistSetting state={state()} choose={choose} />,
  };
}
