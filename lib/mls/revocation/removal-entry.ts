/*
 * Turns a plan into the entry that the journal keeps, and finds, compares and shows such entries.
 * How far a removal has come sits encoded in the entry's journal string, so it is decoded wherever
 * grants or states are needed. The functions here work on a journal already read and write
 * nothing: the caller stores what they return, within the same turn.
 */
import { isHexKey } from '../../check.ts';
import { mustHold } from '../rooms/room-error.ts';
import { type MembershipJournal, MOST_REMOVALS, type RemovalEntry } from './membership-journal.ts';
import { decodeRemoval, encodeRemoval, isSettled, type Removal, type RemovalPlan } from './removal.ts';

/** Removals as the journal notes them. */

export type Wanted = Pick<RemovalEntry, 'kind' | 'target'>;

export type RemovalView = Omit<RemovalEntry, 'journal'> & Removal;

export function entryOf(
  session: string,
  { kind, target }: Wanted,
  { operation, compromised, grants, request }: RemovalPlan,
  createdAt: number,
): RemovalEntry {
  const ended = grants.map(({ node, grant }) => ({ node, grant, state: 'Pending' }) as const);
  // The session is not among what is checked here. More than 64 grants, or the same grant twice,
  // are refused one step later by encodeRemoval, also as malformed.
  mustHold([operation, target, ...grants.flatMap(({ node, grant }) => [node, grant])].every(isHexKey), 'malformed');
  const journal = encodeRemoval({ mls: 'Pending', credential: 'Unchanged', grants: ended });
  const entry = { operation, session, kind, target, compromised, createdAt, attempts: 0, failure: null, journal };
  return request ? { ...entry, request } : entry;
}

/** What may not differ between two plans of one operation. */
export function termsOf(entry: RemovalEntry): string {
  // Attempts, failure, states and createdAt stay out, so a plan that is given again still matches
  // after its removal has moved on. The order of the grants counts, since the texts are compared.
  const { session, kind, target, compromised, request } = entry;
  const grants = decodeRemoval(entry).grants.map(({ node, grant }) => [node, grant]);
  return JSON.stringify([session, kind, target, compromised, grants, request]);
}

/** The oldest of which all has ended gives way. */
export function withRoom(journal: MembershipJournal): readonly RemovalEntry[] {
  const { removals } = journal;
  if (removals.length < MOST_REMOVALS) return removals;
  const proven = provenRemovals(journal);
  // New entries are added at the end, so the first match is the oldest. With 64 entries of which
  // only the seventh is settled, that one goes and 63 stay. An entry that an approval relies on is
  // passed over even when it is settled.
  const over = removals.find((entry) => !proven.includes(entry.operation) && isSettled(decodeRemoval(entry)));
  mustHold(over !== undefined, 'membership-full');
  return removals.filter((entry) => entry !== over);
}

/** The removals by which a keeper's approval shows that a device is out. The approval holds their digests. */
export const provenRemovals = ({ inbox }: MembershipJournal): readonly string[] =>
  (inbox?.prompts ?? [])
    .flatMap(({ approval }) => approval?.rooms ?? [])
    .flatMap(({ priorRemoval }) => (priorRemoval ? [priorRemoval.operation] : []));

export function findIn({ removals }: MembershipJournal, session: string, operation: string): RemovalEntry {
  const entry = removals.find((each) => each.operation === operation && each.session === session);
  mustHold(entry !== undefined, 'unknown-removal');
  return entry;
}

export function viewOf(entry: RemovalEntry): RemovalView {
  const { journal: _, ...about } = entry;
  return { ...about, ...decodeRemoval(entry) };
}
