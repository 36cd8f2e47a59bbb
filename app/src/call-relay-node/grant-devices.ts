/*
 * Keeps a node's list of device keys in step with the devices in a room, for one grant at a time.
 * A sync first takes off the keys of removed people, then adds missing keys in parts, and last
 * asks for the seal. These steps go through `say`, which throws when the node refuses or the grant
 * is no longer current. The maps change only after `say` has returned, so a failed step is tried
 * again by the next sync.
 */
import type { CallAccess, NodePairing } from '../../../lib/call-relay-node/call-access.ts';
import { type DeviceChange, updateWirrelGrantDevices } from '../../../lib/call-relay-node/grants.ts';
import type { AskNode } from '../../../lib/call-relay-node/node-request.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { RelayDevice } from '../../../lib/session/room-session.ts';
import type { NodePause } from './node-pause.ts';

export type GrantDevicesNeeds = {
  readonly ask: AskNode;
  readonly clock: Clock;
  readonly pause: NodePause;
  /** The key by which nodes know this device. */
  readonly ownKey: string;
  readonly participant: string;
  isRemoved(participant: string): boolean;
};

export type GrantSync = {
  readonly pairing: NodePairing;
  readonly grant: CallAccess;
  readonly devices: readonly RelayDevice[];
  /** Other members may use the grant, too. */
  readonly sharing: boolean;
  /**
   * False once the room has closed or another node was paired: the node is then told nothing more, and its answers do not count.
   */
  current(): boolean;
};

const MOST_KEYS = 32;
/**
 * The person's own key is not counted towards this, so they can have this device and two more.
 */
const MOST_OF_A_PERSON = 2;
/** The last places are for devices that members vouch for. */
const MOST_DEVICES = 56;
const CONFLICT = 409;

/** Tells the person's node which devices of the room may use its grant. */
export function createGrantDevices(needs: GrantDevicesNeeds) {
  const { ask, clock, pause, ownKey, isRemoved } = needs;
  let token = '';
  /** The devices on the node's list: each key with its participant. */
  let listed = new Map<string, string>();
  /** All keys that each participant's devices have had in this room. */
  let seen = new Map<string, Set<string>>();
  let isSealed = false;
  let count = 0;
  let revision = 0;

  async function say({ pairing, grant, current }: GrantSync, change: Partial<DeviceChange>): Promise<void> {
    const send = () => {
      // The revision rises with every send, even when the clock stands still or goes back: after
      // 5000, a clock at 4990 gives 5001.
      revision = Math.max(clock.nowMs(), revision + 1);
      return updateWirrelGrantDevices(ask, pairing, grant, { add: [], remove: [], seal: false, ...change }, revision);
    };
    const answer = await send().catch((error: unknown) => {
      // A conflict is sent once more, with a newer revision because `send` works it out again.
      // Other errors, and a second failure, go to the caller.
      if (pause.heed(error) !== CONFLICT || !current()) throw error;
      return send();
    });
    // The room may have closed during the wait. Throwing here keeps a late answer out of
    // `isSealed` and `count`, and stops the rest of the sync.
    if (!current()) throw new Error('The grant is no longer in use.');
    isSealed = answer.sealed;
    count = answer.devices;
  }

  function forget(): void {
    token = '';
    listed = new Map();
    seen = new Map();
  }

  return {
    forget,
    async sync(wanted: GrantSync): Promise<void> {
      if (pause.isOn) return;
      // What was listed under one grant says nothing about another, so a new token starts from
      // nothing. `forget` has the same effect on the next sync, as it empties the token.
      if (token !== wanted.grant.token) {
        forget();
        token = wanted.grant.token;
        isSealed = false;
        count = 0;
      }
      const others = wanted.devices.filter(
        ({ wirrelKey, participant }) => wirrelKey && wirrelKey !== ownKey && !isRemoved(participant),
      );
      for (const { participant, wirrelKey = '' } of others) {
        // Keys stay here after a device leaves the room, so that all of them can be taken off if
        // the person is removed later.
        seen.set(participant, (seen.get(participant) ?? new Set()).add(wirrelKey));
      }
      // Removals go before additions, since the node's answer then lowers `count` and frees
      // places.
      for (const [participant, keys] of seen) {
        if (!isRemoved(participant)) continue;
        for (const remove of inParts([...keys], MOST_KEYS)) await say(wanted, { remove });
        for (const key of keys) listed.delete(key);
        seen.delete(participant);
      }

      // The own key heads the queue, so it is in the first part.
      const queue = new Map<string, string>(listed.has(ownKey) ? [] : [[ownKey, needs.participant]]);
      const placesOf = (participant: string) =>
        [...listed, ...queue].filter(([key, person]) => person === participant && key !== ownKey).length;
      for (const { participant, wirrelKey = '', agent } of wanted.sharing ? others : []) {
        // Agents get no place. Looking in the queue as well keeps a key that two entries share
        // from being queued twice.
        const isNew = !agent && !listed.has(wirrelKey) && !queue.has(wirrelKey);
        if (isNew && placesOf(participant) < MOST_OF_A_PERSON) queue.set(wirrelKey, participant);
      }
      while (queue.size > 0) {
        // With 60 keys for an empty list, the first part has 32, the second 56 - 32 = 24, and four
        // stay out. The first part does not look at `count`, so the own key is sent even when the
        // list is full.
        const places = queue.has(ownKey) ? MOST_KEYS : Math.min(MOST_KEYS, MOST_DEVICES - count);
        if (places <= 0) break;
        const part = [...queue].slice(0, places);
        await say(wanted, { add: part.map(([key]) => key) });
        for (const [key, participant] of part) {
          listed.set(key, participant);
          queue.delete(key);
        }
      }
      // One device that is no agent and has no key yet holds the seal back, and so does an empty
      // list, for which `every` alone would be true.
      const areKnown = wanted.devices.length > 0 && wanted.devices.every(({ agent, wirrelKey }) => agent || wirrelKey);
      if (areKnown && listed.has(ownKey) && !isSealed) await say(wanted, { seal: true });
    },
  };
}

const inParts = <T>(list: readonly T[], size: number): readonly (readonly T[])[] =>
  Array.from({ length: Math.ceil(list.length / size) }, (_, index) => list.slice(index * size, (index + 1) * size));
