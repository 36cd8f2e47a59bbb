import { isHexKey } from '../../check.ts';
import { fromUtf8, utf8 } from '../../crypto/bytes.ts';
import { parseJson } from '../../parse-json.ts';
import { areDistinct, hasShape, listOf, type Shape } from '../formats/shape.ts';
import { ensure } from './ensure.ts';
import { isOneOf } from './fields.ts';
import { type GrantHolder, HOLDER, isSavedGrant, type SavedQmlsGrant } from './grant-record.ts';

/** All grants of this browser's keeper, as one record. */
export type GrantCustody = {
  /**
   * "open": an older program may still write here. "fenced": it can no longer read this record, but it may have grants in its hands.
   * "ready": it cannot even open the database.
   */
  readonly phase: 'open' | 'fenced' | 'ready';
  /** Drawn when the record is fenced, so that no other one passes for it. */
  readonly fence: string;
  readonly records: readonly SavedQmlsGrant[];
  readonly storageScopes: readonly StorageScope[];
};

/** A place that is kept for a grant for storage alone. */
export type StorageScope = GrantHolder & {
  /** The ids of the events that give and end it. */
  readonly active: string;
  readonly revocation: string;
  readonly state: 'reserved' | 'active' | 'revoking' | 'revoked';
};

export const DAMAGED = 'The QMLS grant custody could not be verified.';

const MOST_GRANTS = 256;
const MOST_GRANT_BYTES = 2_097_152;
const MOST_SCOPES = 64;

const SCOPE: Shape = {
  ...HOLDER,
  active: isHexKey,
  revocation: isHexKey,
  state: isOneOf('reserved', 'active', 'revoking', 'revoked'),
};
const areGrants = listOf(MOST_GRANTS, isSavedGrant);
const CUSTODY: Shape = {
  version: isOneOf(2, 3),
  phase: isOneOf('fenced', 'ready'),
  fence: isHexKey,
  records: areGrants,
};
const CUSTODY_OPTIONAL: Shape = { storageScopes: listOf(MOST_SCOPES, (value) => hasShape(value, SCOPE)) };

/** The members of all objects of a grant, and of a scope, in the order in which they are written. */
const GRANT_ORDER =
  'version box eventUrl routeId node issuer persona device grantId expiration rooms session name leaf revokeAfter state active ' +
  'revocation id pubkey created_at kind tags content sig';
const SCOPE_ORDER = 'node device issuer persona grantId expiration active revocation state';

export function encodeCustody({ phase, fence, records, storageScopes }: GrantCustody): Uint8Array {
  const grants = inOrder(records, GRANT_ORDER);
  ensure(utf8(JSON.stringify(grants)).length <= MOST_GRANT_BYTES, 'There is no room for another grant.');
  const scopes = storageScopes.length > 0 && { storageScopes: inOrder(storageScopes, SCOPE_ORDER) };
  return utf8(JSON.stringify({ version: scopes ? 3 : 2, phase, fence, records: grants, ...scopes }));
}

const inOrder = <T extends Pick<GrantHolder, 'node' | 'device'>>(all: readonly T[], order: string): readonly T[] =>
  (JSON.parse(JSON.stringify(all, order.split(' '))) as T[]).sort((one, other) =>
    one.node + one.device < other.node + other.device ? -1 : 1,
  );

export function decodeCustody(bytes: Uint8Array): GrantCustody {
  const value = parseJson(fromUtf8(bytes));
  ensure(hasShape(value, CUSTODY, CUSTODY_OPTIONAL), DAMAGED);
  const { version, phase, fence, records, storageScopes } = value as Omit<GrantCustody, 'storageScopes'> &
    Partial<GrantCustody> & { readonly version: number };
  ensure(
    (version === 3) === (storageScopes !== undefined) && areApart(records) && areApart(storageScopes ?? []),
    DAMAGED,
  );
  return { phase, fence, records, storageScopes: storageScopes ?? [] };
}

/** Reads the list that programs kept before there was a fence. */
export function decodeEarlierGrants(bytes: Uint8Array): GrantCustody {
  const value = parseJson(fromUtf8(bytes));
  ensure(areGrants(value) && areApart(value as SavedQmlsGrant[]), DAMAGED);
  return { phase: 'open', fence: '', records: value as SavedQmlsGrant[], storageScopes: [] };
}

const areApart = (all: readonly Pick<GrantHolder, 'node' | 'device'>[]): boolean =>
  areDistinct(all.map(({ node, device }) => node + device));
