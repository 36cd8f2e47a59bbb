import { isHexKey } from '../../check.ts';
import { randomBytes, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { KeyValueStore } from '../../storage/key-value-store.ts';
import type { RestartClass } from '../engine/types.ts';
import type { MlsRoomRecord } from './room-record.ts';

/**
 * A mark that lies beside the groups, not with them. When they come back from a copy of this browser, it is another one or gone: then
 * their keys may have been used elsewhere.
 */
const KEY = 'quendle.mls-invitation.local-installation.v1';

export type AnchorStorage = Pick<KeyValueStore, 'get' | 'set'>;

function presentAnchor(storage: AnchorStorage): string | null {
  const mark = storage.get(KEY);
  return isHexKey(mark) ? toHex(sha256(utf8(mark))) : null;
}

/** Null where storage keeps nothing. */
export function ensureAnchor(storage: AnchorStorage): string | null {
  try {
    const present = presentAnchor(storage);
    if (present) return present;
    storage.set(KEY, toHex(randomBytes(32)));
    return presentAnchor(storage);
  } catch (error) {
    console.warn('Private groups: this browser keeps no mark of itself:', error);
    return null;
  }
}

export function restartClassOf(
  { invitation }: MlsRoomRecord,
  installation: string,
  storage: AnchorStorage,
): RestartClass {
  if (invitation?.hostInstallation !== installation) return 'DetectedImport';
  const anchor = presentAnchor(storage);
  if (anchor === invitation.localAnchor) return 'TrustedLocalRestart';
  return anchor ? 'DetectedClone' : 'DetectedStateLoss';
}
