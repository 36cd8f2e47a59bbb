import type { SessionMethod } from '../../../obrin-login/src/login-types.ts';
import type { NotReady } from '../../../obrin-login/src/signer-readiness.ts';

/** The reason why a signer cannot be used for boards, and which one can. */
export function signerProblem(reason: NotReady, hasObrin: boolean): string {
  if (reason === 'encryption-unavailable') {
    return `This signer can’t encrypt for boards. Try ${hasObrin ? 'Obrin, or ' : ''}a browser extension that supports NIP-44.`;
  }
  return `This signer can’t sign for boards. Try ${hasObrin ? 'Obrin or ' : ''}a browser extension.`;
}

/** The names of the ways to sign in, as in "You signed in with …". */
export const SIGNER_LABELS: Readonly<Record<SessionMethod, string>> = {
  nip07: 'a browser extension',
  amber: 'Amber',
  bunker: 'a remote signer',
  // a remote signer that has not been reached yet
  redirect: 'a remote signer',
  nsec: 'a pasted key',
};
