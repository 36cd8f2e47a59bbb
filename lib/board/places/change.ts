import type { BoardRecordBody } from '../record/check-record.ts';
import { canonicalEndpoint } from '../record/endpoints.ts';

/** Where a board lies. */
export type Places = Pick<BoardRecordBody, 'relays' | 'servers'>;

/** What the keeper wants of a board's relays and file servers, as they typed it. */
export type RelayChange = {
  readonly addRelays?: readonly string[];
  readonly removeRelays?: readonly string[];
  readonly addServers?: readonly string[];
  readonly removeServers?: readonly string[];
};

export type RelayChangePlan = Places & {
  /** Devices that were away still look there, and learn where the board is. */
  readonly grace: BoardRecordBody['grace'];
  readonly added: Places;
  readonly removed: Places;
};

export type RelayChangeRefusal = {
  readonly reason:
    | 'invalid-address'
    | 'duplicate'
    | 'not-present'
    | 'no-change'
    | 'last-relay'
    | 'too-many-relays'
    | 'too-many-servers'
    | 'grace-full'
    | 'daily-limit';
  /** The addresses that are the reason. */
  readonly places?: readonly string[];
  /** When there is room again for places that are left. */
  readonly graceUntil?: number;
};

export type CheckedRelayChange =
  { readonly ok: true; readonly plan: RelayChangePlan } | { readonly ok: false; readonly refusal: RelayChangeRefusal };

const MOST_AT_ONCE = 16;
const MOST_PLACES = 8;
const MOST_CHANGES_A_DAY = 16;
const GRACE_SECONDS = 7 * 24 * 60 * 60;

/** `at` is whole seconds, `changesThatDay` how many records have changed the board on that day already. */
export function validateRelayChange(
  current: Places & Pick<BoardRecordBody, 'grace'>,
  change: RelayChange,
  at: number,
  changesThatDay: number,
): CheckedRelayChange {
  const refuse = (reason: RelayChangeRefusal['reason'], more: Omit<RelayChangeRefusal, 'reason'> = {}) =>
    ({ ok: false, refusal: { reason, ...more } }) as const;

  const { addRelays = [], removeRelays = [], addServers = [], removeServers = [] } = change;
  const invalid = [
    ...[...addRelays, ...removeRelays].filter((address) => !canonicalEndpoint(address, 'relay')),
    ...[...addServers, ...removeServers].filter((address) => !canonicalEndpoint(address, 'server')),
  ];
  const isTooLong = [addRelays, removeRelays, addServers, removeServers].some((list) => list.length > MOST_AT_ONCE);
  if (invalid.length > 0 || isTooLong) return refuse('invalid-address', { places: invalid });

  const added = readPlaces(addRelays, addServers);
  const removed = readPlaces(removeRelays, removeServers);
  const present = listPlaces(current);
  const named = [...listPlaces(added), ...listPlaces(removed)];
  const doubled = [
    ...named.filter((place, index) => named.indexOf(place) < index),
    ...listPlaces(added).filter((place) => present.includes(place)),
  ];
  if (doubled.length > 0) return refuse('duplicate', { places: [...new Set(doubled)] });
  const missing = listPlaces(removed).filter((place) => !present.includes(place));
  if (missing.length > 0) return refuse('not-present', { places: missing });
  if (named.length === 0) return refuse('no-change');

  const relays = [...current.relays.filter((relay) => !removed.relays.includes(relay)), ...added.relays];
  const servers = [...current.servers.filter((server) => !removed.servers.includes(server)), ...added.servers];
  if (relays.length === 0) return refuse('last-relay');
  if (relays.length > MOST_PLACES) return refuse('too-many-relays');
  if (servers.length > MOST_PLACES) return refuse('too-many-servers');
  const grace = graceAfter(current, { relays, servers }, at);
  if (grace === 'full') return refuse('grace-full', current.grace ? { graceUntil: current.grace.until } : {});
  if (changesThatDay >= MOST_CHANGES_A_DAY) return refuse('daily-limit');
  return { ok: true, plan: { relays, servers, grace, added, removed } };
}

/** What is still read of a board's earlier places once it lies elsewhere. */
export function graceAfter(
  { relays, servers, grace }: Places & Pick<BoardRecordBody, 'grace'>,
  next: Places,
  at: number,
): BoardRecordBody['grace'] | 'full' {
  const running = grace && grace.until > at ? grace : { relays: [], servers: [] };
  const leftOf = (before: readonly string[], after: readonly string[]) =>
    [...new Set(before)].filter((place) => !after.includes(place));
  const left = {
    relays: leftOf([...running.relays, ...relays], next.relays),
    servers: leftOf([...running.servers, ...servers], next.servers),
  };
  if (left.relays.length > MOST_PLACES || left.servers.length > MOST_PLACES) return 'full';
  return listPlaces(left).length > 0 ? { ...left, until: at + GRACE_SECONDS } : null;
}

/** Checks a choice of places, whose addresses were found valid. */
const readPlaces = (relays: readonly string[], servers: readonly string[]): Places => ({
  relays: relays.flatMap((address) => canonicalEndpoint(address, 'relay') ?? []),
  servers: servers.flatMap((address) => canonicalEndpoint(address, 'server') ?? []),
});

const listPlaces = ({ relays, servers }: Places): readonly string[] => [...relays, ...servers];
