import { utf8, wipe } from '../crypto/bytes.ts';
import { openBytes, sealBytes } from '../crypto/secret-box.ts';

/** Seals the data that this device keeps. It works synchronously, so that database transactions can use it too. */
export type Seal = {
  seal(name: string, plain: Uint8Array): Uint8Array;
  /** Throws `SealedRecordError` for anything that was not sealed under exactly this name. */
  open(name: string, box: Uint8Array): Uint8Array;
};

/** A record exists but cannot be opened. Never treat it as absent: a new record in its place would destroy it. */
export class SealedRecordError extends Error {
  override readonly name = 'SealedRecordError';

  constructor() {
    super('Something that this device keeps for Quendle cannot be opened.');
  }
}

/** Takes over the key and wipes the caller's copy. */
export function createSeal(storeKey: Uint8Array): Seal {
  const key = storeKey.slice();
  wipe(storeKey);
  return {
    seal: (name, plain) => sealBytes(plain, key, utf8(name)),
    open(name, box) {
      try {
        return openBytes(box, key, utf8(name));
      } catch {
        throw new SealedRecordError();
      }
    },
  };
}
