/*
 * Moves a device and its permissions from the older vault into the record that the witness
 * confirms. It takes two turns: the first learns the installation's name and whether there is a
 * device already, and the second, run inside `migrateTo`, stores what the older vault hands over.
 * A repeated call is answered from the new record.
 */
import { utf8, wipe } from '../../crypto/bytes.ts';
import { viewOf } from './enrol-device.ts';
import type { LegacyCustody, LegacyDeviceVault } from './legacy-vault.ts';
import type { RecordAccess, VaultContext } from './record-access.ts';
import { readVaultRecord, type TypedVaultRecord, type VaultDevice, type VaultOwner } from './vault-record.ts';
import { granted, refused, type VaultResult } from './vault-result.ts';

export interface Migration {
  /** Takes over the device that a preview of private groups made in this browser. */
  migrate(context: VaultContext, legacy: LegacyDeviceVault): Promise<VaultResult<VaultDevice>>;
}

export const createMigration = (access: RecordAccess): Migration => ({
  async migrate(context, legacy) {
    const seen = await access.transact(context, (record, { installation }) =>
      record && !record.migrated
        ? refused('unauthorised')
        : granted({ installation, device: record && viewOf(record.device) }),
    );
    if (!seen.ok) return seen;
    const { installation, device } = seen.value;
    // Already moved, so the older vault is not opened again.
    if (device) return granted(device);

    return legacy.migrateTo(context, installation, (custody) =>
      access.transact(context, async (record, turn) => {
        // The older vault is now bound to the installation seen in the first turn, so the device
        // may not be stored under another.
        if (turn.installation !== installation) return refused('stale');
        // Asked again because another window may have moved or enrolled a device between the two
        // turns.
        if (record) return record.migrated ? granted(viewOf(record.device)) : refused('unauthorised');
        const adopted = adopt(custody, { persona: context.persona, installation });
        if (!adopted) return refused('restore-fenced');
        try {
          await turn.write(adopted);
          return granted(viewOf(adopted.device));
        } finally {
          // This key was made inside the step, so the wiping that `withRecord` does for its own
          // record would not reach it.
          wipe(adopted.device.secretKey);
        }
      }),
    );
  },
});

/**
 * Takes over the device and permissions, which both vaults write alike. Requests to the former vault have ended: its journal is not needed.
 */
function adopt({ device, policy }: LegacyCustody, owner: VaultOwner): TypedVaultRecord | null {
  const { persona, installation } = owner;
  // `migrated: true` is what lets a later call recognise this device and return it, where an
  // enrolled one is refused.
  const record = { version: 1, persona, installation, device, policy, journal: [], retired: [], migrated: true };
  const bytes = utf8(JSON.stringify(record));
  try {
    return readVaultRecord(bytes, owner);
  } finally {
    wipe(bytes);
  }
}
