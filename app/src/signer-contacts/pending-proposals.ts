import { randomBytes, toHex } from '../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import type { ContactsPairing } from './pairing.ts';
import type { Projection } from './projection.ts';
import { MOST_PROPOSALS, type Proposal, type ProposedChange, readProposal, SCOPE_OF } from './proposals.ts';

/** What this program would like to change now. A new label without a time is from now. */
export type WantedChange =
  | Extract<ProposedChange, { action: 'add-ken' }>
  | {
      readonly action: 'rename-app-label';
      readonly value: { readonly contactId: string; readonly label: string; readonly updatedAt?: number };
    };

export type NextBatch = {
  readonly proposals: readonly Proposal[];
  readonly createdAt: Seconds;
  /** What waits for the application once the relay has the batch. */
  readonly pending: readonly Proposal[];
};

/** The person may not open their application for days. What it has not taken after a week is forgotten. */
const PENDING_SECONDS = 7 * 24 * 60 * 60;

/**
 * The changes, together with earlier ones that the application has not taken yet: relays keep only the newest batch. Throws for a
 * change that was not granted.
 */
export function nextBatch(
  changes: readonly WantedChange[],
  pending: readonly Proposal[],
  { grantId, scopes }: ContactsPairing,
  clock: Clock,
): NextBatch {
  const isGranted = ({ action }: Pick<ProposedChange, 'action'>) => scopes.includes(SCOPE_OF[action]);
  if (changes.length === 0 || !changes.every(isGranted)) throw new Error('obrin-contacts: no change that was granted');
  const now = nowSeconds(clock);
  let createdAt = now;
  // of two batches from one second, a relay may keep the first
  while (pending.some((each) => each.createdAt === createdAt)) createdAt++;

  const fresh = new Map<string, Proposal>();
  for (const change of changes) {
    const operationId = toHex(randomBytes(16));
    const proposal: Proposal = { v: 1, grantId, operationId, ...changeOf(change, clock.nowMs()), createdAt };
    fresh.set(subjectOf(proposal), proposal);
  }
  const others = pending.filter((each) => !fresh.has(subjectOf(each)) && !isOver(each, now));
  const again = others.filter(isGranted).toSorted((a, b) => b.createdAt - a.createdAt);
  const proposals = [...fresh.values(), ...again.slice(0, Math.max(0, MOST_PROPOSALS - fresh.size))];
  return { proposals, createdAt, pending: [...others, ...fresh.values()] };
}

/** With its fields in the order in which the application reads them. */
function changeOf({ action, value }: WantedChange, nowMs: number): ProposedChange {
  if (action === 'add-ken') return { action, value: { pubkey: value.pubkey, displayName: value.displayName } };
  const { contactId, label, updatedAt = nowMs } = value;
  return { action, value: { contactId, label, updatedAt } };
}

/** A later change of the same subject takes the place of the earlier one. */
const subjectOf = ({ action, value }: ProposedChange): string =>
  `${action}:${action === 'add-ken' ? value.pubkey : value.contactId}`;

const isOver = ({ createdAt }: Proposal, now: Seconds) => createdAt <= now - PENDING_SECONDS;

/** Those of them that a new copy of the contacts does not show yet. */
export function withoutTaken(
  pending: readonly Proposal[],
  { contacts }: Pick<Projection, 'contacts'>,
  now: Seconds,
): readonly Proposal[] {
  const isTaken = ({ action, value }: ProposedChange) =>
    action === 'add-ken'
      ? contacts.some(({ identities }) => identities.some(({ pubkey }) => pubkey === value.pubkey))
      : contacts.some(({ contactId, name }) => contactId === value.contactId && name === value.label);
  return pending.filter((each) => !isTaken(each) && !isOver(each, now));
}

/** Those of the grant. What an earlier grant left is of no use. */
export function readPending(text: string | null, grantId: string): readonly Proposal[] {
  const list = parseJson(text ?? '');
  const proposals = Array.isArray(list) ? list.flatMap((each) => readProposal(each) ?? []) : [];
  return proposals.filter((each) => each.grantId === grantId);
}
