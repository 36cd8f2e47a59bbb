import type { SessionMethod } from '../../../obrin-login/src/login-types.ts';
import type { NotReady } from '../../../obrin-login/src/signer-readiness.ts';

const NO_ENCRYPTION = 'This signer can’t encrypt for boards. Try Obrin, or a browser extension that supports NIP-44.';
const NO_SIGNING = 'This signer can’t sign for boards. Try Obrin or a browser extension.';

/** The reason why a signer cannot be used for boards. */
export const signerProblem = (reason: NotReady): string =>
  reason === 'encryption-unavailable' ? NO_ENCRYPTION : NO_SIGNING;

/** The names of the ways to sign in, as in "You signed in with …". */
export const SIGNER_LABELS: Readonly<Record<SessionMethod, string>> = {
  nip07: 'a browser extension',
  amber: 'Amber',
  bunker: 'a remote signer',
  // a remote signer that has not been reached yet
  redirect: 'a remote signer',
  nsec: 'a pasted key',
};
