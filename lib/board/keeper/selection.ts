import type { StateVector } from '../encoding/state-vector.ts';
import { type BoardMember, type BoardRecordBody, MOST_MEMBERS } from '../record/check-record.ts';
import type { RegistryEntry } from '../record/registry.ts';
import type { ClosingCut } from '../store/epoch-rows.ts';
import type { Clocks } from '../store/plain.ts';
import { must } from '../wire/checked.ts';
import type { PlanRefusal } from './refusal.ts';

/** What the keeper's device knows of the epoch that ends. */
export type KeeperEvidence = {
  /** Whole seconds. */
  readonly at: number;
  readonly selfDevice: string;
  readonly current: Pick<BoardRecordBody, 'e' | 'keeper' | 'mode' | 'members'>;
  readonly registry: readonly RegistryEntry[];
  readonly docState: StateVector;
  /** How far each client id has come in this epoch. */
  readonly seen: StateVector;
  /** The beginning of the key of the device that writes under a client id. */
  readonly clientPrefixes: ReadonlyMap<number, string>;
  /** The cuts of the earlier epochs. */
  readonly earlierCuts: readonly Pick<ClosingCut, 'sv'>[];
  /** Devices whose edits have come and are still to be applied. */
  readonly pendingWork?: readonly string[];
};

/** Why a device is not carried over. Its owner can get the key all the same: with the copy for the person. */
export type DropReason = 'removed' | 'conflicted' | 'revoked' | 'lapsed' | 'not-listed' | 'pending-work' | 'over-cap';

export type DroppedDevice = { readonly device: string; readonly prefix: string; readonly why: DropReason };

/** The people and devices that go on into the next epoch. */
export type Selection = {
  readonly members: readonly BoardMember[];
  /** Newcomers for whom there is no place. */
  readonly notCarried: readonly string[];
  readonly keep: readonly string[];
  readonly recipients: readonly string[];
  readonly dropped: readonly DroppedDevice[];
  readonly cut: Clocks;
};

const MOST_DEVICES_EACH = 4;
/** How long after the end of its credential a device is left behind. */
export const CREDENTIAL_LAPSE_SECONDS = 7 * 24 * 60 * 60;

/** For use inside `checked`. Devices in `deferred` go on although they should not. */
export function selectForNextEpoch(
  evidence: KeeperEvidence,
  removed: ReadonlySet<string>,
  deferred: ReadonlySet<string>,
): Selection {
  const { members, notCarried } = chooseMembers(evidence, removed);
  const people = members.map(({ p }) => p);
  const { carried, dropped } = chooseDevices(evidence, { people, removed, deferred });
  const going = new Set(carried.map(({ device }) => device));
  insist(
    [...deferred].every((device) => going.has(device)),
    'cut-too-large',
  );
  const keep = carried.map(({ prefix }) => prefix).sort();
  return {
    members,
    notCarried,
    keep,
    recipients: [...new Set([...people, ...carried.map(({ latestSubKey }) => latestSubKey)])].sort(),
    dropped,
    cut: frozenCut(evidence, new Set(keep)),
  };
}

/** Inside `checked`, with the planner's own reasons. */
export const insist: (holds: boolean, reason: PlanRefusal) => asserts holds = must;

function chooseMembers({ current, registry }: KeeperEvidence, removed: ReadonlySet<string>) {
  const staying = current.members.filter(({ p }) => !removed.has(p));
  const room = Math.max(0, MOST_MEMBERS - staying.length);
  const listed = new Set(current.members.map(({ p }) => p));
  const newcomers = current.mode === 'link' ? joinedByLink(registry, current.e) : [];
  const waiting = newcomers
    .filter(({ p }) => !listed.has(p) && !removed.has(p))
    .sort((a, b) => a.received - b.received || compareTexts(a.p, b.p));
  const joining = waiting.slice(0, room).map(({ p, since }): BoardMember => ({ p, since, via: 'link' }));
  return {
    members: [...staying, ...joining].sort((a, b) => compareTexts(a.p, b.p)),
    notCarried: waiting
      .slice(room)
      .map(({ p }) => p)
      .sort(),
  };
}

