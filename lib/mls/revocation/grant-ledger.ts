import type { Owner } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { ensure } from './ensure.ts';
import { raiseGrantBarrier } from './grant-barrier.ts';
import type { GrantCustody, StorageScope } from './grant-custody.ts';
import { isSavedGrant, type SavedQmlsGrant } from './grant-record.ts';
import { createGrantStore, type GrantStoreNeeds, NOT_READY } from './grant-store.ts';

/**
 * The grants of this browser's keeper. For one device on one home server either an ordinary grant holds or one for storage alone, never
 * both: taking one back would leave the other.
 */
export interface GrantLedger {
  all(): Promise<readonly SavedQmlsGrant[]>;
  /** Stores a grant in place of the one before for the same device and server. */
  put(grant: SavedQmlsGrant): Promise<void>;
  /** Fails when the device has a grant for storage alone, so that an ordinary one may not be published. */
  assertLegacyScope(grant: SavedQmlsGrant): Promise<void>;
  /** Fails when the device has a grant of either kind, so that none for storage alone may be published. */
  assertStorageAvailable(grant: SavedQmlsGrant): Promise<void>;
  /** Keeps a place for a grant for storage alone. */
  claimStorageScope(grant: SavedQmlsGrant): Promise<void>;
  changeStorageScope(grant: SavedQmlsGrant, state: StorageScope['state']): Promise<void>;
}

/** Opens the ledger for the time of its owner. "blocked": an older program is open in this browser, and has to be closed first. */
export type OpenGrantLedger = (owner: Owner) => Promise<GrantLedger | 'blocked'>;

const HELD_ORDINARILY =
  'This node/device scope has live or unconfirmed legacy authority; storage creation and publication are blocked.';
const HELD_FOR_STORAGE =
  'This node/device scope has retained storage-only authority; legacy creation and publication are blocked.';
const RESERVED = 'This storage scope is already reserved.';
const CHANGED = 'The exact protected storage scope changed; publication is blocked.';

export function createGrantLedgers({ lock, clock }: GrantStoreNeeds): OpenGrantLedger {
  const store = createGrantStore({ lock, clock });
  return async (owner) => {
    const state = await raiseGrantBarrier(store, lock, owner);
    return state === 'ready' ? ledgerOf(owner) : state;
  };

  function ledgerOf(owner: Owner): GrantLedger {
    /** `next` gives null when nothing changes. */
    const transact = <T>(
      work: (custody: GrantCustody) => readonly [result: T, next: GrantCustody | null],
    ): Promise<T> =>
      store.inTurn(owner, async (record) => {
        const custody = await record.read();
        ensure(custody.phase === 'ready', NOT_READY);
        const [result, next] = work(custody);
        if (next) await record.write(next);
        ensure(owner.current(), NOT_READY);
        return result;
      });

    async function change(
      grant: SavedQmlsGrant,
      next: (custody: GrantCustody, isLive: (held: Held) => boolean) => Partial<GrantCustody> | null,
    ): Promise<void> {
      ensure(isSavedGrant(grant), 'Invalid saved QMLS grant.');
      const at = nowSeconds(clock);
      const isLive = (held: Held) => isSamePlace(held, grant) && held.state !== 'revoked' && held.expiration > at;
      await transact((custody) => {
        const changed = next(custody, isLive);
        return [undefined, changed && { ...custody, ...changed }];
      });
    }

    return {
      all: () => transact(({ records }) => [records, null]),

      put: (grant) =>
        change(grant, ({ records, storageScopes }, isLive) => {
          ensure(!storageScopes.some(isLive), HELD_FOR_STORAGE);
          return { records: inPlaceOf(records, grant) };
        }),

      assertLegacyScope: (grant) =>
        change(grant, ({ storageScopes }, isLive) => {
          ensure(!storageScopes.some(isLive), HELD_FOR_STORAGE);
          return null;
        }),

      assertStorageAvailable: (grant) =>
        change(grant, (custody, isLive) => {
          mustBeFree(custody, isLive);
          return null;
        }),

      claimStorageScope: (grant) =>
        change(grant, (custody, isLive) => {
          mustBeFree(custody, isLive);
          return { storageScopes: inPlaceOf(custody.storageScopes, scopeOf(grant, 'reserved')) };
        }),

      changeStorageScope: (grant, state) =>
        change(grant, ({ records, storageScopes }, isLive) => {
          ensure(!records.some(isLive), HELD_ORDINARILY);
          const scope = storageScopes.find((each) => isSamePlace(each, grant));
          const isAsKnown = scope && JSON.stringify(scope) === JSON.stringify(scopeOf(grant, scope.state));
          const isRevived = scope?.state === 'revoked' && state !== 'revoked';
          ensure(isAsKnown && !isRevived, CHANGED);
          return { storageScopes: inPlaceOf(storageScopes, scopeOf(grant, state)) };
        }),
    };
  }
}

type Held = Pick<SavedQmlsGrant | StorageScope, 'node' | 'device' | 'state' | 'expiration'>;

function mustBeFree({ records, storageScopes }: GrantCustody, isLive: (held: Held) => boolean): void {
  ensure(!records.some(isLive), HELD_ORDINARILY);
  ensure(!storageScopes.some(isLive), RESERVED);
}

const isSamePlace = (one: Pick<Held, 'node' | 'device'>, other: Pick<Held, 'node' | 'device'>): boolean =>
  one.node === other.node && one.device === other.device;

const inPlaceOf = <T extends Held>(all: readonly T[], next: T): readonly T[] => [
  ...all.filter((each) => !isSamePlace(each, next)),
  next,
];

const scopeOf = (grant: SavedQmlsGrant, state: StorageScope['state']): StorageScope => {
  const { node, device, issuer, persona, grantId, expiration, active, revocation } = grant;
  return {
    node,
    device,
    issuer,
    persona,
    grantId,
    expiration,
    active: active.id,
    revocation: revocation.id,
    state,
  };
};
