/*
 * Keeps the notes on a person's other devices, from which a keeper can later be asked about a lost
 * one. Reading the state also brings it up to date: the clock is checked, requests of the earlier
 * form become observations, and attempts that have run out are taken off. Recording starts from
 * that state, merges in what a group shows now, and writes once at the end if anything differs.
 * Both work on the journal of the turn they are given.
 */
import { isHexKey } from '../../check.ts';
import type { PersonaTransaction } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import { standaloneRevocationId } from './bindings.ts';
import { isTime, REVOCATION_REQUEST_LIFETIME } from './fields.ts';
import {
  type EarlierRequest,
  LATEST_REQUEST,
  type MembershipJournal,
  readMembershipJournal,
  writeMembershipJournal,
} from './membership-journal.ts';
import { MOST_OBSERVATIONS, type RevocationObservation, type StandaloneRevocationState } from './standalone-state.ts';
import { retainStorageAttempt } from './storage-requests.ts';

/**
 * Bounds the sessions and the boxes of one observation separately; the number of observations has
 * its own bound.
 */
const MOST_HINTS = 64;

/** There is no room to note another device, or another place of one. */
export class RevocationJournalFullError extends Error {
  override readonly name = 'RevocationJournalFullError';
}

/**
 * The state as of now, in whole seconds. Requests are dated by it alone: a clock that goes back would let an old one pass for new, and
 * is refused.
 */
export async function trustedRevocationState(
  turn: PersonaTransaction,
  now: number,
): Promise<StandaloneRevocationState> {
  const journal = await readMembershipJournal(turn);
  const { standalone, requests } = journal;
  // The latest time on record is the floor for now. With checkedAt 100 and a request created at
  // 120 but not sent, the list is 100, 120, 0, and a clock at 119 is refused.
  const known = [standalone?.checkedAt ?? 0, ...requests.flatMap(({ createdAt, sentAt }) => [createdAt, sentAt ?? 0])];
  if (!isTime(now) || now > LATEST_REQUEST || now < Math.max(...known)) {
    throw new Error('A trusted request time is unavailable.');
  }

  const observations: RevocationObservation[] = [];
  // Requests are converted only while there is no standalone state. Once there is one it wins,
  // even with an empty list, so nothing is converted twice.
  for (const observation of standalone?.observations ?? requests.map(asObservation)) {
    const { attempt, ...rest } = withPublicMark(observation);
    const isOver = attempt !== undefined && attempt.expiration <= now;
    // Must come before the state is stored, because the stored observation no longer carries this
    // attempt.
    if (isOver) await retainStorageAttempt(turn, { ...rest, attempt });
    observations.push({ ...rest, ...(attempt && !isOver && { attempt }) });
  }
  const state = { checkedAt: now, observations };
  // checkedAt is part of the comparison, so a later clock alone causes a write, while a second
  // call in the same second with nothing changed does not.
  if (JSON.stringify(state) !== JSON.stringify(standalone)) await storeRevocationState(turn, journal, state);
  return state;
}

/** Earlier requests stand in it from then on. */
export const storeRevocationState = (
  turn: PersonaTransaction,
  { version, removals, inbox }: MembershipJournal,
  standalone: StandaloneRevocationState,
): Promise<void> =>
  writeMembershipJournal(turn, { version, removals, requests: [], standalone, ...(inbox && { inbox }) });

/**
 * Fills in the mark only where it is absent and a request was made, so an explicit false is kept
 * and revision 0 stays unmarked.
 */
const withPublicMark = (observation: RevocationObservation): RevocationObservation =>
  observation.publicAttempted === undefined && observation.requestRevision > 0
    ? { ...observation, publicAttempted: true }
    : observation;

/**
 * An unsent request becomes a bare observation with revision 0. One created at 100 and sent at 105
 * keeps observedAt 100 and gets attempt 1, dated 105 and ending one lifetime after 105.
 */
function asObservation({ createdAt, sentAt, ...about }: EarlierRequest): RevocationObservation {
  const observation = { ...about, observedAt: createdAt };
  if (sentAt === null) return { ...observation, requestRevision: 0 };
  const expiration = sentAt + REVOCATION_REQUEST_LIFETIME;
  return {
    ...observation,
    requestRevision: 1,
    attempt: { revision: 1, createdAt: sentAt, expiration, confirmed: true },
  };
}

/** The group in which devices were seen, and its keeper. */
type SeenGroup = {
  readonly sender: string;
  /** The keeper. Some groups have none. */
  readonly keeper: string | undefined;
  readonly session: string;
  readonly members: readonly GroupMember[];
};

/** Notes the person's other devices in a group: once a device is lost, there is no way to look there for it. */
export async function recordRevocationObservations(
  turn: PersonaTransaction,
  { sender, keeper, session, members }: SeenGroup,
  now: number,
): Promise<void> {
  // A malformed sender or session throws, even where the group has no keeper. An unusable keeper
  // just ends the call, before the journal is read or the clock checked.
  if (![sender, session].every(isHexKey)) throw new Error('Invalid standalone revocation observation.');
  if (!isHexKey(keeper) || keeper === sender) return;

  const { checkedAt, observations } = await trustedRevocationState(turn, now);
  const byOperation = new Map(observations.map((observation) => [observation.operation, observation]));
  for (const [device, boxes] of boxesOfDevices(sender, members)) {
    const operation = standaloneRevocationId(sender, keeper, device);
    const before = byOperation.get(operation);
    // The bound stops new devices only; one already noted can still gain sessions and boxes in a
    // full journal. Nothing merged in this loop has been written when this throws.
    if (!before && byOperation.size >= MOST_OBSERVATIONS) {
      throw new RevocationJournalFullError('The standalone revocation observation journal is full.');
    }
    const seen = before ?? {
      operation,
      sender,
      keeper,
      device,
      sessions: [],
      boxes: [],
      observedAt: now,
      requestRevision: 0,
    };
    // What was known is spread first, so the first observedAt, the request revision and a running
    // attempt survive another sighting.
    byOperation.set(operation, {
      ...seen,
      sessions: union(seen.sessions, [session]),
      boxes: union(seen.boxes, boxes),
    });
  }
  // A fixed order by operation lets the text comparison below tell real changes from mere
  // reordering. Operations are map keys and so differ, which is why the comparator has no case for
  // equality.
  const next = [...byOperation.values()].sort((one, other) => (one.operation < other.operation ? -1 : 1));
  if (JSON.stringify(next) === JSON.stringify(observations)) return;
  await storeRevocationState(turn, await readMembershipJournal(turn), { checkedAt, observations: next });
}

/**
 * A device may appear as several members. If it is there twice, with boxes A and B, both entries
 * map to the list A, B, and the map keeps one.
 */
function boxesOfDevices(sender: string, members: readonly GroupMember[]): ReadonlyMap<string, readonly string[]> {
  const others = members.filter(({ identity, own, pending }) => identity === sender && !own && !pending);
  return new Map(
    others.map(({ device }) => [
      device,
      others.filter((member) => member.device === device).map(({ homeBox }) => homeBox),
    ]),
  );
}

/**
 * Duplicates go before the count: 64 known places and one of them again still fit, while a 65th
 * distinct one throws.
 */
function union(known: readonly string[], more: readonly string[]): readonly string[] {
  const all = [...new Set([...known, ...more])].sort();
  if (all.length > MOST_HINTS) throw new RevocationJournalFullError('The standalone revocation record is full.');
  return all;
}
