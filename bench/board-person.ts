import type { BoardPerson } from '../lib/board/ports.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../lib/crypto/nip44.ts';
import type { Clock } from '../lib/flow/clock.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { createLife } from '../lib/flow/life.ts';
import { localIdentity } from '../lib/session/kit.ts';

/** Somebody whose signer answers at once. */
export function boardPerson(secretKey: Uint8Array): BoardPerson {
  const key = (peer: string) => conversationKey(secretKey, peer);
  const identity = localIdentity(secretKey);
  const nip44 = {
    encrypt: async (peer: string, text: string) => encryptNip44(text, key(peer)),
    decrypt: async (peer: string, text: string) => decryptNip44(text, key(peer)),
  };
  return { ...createLife(), pubkey: identity.pubkey, signer: { ...identity, nip44 } };
}

export const clockBehind = (milliseconds: number): Clock => ({
  ...systemClock,
  nowMs: () => Date.now() - milliseconds,
});
