import { isRecord } from '../../../../lib/check.ts';
import type { QuendleDesktop, RelayContext, RelayHostState } from '../../../../lib/desktop-bridge.ts';
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { type OutsideCheck, outsideCheckFromPeer, outsideCheckResult, type RelayTestAnswer } from '../check-words.ts';
import { type LocalRelayPairing, parseLocalRelayPairing } from './local-pairing.ts';

/** A device that could check the relay from where it is. */
export type CheckCandidate = {
  readonly device: string;
  /** The device's name in the list of candidates. `who` names it in sentences. */
  readonly label: string;
  readonly who: string;
};

/** The room on screen, with its devices that could check the relay. */
export type CheckRoom = {
  readonly title: string;
  readonly candidates: readonly CheckCandidate[];
  /** Null when the device does not answer. Rejects with `NOT_HOSTING`, `HAS_LEFT` or anything else. */
  ask(device: string): Promise<RelayTestAnswer | null>;
};

export const NOT_HOSTING = 'This device is not sharing its own built-in call relay in this room.';
export const HAS_LEFT = 'That device is not in the room now.';

/** The call relay that this computer can run, as the page knows it. */
export type HostedRelay = {
  /** Null on a computer that can run no relay. */
  readonly state: RelayHostState | null;
  readonly isOn: boolean;
  /** The pairing by which the participant's rooms use the relay while it runs. */
  pairingOf(participant: string): LocalRelayPairing | null;
  readonly check: OutsideCheck | null;
  readonly room: CheckRoom | null;
  readonly source: string | null;
  /** Offers a room whose devices could check the relay. Gives the way to take the offer back. */
  offerRoom(find: () => CheckRoom | null): () => void;
  checkFrom(candidate: CheckCandidate): Promise<void>;
  start(): Promise<boolean>;
  readonly stop: QuendleDesktop['relayStop'];
  readonly removeKeys: QuendleDesktop['relayRemoveKeys'];
  readonly setStartOnOpen: QuendleDesktop['relaySetStartOnOpen'];
  onChange(listener: () => void): () => void;
};

export type HostedRelayNeeds = {
  readonly desktop: QuendleDesktop;
  readonly clock: Clock;
  /** The host from which people install the program, where one is known. */
  readonly source: string | null;
  /** The account whose rooms the relay serves, and the Nostr relays over which devices reach it. */
  context(): RelayContext;
};

const CONTEXT_MS = 3000;
const STATUSES = ['off', 'starting', 'running', 'stopping', 'failed', 'cannot-host'];

export function createHostedRelay({ desktop, clock, source, context }: HostedRelayNeeds): HostedRelay {
  const changes = createListeners('call relay');
  let state: RelayHostState | null = null;
  let pairing: LocalRelayPairing | null = null;
  let check: OutsideCheck | null = null;
  let findRoom: () => CheckRoom | null = () => null;
  let told = '';

  /** The desktop process needs the context only on a computer that can run a relay. */
  function tellContext(): void {
    const next = context();
    const text = JSON.stringify(next);
    if (!state || text === told) return;
    told = text;
    desktop.setRelayContext(next);
  }

  function take(view: unknown): void {
    if (!isRecord(view)) return;
    state = readHostRelayState(view.state);
    pairing = parseLocalRelayPairing(view.pairing);
    if (state?.status !== 'running') check = null;
    else if (state.preview) check ??= outsideCheckFromPeer(state.preview.check, clock.nowMs());
    tellContext();
    changes.tell();
  }

  desktop.onRelayState(take);
  void desktop.relayState().then(take, (error) => console.warn('The call relay does not say how it is:', error));
  every(clock, CONTEXT_MS, () => state && tellContext());

  return {
    source,
    get state() {
      return state;
    },
    get isOn() {
      return state !== null && !state.blocked && (state.status === 'starting' || state.status === 'running');
    },
    pairingOf: (participant) => (pairing?.participant === participant ? pairing : null),
    get check() {
      return check;
    },
    get room() {
      return state?.status === 'running' ? findRoom() : null;
    },
    offerRoom(find) {
      findRoom = find;
      changes.tell();
      return () => {
        if (findRoom !== find) return;
        findRoom = () => null;
        changes.tell();
      };
    },
    async checkFrom({ device, who }) {
      const running: OutsideCheck = { kind: 'checking', who };
      const asked = findRoom()?.ask(device) ?? Promise.reject(new Error(HAS_LEFT));
      check = running;
      changes.tell();
      const result = await asked.then(
        (answer) => outsideCheckResult(answer, who, clock.nowMs()),
        (error: Error) => failedCheck(error.message, who, clock.nowMs()),
      );
      // the relay has stopped since, or another device was asked
      if (check !== running) return;
      check = result;
      changes.tell();
    },
    start() {
      // the person may have signed in just now
      tellContext();
      return desktop.relayStart();
    },
    stop: desktop.relayStop,
    removeKeys: desktop.relayRemoveKeys,
    setStartOnOpen: desktop.relaySetStartOnOpen,
    onChange: changes.add,
  };
}

function failedCheck(reason: string, who: string, at: number): OutsideCheck {
  if (reason === NOT_HOSTING) return { kind: 'not-hosting', who };
  return reason === HAS_LEFT ? { kind: 'left', who } : { kind: 'no-answer', who, at };
}

function readHostRelayState(value: unknown): RelayHostState | null {
  const isSound = isRecord(value) && value.available === true && STATUSES.includes(String(value.status));
  return isSound ? (value as unknown as RelayHostState) : null;
}
