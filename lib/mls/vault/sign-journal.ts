import { fromBinary, fromHex, toBase64 } from '../../crypto/bytes.ts';
import { signDigest } from '../../crypto/nostr-keys.ts';
import type { VaultContext } from './record-access.ts';
import {
  type DeviceCustody,
  MOST_JOURNAL_ENTRIES,
  type SignJournalEntry,
  type TypedVaultRecord,
} from './vault-record.ts';
import { granted, refused, type VaultResult } from './vault-result.ts';

/** What the engine wants signed. */
export type ParsedRequest = {
  readonly operation: string;
  readonly body: Uint8Array;
  readonly bodyHash: string;
  readonly digest: string;
  /** Whole seconds. */
  readonly deadline: number;
  /** All of it, in one order. */
  readonly text: string;
};

/** A later deadline is a wrong clock, or a request that was made to be kept. */
export const LONGEST_SIGN_SECONDS = 600;

/** Null for any other than the one text that stands for these bytes. */
export function decodeBody(text: unknown, longest: number): Uint8Array | null {
  if (typeof text !== 'string' || text === '' || text.length > longest) return null;
  try {
    const bytes = fromBinary(atob(text));
    return toBase64(bytes) === text ? bytes : null;
  } catch {
    return null;
  }
}

/** The entry of the same request from before, or of another one under its name. */
export const entryOf = (
  { journal, device }: TypedVaultRecord,
  { operation }: ParsedRequest,
  { principal }: VaultContext,
): SignJournalEntry | undefined =>
  journal.find(
    (entry) => entry.principal === principal && entry.handle === device.device && entry.operation === operation,
  );

/** The entries that have not run out. Those that have cannot be asked for again. Null when there is no room for another entry. */
export function openEntries({ journal }: TypedVaultRecord, at: number): readonly SignJournalEntry[] | null {
  const open = journal.filter(({ deadline }) => deadline >= at);
  return open.length < MOST_JOURNAL_ENTRIES ? open : null;
}

export function entryFor(
  { operation, bodyHash, digest, deadline }: ParsedRequest,
  { revision, principal }: VaultContext,
  homeBox: string,
  { device, secretKey }: DeviceCustody,
  isAllowed: boolean,
): SignJournalEntry {
  const outcome = isAllowed
    ? ({ ok: true, signature: signDigest(fromHex(digest), secretKey), homeBox } as const)
    : ({ ok: false, refusal: 'denied' } as const);
  return { revision, principal, handle: device, operation, bodyHash, digest, deadline, outcome };
}

type Signed = Extract<SignJournalEntry['outcome'], { ok: true }>;

export function outcomeOf(
  { bodyHash, digest, deadline, revision, outcome }: SignJournalEntry,
  request: ParsedRequest,
  context: VaultContext,
): VaultResult<Signed> {
  const isSame = bodyHash === request.bodyHash && digest === request.digest && deadline === request.deadline;
  if (!isSame) return refused('replay');
  if (revision !== context.revision) return refused('stale');
  return outcome.ok ? granted(outcome) : refused(outcome.refusal);
}
