import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { DeviceKeys } from '../../room/credentials/local-identity.ts';
import { generateDeviceKeys } from '../../session/kit.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { Row } from '../store/row-types.ts';

/** "device" signs on all boards of this device, "stash-uploader" for where the person's saved list lies. */
export type IdentityName = 'device' | 'stash-uploader';

/** Makes the key when there is none. Whoever asks for it wipes the secret. */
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

/** Others know this device by its key: another one in its place would be a stranger to them. */
function readKeys({ secretKey, pubkey }: Row<'device'>): DeviceKeys {
  if (!(secretKey instanceof Uint8Array) || secretKey.length !== 32 || publicKeyOf(secretKey) !== pubkey) {
    throw new Error('Stored identity key is invalid; refusing to rotate it silently');
  }
  return { secretKey, pubkey };
}
