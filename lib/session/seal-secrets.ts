import { wipe } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';

/** Two a day, so a device that was away for two months still opens what was sealed to it. */
const MOST_SECRETS = 128;

/** What opens that which others seal to this device. */
export type DeviceKeys = {
  readonly deviceSk: Uint8Array;
  /** The newest first. */
  readonly sealSks: () => readonly Uint8Array[];
};

/** The secret halves of the seal keys that this device's credentials have named. */
export type SealSecrets = {
  /** Takes the secret over and wipes it in the end. The oldest makes room. */
  add(secret: Uint8Array): void;
  has(sealKey: string): boolean;
  /** The newest first. They stay in the hands of this list. */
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
    // the one asked for is nearly always the newest, and working out all 128 public keys would hold up the join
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
    return false; // a damaged record
  }
}
