import type { BoardMember } from '../record/check-record.ts';
import type { RegistryEntry } from '../record/registry.ts';
import type { Clocks } from '../store/plain.ts';
import { checked } from '../wire/checked.ts';
import { type KeeperChange, type PlannedChange, planOfKeeperChange } from './change.ts';
import type { PlanRefusal } from './refusal.ts';
import {
  CREDENTIAL_LAPSE_SECONDS,
  type DroppedDevice,
  insist,
  type KeeperEvidence,
  type Selection,
  selectForNextEpoch,
} from './selection.ts';

/** What a new key of the board does, to whom, and how far the edits of those who go still count. All lists are sorted. */
export type RekeyPlan = PlannedChange & {
  readonly fromEpoch: number;
  readonly toEpoch: number;
  readonly members: readonly BoardMember[];
  /** The beginnings of the keys of those devices that are carried over. */
  readonly keep: readonly string[];
  /** The public keys to which the new secret is sealed: those of people, and those with which devices sign. */
  readonly recipients: readonly string[];
  /** Devices that should go, and stay until a later key. */
  readonly deferredDevices?: readonly string[];
  /** Newcomers for whom there is no place, and people of whom only edits with a date ahead have come. */
  readonly notCarried: readonly string[];
  readonly pendingFuture: readonly string[];
  readonly dropped: readonly DroppedDevice[];
  readonly frozen: { readonly e: number; readonly entries: Clocks };
};

export type PlannedRekey =
  { readonly ok: true; readonly value: RekeyPlan } | { readonly ok: false; readonly reason: PlanRefusal };

const MOST_REMOVED = 16;
/** Records hold no more. */
const MOST_CUT = 1024;
const HOUR_SECONDS = 60 * 60;

/** Decides nothing that others could see: it can be asked again and again. */
export const planKeeperRekey = (
  evidence: KeeperEvidence & { readonly pendingFuture?: readonly string[] },
  change: KeeperChange,
): PlannedRekey =>
  checked(() => {
    const { current, pendingFuture = [] } = evidence;
    const people = peopleToRemove(evidence, change);
    const { removed, deferredDevices, selection } = fitIntoRecord(evidence, people.slice(0, MOST_REMOVED));
    insist(people.length === 0 || removed.length > 0, 'cut-too-large');
    const { members, keep, recipients, notCarried, dropped, cut } = selection;
    return {
      ...planOfKeeperChange(change),
      fromEpoch: current.e,
      toEpoch: current.e + 1,
      members,
      keep,
      recipients,
      removed,
      deferred: people.filter((person) => !removed.includes(person)),
      ...(deferredDevices.length > 0 && { deferredDevices: deferredDevices.toSorted() }),
      notCarried,
      pendingFuture: [...new Set(pendingFuture)].sort(),
      dropped,
      frozen: { e: current.e, entries: cut },
    };
  }) as PlannedRekey;

/** The people who need the new link to come back, without having been removed. */
export const leftOutBy = ({ notCarried, pendingFuture }: RekeyPlan): readonly string[] => [
  ...new Set([...notCarried, ...pendingFuture]),
];

function peopleToRemove({ current, registry }: KeeperEvidence, change: KeeperChange): readonly string[] {
  insist(change.kind !== 'approval-mode' || current.mode === 'link', 'approve-mode');
  if (change.kind !== 'remove') return [];
  const people = [...new Set(change.people)].sort();
  insist(people.length > 0, 'nothing-to-remove');
  insist(!people.includes(current.keeper), 'keeper-removal');
  const known = new Set([...current.members.map(({ p }) => p), ...registry.map(({ participant }) => participant)]);
  insist(
    people.every((person) => known.has(person)),
    'not-a-member',
  );
  return people;
}

type Fitted = {
  readonly removed: readonly string[];
  readonly deferredDevices: readonly string[];
  readonly selection: Selection;
};

/** Makes a cut that is too long for a record shorter: the member who has most of it goes with a later key. */
function fitIntoRecord(evidence: KeeperEvidence, people: readonly string[]): Fitted {
  const select = (removed: readonly string[], deferredDevices: readonly string[]): Fitted => {
    const selection = selectForNextEpoch(evidence, new Set(removed), new Set(deferredDevices));
    return { removed, deferredDevices, selection };
  };

  let fitted = select(people, []);
  while (fitted.selection.cut.length > MOST_CUT) {
    const { removed, deferredDevices, selection } = fitted;
    const overdue = selection.dropped.filter(({ why }) => why === 'revoked' || why === 'lapsed');
    const tries = [
      ...removed.map((key) => ({ key, people: removed.filter((each) => each !== key), devices: deferredDevices })),
      ...overdue.map(({ device: key }) => ({ key, people: removed, devices: [...deferredDevices, key] })),
    ];
    const shorter = tries
      .flatMap(({ key, people, devices }) => {
        const tried = checked(() => select(people, devices));
        return tried.ok ? [{ key, fitted: tried.value, length: tried.value.selection.cut.length }] : [];
      })
      .filter(({ length }) => length < selection.cut.length)
      .sort((a, b) => a.length - b.length || (a.key < b.key ? -1 : 1));
    insist(shorter[0] !== undefined, 'cut-too-large');
    fitted = shorter[0].fitted;
  }
  return fitted;
}

/** A change that is prepared and has not left this device. Times are seconds. */
export type PreparedPlan = {
  readonly plan: Pick<RekeyPlan, 'members' | 'keep' | 'deferredDevices'>;
  readonly builtAt: number;
  /** The devices of the present epoch. */
  readonly registry: readonly RegistryEntry[];
  /** Whether the board lies elsewhere since. */
  readonly endpointsChanged: boolean;
};

export type StaleReason = 'carried-revoked' | 'carried-lapsed' | 'relays-changed' | 'intent-aged';

/** Null as long as it can go out as it is. */
export function whyPlanIsStale(prepared: PreparedPlan, now: number, maxAgeSeconds = HOUR_SECONDS): StaleReason | null {
  const { plan, builtAt, registry, endpointsChanged } = prepared;
  const { members, keep, deferredDevices = [] } = plan;
  const people = new Set(members.map(({ p }) => p));
  const due = registry.filter(
    ({ prefix, participant, device }) =>
      keep.includes(prefix) && people.has(participant) && !deferredDevices.includes(device),
  );
  if (due.some(({ revoked }) => revoked)) return 'carried-revoked';
  if (due.some(({ credentialExpiresAt }) => now - credentialExpiresAt > CREDENTIAL_LAPSE_SECONDS))
    return 'carried-lapsed';
  if (endpointsChanged) return 'relays-changed';
  return now - builtAt > maxAgeSeconds ? 'intent-aged' : null;
}
