import { utf8, wipe } from '../crypto/bytes.ts';
import { openBytes, sealBytes } from '../crypto/secret-box.ts';

/** Seals what this device keeps. Nothing is awaited, so that database transactions can use it too. */
export type Seal = {
  seal(name: string, plain: Uint8Array): Uint8Array;
  /** Throws `SealedRecordError` for anything that was not sealed under this very name. */
  open(name: string, box: Uint8Array): Uint8Array;
};

/**
 * A record is there, but cannot be opened. Never take it for an absent one: what is written in its place would end it for
 * good.
 */
export class SealedRecordError extends Error {
  override readonly name = 'SealedRecordError';

  constructor() {
    super('Something that this device keeps for Quendle cannot be opened.');
  }
}

/** Takes the key over: the caller's copy is wiped. */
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
