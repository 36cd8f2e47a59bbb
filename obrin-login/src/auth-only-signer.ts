import type { Signer } from './signer.ts';

const CANNOT_SIGN =
  'signer-auth-only: this session was established via redirect and cannot sign new events. ' +
  'Install a NIP-07 extension (skorl, Alby) or paste a bunker URI to upgrade.';

/** Of a person who has proved who they are, while their key stayed out of reach. */
export const createAuthOnlySigner = (pubkey: string): Signer => ({
  pubkey,
  method: 'redirect',
  capabilities: { canSignEvents: false, hasNip44: false },
  signEvent: () => Promise.reject(new Error(CANNOT_SIGN)),
  async close() {},
});
