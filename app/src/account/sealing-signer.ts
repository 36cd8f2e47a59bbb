import type { Clock } from '../../../lib/flow/clock.ts';
import type { AccountContext } from './account-context.ts';
import { type CapturedAccountSigner, captureAccountSigner } from './account-signer.ts';

export type SealingSignerNeeds = {
  readonly clock: Clock;
  readonly account: Pick<AccountContext, 'current'>;
  /** Asks the signer of the last time. */
  reconnect(): Promise<boolean>;
};

/** The person reads this sentence as it stands. */
export const SIGNER_AWAY =
  'Your signer is away. Open or unlock it, or choose “Sign in again” in the account menu, then try again.';

/** Seals messages in the name of one account. Its holder may be away: who writes then, waits for them. */
export function sealingSigner(
  pubkey: string,
  { clock, account, reconnect }: SealingSignerNeeds,
): Pick<CapturedAccountSigner, 'pubkey' | 'encrypt' | 'decrypt' | 'signEvent'> {
  async function capture(): Promise<CapturedAccountSigner> {
    if (!account.current) await reconnect();
    const { current } = account;
    if (current?.pubkey !== pubkey) throw new Error(SIGNER_AWAY);
    const signer = captureAccountSigner(current, {
      current: () => account.current,
      nowMs: clock.nowMs,
      openSocket: (url: string) => new WebSocket(url),
      encrypts: true,
      allowPastedKey: true,
    });
    if (!signer) throw new Error('This signer cannot encrypt messages.');
    return signer;
  }

  return {
    pubkey,
    encrypt: async (...asked) => (await capture()).encrypt(...asked),
    decrypt: async (...asked) => (await capture()).decrypt(...asked),
    signEvent: async (...asked) => (await capture()).signEvent(...asked),
  };
}