/** People who have sent something in the epoch, listed or not. */
function joinedByLink(registry: readonly RegistryEntry[], epoch: number) {
  const people = new Map<string, { readonly p: string; readonly since: number; readonly received: number }>();
  for (const { participant: p, latestSubKeyEpoch, firstSeen, firstReceived } of registry) {
    if (latestSubKeyEpoch !== epoch) continue;
    const { since = firstSeen, received = firstReceived } = people.get(p) ?? {};
    people.set(p, { p, since: Math.min(since, firstSeen), received: Math.min(received, firstReceived) });
  }
  return [...people.values()];
}

type Choice = {
  readonly people: readonly string[];
  readonly removed: ReadonlySet<string>;
  readonly deferred: ReadonlySet<string>;
};

function chooseDevices(evidence: KeeperEvidence, { people, removed, deferred }: Choice) {
  const { at, selfDevice, current, registry, pendingWork = [] } = evidence;
  const isClaimedTwice = findClaimedTwice(registry);
  const eligible = new Map<string, RegistryEntry[]>(people.map((person) => [person, []]));
  const dropped = new Map<string, DroppedDevice>();

  function drop({ device, prefix }: RegistryEntry, why: DropReason): void {
    // another member may claim the device of a person who is removed
    if (why === 'removed' || !dropped.has(device)) dropped.set(device, { device, prefix, why });
  }

  function reasonToDrop(entry: RegistryEntry): DropReason | null {
    const { participant, device, revoked, conflicted, credentialExpiresAt } = entry;
    if (removed.has(participant)) return 'removed';
    if (conflicted || isClaimedTwice(entry)) return 'conflicted';
    if (revoked && !deferred.has(device)) return 'revoked';
    if (at - credentialExpiresAt > CREDENTIAL_LAPSE_SECONDS && !deferred.has(device)) return 'lapsed';
    if (!eligible.has(participant)) return 'not-listed';
    return pendingWork.includes(device) ? 'pending-work' : null;
  }

  for (const entry of registry) {
    const why = reasonToDrop(entry);
    if (why) drop(entry, why);
    else eligible.get(entry.participant)?.push(entry);
  }

  const rank = ({ device }: RegistryEntry) => (device === selfDevice ? 0 : deferred.has(device) ? 1 : 2);
  const carried: RegistryEntry[] = [];
  for (const [person, devices] of eligible) {
    devices.sort((a, b) => rank(a) - rank(b) || b.lastSeen - a.lastSeen || compareTexts(a.device, b.device));
    insist(person !== current.keeper || devices[0]?.device === selfDevice, 'invalid-input');
    carried.push(...devices.slice(0, MOST_DEVICES_EACH));
    for (const device of devices.slice(MOST_DEVICES_EACH)) drop(device, 'over-cap');
  }
  return { carried, dropped: [...dropped.values()].sort((a, b) => compareTexts(a.device, b.device)) };
}

/**
 * Tells which devices two members claim. Records name devices by the first half of their keys, and with much time a member can find two
 * keys that begin alike, or have two devices sign with one key. That must keep no other member off the board.
 */
function findClaimedTwice(registry: readonly RegistryEntry[]): (entry: RegistryEntry) => boolean {
  const claims = new Map<string, number>();
  const namesOf = ({ prefix, latestSubKey }: RegistryEntry) => [prefix, latestSubKey];
  for (const name of registry.flatMap(namesOf)) claims.set(name, (claims.get(name) ?? 0) + 1);
  return (entry) => namesOf(entry).some((name) => (claims.get(name) ?? 0) > 1);
}

/**
 * Works out how far the edits of each device count that is not carried on. Earlier epochs, in which it was carried on, count too: it still
 * has their keys, and a member who was away could not tell which of its edits were there in time.
 */
function frozenCut({ docState, seen, clientPrefixes, earlierCuts }: KeeperEvidence, keep: ReadonlySet<string>): Clocks {
  const cut = new Map<number, number>();
  for (const [client, clock] of seen) {
    const prefix = clientPrefixes.get(client);
    insist(prefix !== undefined, 'unknown-client');
    const known = docState.get(client) ?? 0;
    insist(known >= clock, 'seen-above-state');
    if (keep.has(prefix)) continue;
    insist(known === clock, 'cut-state-mismatch');
    cut.set(client, clock);
  }
  const named = new Set(earlierCuts.flatMap(({ sv }) => sv.map(([client]) => client)));
  for (const [client, clock] of docState) {
    const prefix = clientPrefixes.get(client);
    if (prefix !== undefined && !keep.has(prefix) && !named.has(client)) cut.set(client, clock);
  }
  return [...cut].sort(([a], [b]) => a - b);
}

const compareTexts = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);
