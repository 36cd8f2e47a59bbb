/*
 * Keeps, in one vault entry, the way chosen for each storage request, the attempts made and the
 * ways given up. Each change reads the whole list, replaces or adds one record and writes the list
 * back within the caller's turn. `bindStorageRequest` has to come first, because attempts without
 * a record are passed over and the destination check then reports that the operation is no storage
 * request. Reading and writing go through the same decoder, so a list that could not be read back
 * is never stored.
 */
import { fromUtf8, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { InvalidVaultError, type PersonaTransaction, type PersonaView } from '../custody/types.ts';
import { areDistinct, hasShape, listOf, type Shape } from '../formats/shape.ts';
import { isTime } from './fields.ts';
import { readMembershipJournal, withStorageJournal } from './membership-journal.ts';
import { isStandaloneState, type PrivateDestination, type RevocationObservation } from './standalone-state.ts';
import { BINDING, BINDING_OPTIONAL, isWholeBinding, leadsTo, type StorageRequestBinding } from './storage-binding.ts';

/** The way that was chosen for each request to the keeper of a home server, and what was sent on it. */
export type StorageRequestRecord = StorageRequestBinding & {
  /** Counts the ways that were given up. */
  readonly revision: number;
  /** Each request, as it stood when it was made. */
  readonly attempts: readonly RevocationObservation[];
  /**
   * Oldest first. Its length always equals `revision`.
   */
  readonly history: readonly FormerWay[];
};

type FormerWay = { readonly binding: StorageRequestBinding; readonly observation?: RevocationObservation };

/** Replaces the way that was chosen before, if that is still as the person has seen it. */
export type Rebind = {
  readonly operation: string;
  /**
   * Has to equal the record's `revision`, so a replacement made in the meantime is noticed.
   */
  readonly bindingRevision: number;
  /**
   * Has to equal the revision in the storage journal, so a request made in the meantime is noticed
   * as well.
   */
  readonly requestRevision: number;
};

/**
 * The vault entry is found by the hex form of this text. With another text, records already kept
 * would no longer be found.
 */
const RECORDS_ID = toHex(utf8('quendle.admin-storage-requests.v1'));
/**
 * Counted in bytes of the encoded JSON, and checked both before decoding and before storing.
 */
const MOST_BYTES = 524_288;
const MOST_RECORDS = 64;
const MOST_ATTEMPTS = 64;
const MOST_FORMER_WAYS = 16;

/**
 * Lets the shape check pass over observations. `isWholeRecord` looks into them afterwards, once
 * the outer shape is known.
 */
const isAny = () => true;
const FORMER_WAY: Shape = { binding: (value) => hasShape(value, BINDING, BINDING_OPTIONAL) };
const RECORD: Shape = {
  ...BINDING,
  revision: isTime,
  attempts: listOf(MOST_ATTEMPTS, isAny),
  history: listOf(MOST_FORMER_WAYS, (value) => hasShape(value, FORMER_WAY, { observation: isAny })),
};
const RECORDS: Shape = {
  version: (value) => value === 1,
  records: listOf(MOST_RECORDS, (value) => hasShape(value, RECORD, BINDING_OPTIONAL)),
};

/**
 * No entry means no requests, but a damaged entry throws. An empty list in its place would let
 * `checkStorageRequestDestination` answer false, and the request would no longer be held to its
 * way.
 */
export async function readStorageRequestRecords(view: PersonaView): Promise<readonly StorageRequestRecord[]> {
  const bytes = await view.readVault(RECORDS_ID);
  if (!bytes) return [];
  const records = bytes.length <= MOST_BYTES ? decode(bytes) : null;
  if (!records) throw new InvalidVaultError('Unsupported or damaged Admin2 storage request binding');
  return records;
}

/**
 * All or nothing: one bad record, a repeated operation or another version makes the whole list
 * null, as do bytes that are not JSON.
 */
function decode(bytes: Uint8Array): readonly StorageRequestRecord[] | null {
  try {
    const value: unknown = JSON.parse(fromUtf8(bytes));
    if (!hasShape(value, RECORDS)) return null;
    const { records } = value as { readonly records: readonly StorageRequestRecord[] };
    return areDistinct(records.map(({ operation }) => operation)) && records.every(isWholeRecord) ? records : null;
  } catch {
    return null;
  }
}

/**
 * Checks what the shape cannot: the revision has to match the history, so revision 1 needs exactly
 * one former way. Request revisions may not repeat, since `retainStorageAttempt` finds an attempt
 * by that number. A former way may lack an observation, but a kept attempt always has its
 * `attempt`.
 */
function isWholeRecord(record: StorageRequestRecord): boolean {
  const { operation, revision, attempts, history } = record;
  return (
    isWholeBinding(record) &&
    revision === history.length &&
    attempts.every((observation) => isObservationOf(observation, operation) && observation.attempt !== undefined) &&
    areDistinct(attempts.map(({ requestRevision }) => requestRevision)) &&
    history.every(
      ({ binding, observation }) =>
        binding.operation === operation &&
        isWholeBinding(binding) &&
        (observation === undefined || isObservationOf(observation, operation)),
    )
  );
}

/** Its operation stands for sender, keeper and device. */
function isObservationOf(observation: RevocationObservation, operation: string): boolean {
  // Wraps the single observation in a state, so that the journal's own check can be used on it.
  // The state takes the later of the two times: observed at 100 with a request made at 160 gives
  // 160, and without a request it is 100.
  const checkedAt = Math.max(observation.observedAt, observation.attempt?.createdAt ?? 0);
  return isStandaloneState({ checkedAt, observations: [observation] }) && observation.operation === operation;
}

async function write(turn: PersonaTransaction, records: readonly StorageRequestRecord[]): Promise<void> {
  const bytes = utf8(JSON.stringify({ version: 1, records }));
  try {
    if (records.length > MOST_RECORDS || bytes.length > MOST_BYTES) {
      throw new Error('Admin2 storage request custody is full.');
    }
    // what could not be read again would end the persona with its next use
    if (!decode(bytes)) throw new Error('Private groups: these storage requests could not be read again.');
    // The await has to stay. Without it, `finally` would wipe the bytes while they may still be on
    // their way into the vault.
    await turn.putVault(RECORDS_ID, bytes);
  } finally {
    wipe(bytes);
  }
}

/** Notes the way that a person has chosen for a request about their lost device. */
export async function bindStorageRequest(
  turn: PersonaTransaction,
  binding: StorageRequestBinding,
  rebind?: Rebind,
): Promise<void> {
  const records = await readStorageRequestRecords(turn);
  const record = records.find(({ operation }) => operation === binding.operation);
  if (rebind) {
    // The request revision is read from the storage journal, because the record itself only counts
    // ways.
    const { standalone } = await readMembershipJournal(withStorageJournal(turn));
    const observation = standalone?.observations.find(({ operation }) => operation === binding.operation);
    // Without a record or an observation the right side is undefined and equals no number, so
    // there is nothing to replace and the rebind is refused.
    const isAsSeen =
      rebind.operation === binding.operation &&
      rebind.bindingRevision === record?.revision &&
      rebind.requestRevision === observation?.requestRevision;
    if (!record || !observation || !isAsSeen) {
      throw new Error('The storage destination or request revision changed. Review the rebind again.');
    }
    return write(turn, replace(records, rebound(record, binding, observation)));
  }
  if (!record) return write(turn, [...records, { ...binding, revision: 0, attempts: [], history: [] }]);
  // The comparison is of JSON text, so the order of the keys counts as well as their values. When
  // both are equal nothing is written, which makes a repeated choice harmless.
  if (JSON.stringify(bindingOf(record)) !== JSON.stringify(binding)) {
    throw new Error(
      'The retained Admin2 storage request destination changed. ' +
        'Explicitly review a replacement at its current binding and request revisions.',
    );
  }
}

function rebound(
  record: StorageRequestRecord,
  binding: StorageRequestBinding,
  observation: RevocationObservation,
): StorageRequestRecord {
  const { revision, attempts, history } = record;
  // Refused here with its own sentence. A seventeenth former way would otherwise fail the shape
  // check in `write` with a less useful one.
  if (history.length >= MOST_FORMER_WAYS) {
    throw new Error('This storage request has reached its retained replacement limit.');
  }
  const former = { binding: bindingOf(record), observation };
  // The attempts go along to the new way, so request revisions made on the former one stay taken.
  return { ...binding, revision: revision + 1, attempts, history: [...history, former] };
}

/**
 * Takes off the three fields that a record adds, and leaves the rest in order for the comparison
 * in `bindStorageRequest`.
 */
const bindingOf = ({ revision: _, attempts: _attempts, history: _history, ...binding }: StorageRequestRecord) =>
  binding;

const replace = (records: readonly StorageRequestRecord[], record: StorageRequestRecord) =>
  records.map((each) => (each.operation === record.operation ? record : each));

/** Keeps what was sent, if it is a request to the keeper of a home server. The same one later only gets confirmed. */
export async function retainStorageAttempt(
  turn: PersonaTransaction,
  observation: RevocationObservation,
): Promise<void> {
  const { attempt, operation } = observation;
  // An observation without an attempt has nothing to keep, so the vault is not read for it.
  const records = attempt ? await readStorageRequestRecords(turn) : [];
  const record = records.find((each) => each.operation === operation);
  if (!attempt || !record) return;

  // The wrap is left out of what is kept, and therefore plays no part in the comparison with a
  // later copy.
  const { wrap: _, ...rest } = attempt;
  const kept: RevocationObservation = { ...observation, attempt: rest };
  const { attempts } = record;
  const before = attempts.find(({ requestRevision }) => requestRevision === kept.requestRevision);
  if (!before) {
    if (attempts.length >= MOST_ATTEMPTS) {
      throw new Error('This storage request has reached its retained attempt limit.');
    }
    return write(turn, replace(records, { ...record, attempts: [...attempts, kept] }));
  }
  // Both sides count as unconfirmed here, so a confirmation alone is no change, while another
  // creation time or destination is.
  if (termsOf(before) !== termsOf(kept)) {
    throw new Error('Retained storage request attempt changed at the same revision.');
  }
  // Only the step from unconfirmed to confirmed is written. A repeat, or an unconfirmed copy that
  // comes after the confirmation, leaves the record alone.
  if (!rest.confirmed || before.attempt?.confirmed) return;
  const confirmed = attempts.map((each) => (each === before ? kept : each));
  return write(turn, replace(records, { ...record, attempts: confirmed }));
}

/** What may not change between a request and its confirmation. */
const termsOf = ({ attempt }: RevocationObservation): string => JSON.stringify({ ...attempt, confirmed: false });

/** Whether it is such a request. Throws when it is, and is about to go any other way than the one chosen for it. */
export async function checkStorageRequestDestination(
  view: PersonaView,
  operation: string,
  destination: PrivateDestination | undefined,
): Promise<boolean> {
  const record = (await readStorageRequestRecords(view)).find((each) => each.operation === operation);
  if (!record) return false;
  if (leadsTo(record, destination)) return true;
  throw new Error(
    'Admin2 storage requests require the exact retained private route, permission, transmitting device and ' +
      'independently selected keeper. No public fallback is allowed.',
  );
}
