import { isRecord } from '../../check.ts';
import type { Lock } from '../../flow/lock.ts';
import { LEGACY_DATABASE, withLegacyRecords } from './legacy-records.ts';
import type { VaultContext } from './record-access.ts';
import { refused, type VaultResult } from './vault-result.ts';

/** A persona's device and permissions as they were kept before there were witnesses. They are not checked yet. */
export type LegacyCustody = { readonly device: unknown; readonly policy: unknown };

/** What previews of private groups kept in this browser, with no witness behind it. */
export interface LegacyDeviceVault {
  /**
   * Hands over what the persona has there, for this installation alone: the same device must not sign in two places. When
   * `adopt` fails, it can be done again.
   */
  migrateTo<T>(
    context: VaultContext,
    installation: string,
    adopt: (custody: LegacyCustody) => Promise<VaultResult<T>>,
  ): Promise<VaultResult<T>>;
}

export const createLegacyVault = (lock: Lock, name = LEGACY_DATABASE): LegacyDeviceVault => ({
  migrateTo: ({ persona, current }, installation, adopt) =>
    lock(LEGACY_DATABASE, () =>
      withLegacyRecords(name, persona, async (records) => {
        const migration = await records.read('migration');
        const isElsewhere = migration !== null && !(isRecord(migration) && migration.installation === installation);
        if (isElsewhere) throw new Error('The legacy MLS vault is bound to another migration.');
        const device = await records.read('device');
        if (device === null) throw new Error('The legacy MLS device is missing.');
        const policy = (await records.read('policy')) ?? { approved: [], revoked: [] };
        if (!current()) return refused('stale');
        if (migration === null) await records.write({ migration: { installation } });
        return await adopt({ device, policy });
      }),
    ),
});
