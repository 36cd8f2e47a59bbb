import type { CallAccess } from '../../../lib/call-relay-node/call-access.ts';
import { vouchWirrelKey } from '../../../lib/call-relay-node/grants.ts';
import type { AskNode } from '../../../lib/call-relay-node/node-request.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { RelayDevice } from '../../../lib/session/room-session.ts';
import type { NodePause } from './node-pause.ts';

export type VouchingNeeds = {
  readonly ask: AskNode;
  readonly clock: Clock;
  readonly pause: NodePause;
  /** Gives a random number from 0 to below 1. */
  random(): number;
  readonly device: string;
  readonly ownKey: string;
  readonly deviceSecret: Uint8Array;
};

const MOST_OF_A_PERSON = 2;
/** All members vouch for a newcomer, so each waits for a time of its own. */
const FIRST_MS = 1000;
const SPREAD_MS = 4000;

/** Vouches for newcomers at another member's node, which lets them in when a device that it knows does so. */
export function createVouching(needs: VouchingNeeds) {
  const { ask, clock, pause, random, device, ownKey, deviceSecret } = needs;
  /** The devices that were here first. The node's owner has named them to it. */
  let known: Set<string> | null = null;
  const vouches = new Map<string, number>();
  const waiting = new Set<() => void>();

  function vouchFor(access: CallAccess, key: string): void {
    const stop = clock.later(
      () => {
        waiting.delete(stop);
        void vouchWirrelKey(ask, access, deviceSecret, key).catch(pause.heed);
      },
      FIRST_MS + Math.floor(random() * SPREAD_MS),
    );
    waiting.add(stop);
  }

  return {
    vouch(access: CallAccess, devices: readonly RelayDevice[]): void {
      if (pause.isOn || devices.length === 0) return;
      if (!known) {
        known = new Set(devices.map((each) => each.device));
        return;
      }
      for (const { wirrelKey, agent, participant, ...other } of devices) {
        const isOwn = other.device === device || wirrelKey === ownKey;
        const count = vouches.get(participant) ?? 0;
        if (!wirrelKey || agent || isOwn || known.has(other.device) || count >= MOST_OF_A_PERSON) continue;
        known.add(other.device);
        vouches.set(participant, count + 1);
        vouchFor(access, wirrelKey);
      }
    },
    close() {
      for (const stop of waiting) stop();
    },
  };
}
