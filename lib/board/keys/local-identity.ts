import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { DeviceKeys } from '../../room/credentials/local-identity.ts';
import { generateDeviceKeys } from '../../session/kit.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { Row } from '../store/row-types.ts';

/** "device" signs on all boards of this device, "stash-uploader" signs uploads of the person's saved list. */
export type IdentityName = 'device' | 'stash-uploader';

/** Gives the key, and makes it when there is none. The caller wipes the secret. */
export function loadLocalIdentity(database: PlosketDatabase, name: IdentityName): Promise<DeviceKeys> {
  const id = `identity:key:${name}`;
  return database.write(['device'], async ({ device }) => {
    const kept = await device.get(id);
    if (kept) return readKeys(kept);
    const made = generateDeviceKeys();
    await device.put({ id, ...made });
    return made;
  });
}

/** Other devices know this one by its key, so a damaged key is never replaced: with another one, this device would be a stranger. */
function readKeys({ secretKey, pubkey }: Row<'device'>): DeviceKeys {
  if (!(secretKey instanceof Uint8Array) || secretKey.length !== 32 || publicKeyOf(secretKey) !== pubkey) {
    throw new Error('Stored identity key is invalid; refusing to rotate it silently');
  }
  return { secretKey, pubkey };
}
