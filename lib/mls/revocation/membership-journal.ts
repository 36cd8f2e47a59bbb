import { isHexKey } from '../../check.ts';
import { fromUtf8, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { InvalidVaultError, type PersonaTransaction, type PersonaView } from '../custody/types.ts';
import { areDistinct, hasShape, listOf, type Shape } from '../formats/shape.ts';
import { standaloneRevocationId } from './bindings.ts';
import { arePlaces, areSortedPlaces, isOneOf, isTime, isTimeUpTo, REVOCATION_REQUEST_LIFETIME } from './fields.ts';
import { checkKeeperInboxState, type KeeperInboxState } from './keeper-inbox.ts';
import { checkStandaloneRevocationState, type StandaloneRevocationState } from './standalone-state.ts';

/** A person's removals, and what they have asked others, and others them, about lost devices. */
export type MembershipJournal = {
  readonly version: 1;
  readonly removals: readonly RemovalEntry[];
  /** Requests of an earlier form. They turn into observations with the first use. */
  readonly requests: readonly EarlierRequest[];
  readonly standalone?: StandaloneRevocationState;
  readonly inbox?: KeeperInboxState;
};

/** A device or a person that goes out of one group. */
export type RemovalEntry = {
  readonly operation: string;
  readonly session: string;
  readonly kind: 'device' | 'person';
  /** The leaf, or the person. */
  readonly target: string;
  readonly compromised: boolean;
  /** Whole seconds. */
  readonly createdAt: number;
  readonly attempts: number;
  /** Why the last attempt has failed. */
  readonly failure: string | null;
  /** How far it has come, in hex. */
  readonly journal: string;
  readonly request?: {
    readonly keeper: string;
    readonly device: string;
    readonly sessions: readonly string[];
    readonly boxes: readonly string[];
  };
};

export type EarlierRequest = {
  readonly operation: string;
  readonly sender: string;
  readonly keeper: string;
  readonly device: string;
  readonly sessions: readonly string[];
  readonly boxes: readonly string[];
  readonly createdAt: number;
  readonly sentAt: number | null;
};

const JOURNAL_ID = toHex(utf8('quendle.mls-membership.v1'));
const STORAGE_JOURNAL_ID = toHex(utf8('quendle.admin-storage-outbox.v1'));
const MOST_BYTES = 1_048_576;
/** Kept free for what a keeper's inbox has seen, so that a full journal never keeps it from being read. */
const SEEN_BYTES = 112_640;
export const MOST_REMOVALS = 64;
const MOST_REQUESTS = 64;
export const MOST_REMOVAL_ATTEMPTS = 1000;
/** The latest at which a request can be made whose end is still exact. */
export const LATEST_REQUEST = Number.MAX_SAFE_INTEGER - REVOCATION_REQUEST_LIFETIME;

const REMOVAL: Shape = {
  operation: isHexKey,
  session: isHexKey,
  kind: isOneOf('device', 'person'),
  target: isHexKey,
  compromised: isOneOf(true, false),
  createdAt: isTime,
  attempts: isTimeUpTo(MOST_REMOVAL_ATTEMPTS),
  failure: (value) => value === null || (typeof value === 'string' && /^[A-Za-z][A-Za-z0-9]{0,63}$/.test(value)),
  journal: (value) => typeof value === 'string' && /^(?:[0-9a-f]{2}){0,65536}$/.test(value),
};
const REMOVAL_REQUEST: Shape = { keeper: isHexKey, device: isHexKey, sessions: arePlaces, boxes: arePlaces };
const EARLIER: Shape = {
  operation: isHexKey,
  sender: isHexKey,
  keeper: isHexKey,
  device: isHexKey,
  sessions: areSortedPlaces,
  boxes: areSortedPlaces,
  createdAt: isTime,
  sentAt: (value) => value === null || isTimeUpTo(LATEST_REQUEST)(value),
};
const JOURNAL: Shape = {
  version: isOneOf(1),
  removals: listOf(MOST_REMOVALS, (value) =>
    hasShape(value, REMOVAL, { request: (request) => hasShape(request, REMOVAL_REQUEST) }),
  ),
};
const JOURNAL_OPTIONAL: Shape = {
  requests: listOf(MOST_REQUESTS, isEarlierRequest),
  // each has a check of its own
  standalone: () => true,
  inbox: () => true,
};

function isEarlierRequest(value: unknown): boolean {
  if (!hasShape(value, EARLIER)) return false;
  const { operation, sender, keeper, device, createdAt, sentAt } = value as EarlierRequest;
  const isTimely = sentAt === null || sentAt >= createdAt;
  return sender !== keeper && isTimely && operation === standaloneRevocationId(sender, keeper, device);
}

/**
 * A turn in which the journal is another one: that of requests to the keepers of home servers. They may never go to relays, so they
 * lie apart from those that may.
 */
export function withStorageJournal(turn: PersonaTransaction): PersonaTransaction {
  const nameOf = (id: string) => (id === JOURNAL_ID ? STORAGE_JOURNAL_ID : id);
  return {
    installation: turn.installation,
    readVault: (id) => turn.readVault(nameOf(id)),
    putVault: (id, plain) => turn.putVault(nameOf(id), plain),
    dropVault: (id) => turn.dropVault(nameOf(id)),
    readSession: (id) => turn.readSession(id),
    putSession: (id, generation, snapshot) => turn.putSession(id, generation, snapshot),
    dropSession: (id) => turn.dropSession(id),
  };
}

export async function readMembershipJournal(view: PersonaView): Promise<MembershipJournal> {
  const bytes = await view.readVault(JOURNAL_ID);
  return bytes ? decode(bytes) : { version: 1, removals: [], requests: [] };
}

function decode(bytes: Uint8Array): MembershipJournal {
  const value = bytes.length <= MOST_BYTES ? parse(bytes) : null;
  if (!hasShape(value, JOURNAL, JOURNAL_OPTIONAL)) throw damaged();
  const {
    removals,
    requests = [],
    standalone,
    inbox,
  } = value as Omit<MembershipJournal, 'requests'> & Partial<MembershipJournal>;
  const isWhole =
    areDistinct(removals.map(({ operation }) => operation)) &&
    areDistinct(requests.map(({ operation }) => operation)) &&
    !('requests' in (value as object) && standalone !== undefined);
  if (!isWhole) throw damaged();
  if (standalone !== undefined) checkStandaloneRevocationState(standalone);
  if (inbox !== undefined) checkKeeperInboxState(inbox);
  return { version: 1, removals, requests, ...(standalone && { standalone }), ...(inbox && { inbox }) };
}

const damaged = () => new InvalidVaultError('Invalid MLS membership journal');

function parse(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(fromUtf8(bytes));
  } catch {
    return null;
  }
}

export async function writeMembershipJournal(turn: PersonaTransaction, journal: MembershipJournal): Promise<void> {
  const { removals, requests, standalone, inbox } = journal;
  const isEarlier = standalone === undefined || requests.length > 0;
  const bytes = utf8(JSON.stringify({ version: 1, removals, ...(isEarlier && { requests }), standalone, inbox }));
  const seen = inbox ? JSON.stringify(inbox.seen).length - '[]'.length : 0;
  try {
    if (bytes.length + Math.max(0, SEEN_BYTES - seen) > MOST_BYTES) throw new Error('MLS membership journal is full');
    checkReadable(bytes);
    await turn.putVault(JOURNAL_ID, bytes);
  } finally {
    wipe(bytes);
  }
}

/** What could not be read again would end the persona with its next use. */
function checkReadable(bytes: Uint8Array): void {
  try {
    decode(bytes);
  } catch (cause) {
    throw new Error('Private groups: this journal could not be read again.', { cause });
  }
}
