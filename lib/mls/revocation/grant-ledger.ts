import { isHexKey } from '../../check.ts';
import { fromUtf8, utf8, wipe } from '../../crypto/bytes.ts';
import type { Lock } from '../../flow/lock.ts';
import { parseJson } from '../../parse-json.ts';
import { createSealedRecordStore, SEAL_BYTES, type SealedRecord } from '../../storage/sealed-record-store.ts';
import { areDistinct, hasShape, listOf, type Shape } from '../formats/shape.ts';
import { ensure } from './ensure.ts';
import { isOneOf } from './fields.ts';
import { type GrantHolder, HOLDER, isSavedGrant, type SavedQmlsGrant } from './grant-record.ts';

/**
 * The grants of this browser's keeper. For one device on one home server either an ordinary grant holds or one for storage alone, never
 * both: taking one back would leave the other.
 */
interface GrantLedger {
  all(): Promise<readonly SavedQmlsGrant[]>;
  /** Stores a grant in place of the one before for the same device and server. */
  put(grant: SavedQmlsGrant): Promise<void>;
  /** Keeps a place for a grant for storage alone. */
  claimStorageScope(grant: SavedQmlsGrant): Promise<void>;
  changeStorageScope(grant: SavedQmlsGrant, state: StorageScope['state']): Promise<void>;
}

type StorageScope = GrantHolder & {
  /** The ids of the events that give and end it. */
  readonly active: string;
  readonly revocation: string;
  readonly state: 'reserved' | 'active' | 'revoking' | 'revoked';
};

type Custody = { readonly records: readonly SavedQmlsGrant[]; readonly storageScopes: readonly StorageScope[] };

type LedgerNeeds = {
  readonly lock: Lock;
  /** Whole seconds. */
  readonly now: () => number;
};

const NAME = 'quendle-qmls-grants-v1';
const PURPOSE = 'quendle.qmls-grant-ledger.v2';
const MOST_BYTES = 2_097_408;
const MOST_GRANTS = 256;
const MOST_SCOPES = 64;

const SCOPE: Shape = {
  ...HOLDER,
  active: isHexKey,
  revocation: isHexKey,
  state: isOneOf('reserved', 'active', 'revoking', 'revoked'),
};
const CUSTODY: Shape = {
  version: isOneOf(3),
  records: listOf(MOST_GRANTS, isSavedGrant),
  storageScopes: listOf(MOST_SCOPES, (value) => hasShape(value, SCOPE)),
};

const HELD_ORDINARILY =
  'This node/device scope has live or unconfirmed legacy authority; storage creation and publication are blocked.';

export function createGrantLedger({ lock, now }: LedgerNeeds): GrantLedger {
  const store = createSealedRecordStore({ name: NAME, purpose: PURPOSE, mostBytes: MOST_BYTES + SEAL_BYTES, lock });

  const change = (grant: SavedQmlsGrant, next: (custody: Custody, isLive: (held: Held) => boolean) => Custody) =>
    store.inTurn(async (record) => {
      ensure(isSavedGrant(grant), 'Invalid saved QMLS grant.');
      const at = now();
      const isLive = (held: Held) => isSamePlace(held, grant) && held.state !== 'revoked' && held.expiration > at;
      await write(record, next(await read(record), isLive));
    });

  return {
    all: () => store.inTurn(async (record) => (await read(record)).records),

    put: (grant) =>
      change(grant, ({ records, storageScopes }, isLive) => {
        ensure(
          !storageScopes.some(isLive),
          'This node/device scope has retained storage-only authority; legacy creation and publication are blocked.',
        );
        return { records: inPlaceOf(records, grant), storageScopes };
      }),

    claimStorageScope: (grant) =>
      change(grant, ({ records, storageScopes }, isLive) => {
        ensure(!records.some(isLive), HELD_ORDINARILY);
        ensure(!storageScopes.some(isLive), 'This storage scope is already reserved.');
        return { records, storageScopes: inPlaceOf(storageScopes, scopeOf(grant, 'reserved')) };
      }),

    changeStorageScope: (grant, state) =>
      change(grant, ({ records, storageScopes }, isLive) => {
        ensure(!records.some(isLive), HELD_ORDINARILY);
        const scope = storageScopes.find((each) => isSamePlace(each, grant));
        const isAsKnown = scope && JSON.stringify(scope) === JSON.stringify(scopeOf(grant, scope.state));
        const isRevived = scope?.state === 'revoked' && state !== 'revoked';
        ensure(isAsKnown && !isRevived, 'The exact protected storage scope changed; publication is blocked.');
        return { records, storageScopes: inPlaceOf(storageScopes, scopeOf(grant, state)) };
      }),
  };
}

type Held = Pick<SavedQmlsGrant | StorageScope, 'node' | 'device' | 'state' | 'expiration'>;

const isSamePlace = (one: Pick<Held, 'node' | 'device'>, other: Pick<Held, 'node' | 'device'>): boolean =>
  one.node === other.node && one.device === other.device;

const inPlaceOf = <T extends Held>(all: readonly T[], next: T): readonly T[] => [
  ...all.filter((each) => !isSamePlace(each, next)),
  next,
];

const scopeOf = (grant: SavedQmlsGrant, state: StorageScope['state']): StorageScope => {
  const { node, issuer, persona, device, grantId, expiration, active, revocation } = grant;
  return {
    node,
    issuer,
    persona,
    device,
    grantId,
    expiration,
    active: active.id,
    revocation: revocation.id,
    state,
  };
};

async function read(record: SealedRecord): Promise<Custody> {
  const bytes = await record.read();
  if (!bytes) return { records: [], storageScopes: [] };
  try {
    const custody = decode(bytes);
    ensure(custody !== null, 'The QMLS grant custody could not be verified.');
    return custody;
  } finally {
    wipe(bytes);
  }
}

function decode(bytes: Uint8Array): Custody | null {
  const value = parseJson(fromUtf8(bytes));
  if (!hasShape(value, CUSTODY)) return null;
  const { records, storageScopes } = value as Custody;
  const areApart = [records, storageScopes].every((all) => areDistinct(all.map(({ node, device }) => node + device)));
  return areApart ? { records, storageScopes } : null;
}

async function write(record: SealedRecord, { records, storageScopes }: Custody): Promise<void> {
  const bytes = utf8(JSON.stringify({ version: 3, records, storageScopes }));
  try {
    ensure(decode(bytes) !== null, 'There is no room for another grant.');
    await record.write(bytes);
  } finally {
    wipe(bytes);
  }
}
