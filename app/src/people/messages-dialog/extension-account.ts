import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import type { AccountContext } from '../../account/account-context.ts';
import { type CapturedAccountSigner, captureAccountSigner } from '../../account/account-signer.ts';

/** Somebody who signs in with a browser extension: it opens their messages when they ask for it. */
export type ExtensionAccount = {
  readonly pubkey: string;
  /** Ends when they are signed in no more. */
  readonly life: Pick<Life, 'signal'>;
  readonly opensNostr: boolean;
  readonly opensLegacy: boolean;
  /** For one message. Throws when the extension no longer serves the account. */
  capture(): CapturedAccountSigner;
};

/** Null for whoever signs in another way. */
export function extensionAccount(account: AccountContext, { nowMs }: Clock): ExtensionAccount | null {
  const { current, life } = account;
  if (current?.method !== 'nip07') return null;
  const { nip04, nip44 } = current.signer;
  return {
    pubkey: current.pubkey,
    life,
    opensNostr: nip44 !== undefined,
    opensLegacy: nip04 !== undefined,
    capture() {
      const signer = captureAccountSigner(current, {
        current: () => account.current,
        nowMs,
        encrypts: nip44 !== undefined,
      });
      if (!signer) throw new Error('The account’s signer has gone.');
      return signer;
    },
  };
}
