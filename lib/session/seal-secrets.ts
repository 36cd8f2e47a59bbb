import { wipe } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';

/** There are two a day, so a device that was away for two months can still open the copies for it. */
const MOST_SECRETS = 128;

/** The keys that open copies which others seal for this device. */
export type DeviceKeys = {
  readonly deviceSk: Uint8Array;
  /** The keys by which the room knows this device under other accounts. Copies for these open here, too. */
  readonly otherSks?: readonly Uint8Array[] | undefined;
  /** Newest first. */
  readonly sealSks: () => readonly Uint8Array[];
  /** The secret key of the room's authority, on the keeper's computers. Each rekey has a copy for it. */
  readonly authoritySk?: Uint8Array | undefined;
};

/** The secret halves of the seal keys that this device's credentials have named. */
export type SealSecrets = {
  /** Takes over the secret, and wipes it when it is removed. The oldest is removed when the list is full. */
  add(secret: Uint8Array): void;
  has(sealKey: string): boolean;
  /** Newest first. This list still owns them. */
  all(): readonly Uint8Array[];
  wipe(): void;
};

export function createSealSecrets(): SealSecrets {
  const newestFirst: Uint8Array[] = [];
  return {
    add(secret) {
      newestFirst.unshift(secret);
      if (newestFirst.length > MOST_SECRETS) wipe(newestFirst.pop());
    },
    // it is nearly always the newest, and deriving all 128 public keys would delay the entry
    has: (sealKey) => newestFirst.some((secret) => opens(secret, sealKey)),
    all: () => newestFirst,
    wipe() {
      for (const secret of newestFirst.splice(0)) wipe(secret);
    },
  };
}

function opens(secret: Uint8Array, sealKey: string): boolean {
  try {
    return publicKeyOf(secret) === sealKey;
  } catch {
    return false; // the record is damaged
  }
}
